// The classes and methods that exist only so that programs which name them link.
#include "include/Corvane.h"

namespace Corvane {

using Encoding = Corvane_StringEncodingType::Encoding;

Corvane_Retcode Corvane_BatchPreparedStatement::addForExecution(const char* /*sql*/, long long /*length*/,
                                                                Encoding /*encoding*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_BatchPreparedStatement::addForPreparation(const char* /*sql*/, long long /*length*/,
                                                                  Encoding /*encoding*/) {
    return CORVANE_NOT_OK;
}

Corvane_Statement* Corvane_BatchPreparedStatement::getStatement(unsigned int /*index*/) {
    return nullptr;
}

Corvane_PreparedStatement* Corvane_BatchPreparedStatement::getPreparedStatement(unsigned int /*index*/) {
    return nullptr;
}

Corvane_Retcode Corvane_BatchPreparedStatement::execute() {
    return CORVANE_NOT_OK;
}

void Corvane_BatchPreparedStatement::close() {}

Corvane_Retcode Corvane_UpdatableRowSet::insertRow(int /*row*/) {
    return CORVANE_INVALID_OBJECT;
}

Corvane_Retcode Corvane_UpdatableRowSet::updateRow(int /*row*/) {
    return CORVANE_INVALID_OBJECT;
}

Corvane_Retcode Corvane_UpdatableRowSet::deleteRow(int /*row*/) {
    return CORVANE_INVALID_OBJECT;
}

Corvane_Retcode Corvane_UpdatableRowSet::putData(void* /*data*/, long long* /*lengthIndicator*/) {
    return CORVANE_INVALID_OBJECT;
}

void Corvane_ResultSetShm::close() {}

Corvane_ResultSetMetaData* Corvane_ResultSetShm::getResultMetadata() {
    return nullptr;
}

Corvane_Retcode Corvane_ResultSetShm::nextChunk(Corvane_ShmDescriptor& /*memory*/, unsigned int /*size*/,
                                                bool /*isLocal*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_PreparedStatement::executeItab(Corvane_ItabDescriptor& /*itab*/, bool /*isLocalOperation*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_PreparedStatement::executeItab(Corvane_ShmDescriptor& /*memory*/,
                                                       Corvane_ItabDescriptor& /*itab*/, unsigned int /*fetchSize*/,
                                                       bool /*isLocalOperation*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_PreparedStatement::executeInsertItab(Corvane_ItabDescriptor& /*itab*/,
                                                             bool /*isLocalOperation*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_PreparedStatement::executeInsertItab(Corvane_ShmDescriptor& /*memory*/,
                                                             Corvane_ItabDescriptor& /*itab*/,
                                                             Corvane_ItabChunkMetadata& /*chunk*/,
                                                             bool /*isLocalOperation*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_ItabWriter::write(Corvane_ShmDescriptor& /*memory*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_ItabWriter::write(Corvane_ShmDescriptor& /*memory*/, Corvane_ItabChunkMetadata& /*chunk*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode Corvane_ItabReader::read(Corvane_ShmDescriptor& /*memory*/, unsigned int /*maxFetchSize*/) {
    return CORVANE_NOT_OK;
}

Corvane_ResultSetMetaData* Corvane_ItabReader::getResultMetadata() {
    return nullptr;
}

}  // namespace Corvane
