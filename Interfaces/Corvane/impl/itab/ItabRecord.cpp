#include "Interfaces/Corvane/impl/itab/ItabRecord.hpp"

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/itab/TraceItab.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/statement/StatementRequest.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "interfaces-common/TracePrinters.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;

constexpr const char* MODULE = "Interfaces/Corvane/impl/PreparedStatement";

/// The first of what is wrong with a record, or null. It looks at copies, which can't change between check and use.
const char* findDefect(const CORVANE_TAVEC_ITAB& itab, const Corvane_ItabDescriptor& descriptor,
                       const Corvane_ShmDescriptor& memory, ItabMethod method) noexcept {
    const bool lacksCallback =
        method == ItabMethod::Parameter && !itab.tableComplete && itab.callback.writeChunk == nullptr;
    const struct {
        bool applies;
        const char* text;
    } defects[] = {
        {itab.major != ItabRecord::VERSION.major, "itab->major is not 0"},
        {itab.minor != ItabRecord::VERSION.minor, "itab->minor is not 0"},
        {itab.itabDescriptor == nullptr, "itabDescriptor is NULL"},
        {descriptor.lsize == 0, "itabDescriptor->lsize is 0"},
        {descriptor.flist == nullptr, "itabDescriptor->flist is NULL"},
        {itab.memoryDescriptor == nullptr, "memoryDescriptor is NULL"},
        {memory.shmPtr == nullptr, "memoryDescriptor->shmPtr is NULL"},
        {memory.shmSize < ItabChunk::HEADER_SIZE, "memoryDescriptor->shmSize is too small"},
        {lacksCallback, "itab->callback.writeChunk is NULL when not itab->tableComplete"},
    };
    for (const auto& defect : defects) {
        if (defect.applies) {
            return defect.text;
        }
    }
    return nullptr;
}

template <class Record>
Record copyOf(const Record* record) noexcept {
    return record != nullptr ? *record : Record{};
}

}  // namespace

std::optional<ItabRecord> ItabRecord::sanitizeItab(Statement& statement, const CORVANE_TAVEC_ITAB* itab,
                                                   ItabMethod method) {
    const char* defect = "itab is NULL";
    if (itab != nullptr) {
        const CORVANE_TAVEC_ITAB copy = *itab;
        const ItabRecord record(statement, copyOf(copy.itabDescriptor), copyOf(copy.memoryDescriptor));
        if (defect = findDefect(copy, record.m_descriptor, record.m_memory, method); defect == nullptr) {
            record.traceDescriptors();
            return record;
        }
    }
    statement.error().setRuntimeError(statement, ErrorCode::ItabAssertion, defect);
    return std::nullopt;
}

std::uint64_t ItabRecord::sizeOfMetadataPart(const Corvane_ItabDescriptor& descriptor) noexcept {
    return Protocol::PART_HEADER_SIZE + Protocol::JxrRequestMetadata::getDescriptionSize(descriptor.fcnt);
}

std::uint64_t ItabRecord::sizeAsParameter(const CORVANE_TAVEC_ITAB* itab) noexcept {
    const CORVANE_TAVEC_ITAB copy = copyOf(itab);
    const Corvane_ItabDescriptor descriptor = copyOf(copy.itabDescriptor);
    const Corvane_ShmDescriptor memory = copyOf(copy.memoryDescriptor);
    if (findDefect(copy, descriptor, memory, ItabMethod::Parameter) != nullptr) {
        return 0;
    }
    const ItabChunk chunk(static_cast<const unsigned char*>(memory.shmPtr) + memory.shmOffset);
    return sizeOfMetadataPart(descriptor) + Protocol::PART_HEADER_SIZE + Protocol::ChunkPartItab::LENGTH_SIZE +
           Protocol::padded(std::min<std::uint64_t>(chunk.packedSizeBound(), INT32_MAX));
}

void ItabRecord::traceDescriptors() const {
    if (zemtc::ostream* const stream = traceStream(m_statement, Channel::SQL_DEBUG)) {
        *stream << m_descriptor << zemtc::endl;
        for (const Corvane_FieldDescriptor& field : std::span(m_descriptor.flist, m_descriptor.fcnt)) {
            *stream << field << zemtc::endl;
        }
    }
}

bool ItabRecord::refuse(Statement& statement, const char* feature) {
    statement.error().setRuntimeError(statement, ErrorCode::NotImplemented, feature, MODULE, __LINE__);
    return false;
}

bool ItabRecord::refuseEncryption(Statement& statement) {
    return refuse(statement, "ITAB with client-side encryption");
}

bool ItabRecord::checkPackable(const ItabChunk& chunk, std::uint64_t otherBytes) const {
    if (!chunk.hasWholeHeader()) {
        m_statement->error().setRuntimeError(*m_statement, ErrorCode::ItabAssertion, "Incomplete metadata");
        return false;
    }
    const std::uint64_t limit = m_statement->connection().getPacketSizeLimit();
    if (otherBytes > limit || chunk.packedSizeBound() > limit - otherBytes || chunk.extent() == UINT64_MAX) {
        m_statement->error().setRuntimeError(*m_statement, ErrorCode::RequestTooLarge);
        return false;
    }
    return true;
}

bool ItabRecord::createJxrRequestMetadataPart(StatementRequest& request, bool isLocalOperation) const {
    using Protocol::JxrRequestMetadata;
    using Transport = Protocol::TransportTypeEnum;
    JxrRequestMetadata part(request.openPart(Protocol::PartKindEnum::JXR_REQUEST_METADATA,
                                             JxrRequestMetadata::getDescriptionSize(m_descriptor.fcnt)));
    part.writeDescription(isLocalOperation ? Transport::SharedMemory : Transport::Socket, VERSION, m_descriptor,
                          m_memory);
    request.closePart(part);
    return part.isValid();
}

bool ItabRecord::addChunkPart(StatementRequest& request, const ItabChunk& chunk) const {
    using Protocol::ChunkPartItab;
    ChunkPartItab part(request.openPart(Protocol::PartKindEnum::ITAB_RESULT_CHUNK,
                                        ChunkPartItab::LENGTH_SIZE + chunk.packedSizeBound()));
    if (!part.isValid()) {
        return false;
    }
    TRACE_LINE(m_statement, SQL_DEBUG,
               "        DATA:" << zemtc::endl
                               << InterfacesCommon::tracebuffer(area(), std::min(chunk.extent(), m_memory.shmSize)));
    part.setChunkDataLength(chunk.pack(area(), part.getWriteData() + ChunkPartItab::LENGTH_SIZE));
    request.closePart(part);
    return true;
}

}  // namespace Corvane
