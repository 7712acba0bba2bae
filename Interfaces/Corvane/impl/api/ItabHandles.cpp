// `Corvane_ItabWriter`, `Corvane_ItabReader`, and the methods of `Corvane_PreparedStatement` that make them.
#include "Interfaces/Corvane/impl/api/StatementFrame.hpp"
#include "Interfaces/Corvane/impl/itab/ItabReader.hpp"
#include "Interfaces/Corvane/impl/itab/ItabWriter.hpp"

namespace Corvane {
namespace {

using namespace api;

template <class Internal>
struct Itabs {
    using Item = Internal;
    static const char* hashOf(Item& item) noexcept { return item.statement().getStatementHashDirect(); }
};

struct Writers : Itabs<ItabWriter> {
    static constexpr const char* CLASS_NAME = "Corvane_ItabWriter";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_ITAB_WRITER;
};

struct Readers : Itabs<ItabReader> {
    static constexpr const char* CLASS_NAME = "Corvane_ItabReader";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_ITAB_READER;
};

using StatementFrame = BasicFrame<PreparedStatements>;
using WriterFrame = BasicFrame<Writers>;
using ReaderFrame = BasicFrame<Readers>;

constexpr const char* WRITER_LABEL = "ITAB WRITER";
constexpr const char* READER_LABEL = "ITAB READER";

/// Moves a chunk. The statement's diagnostics count for the call as the item's own do.
template <class Item, class Step>
Corvane_Retcode transfer(Item& item, const Step& step) {
    item.statement().diagnostics().clear();
    return modifyReturnCodeForWarningAPI(item.statement(), step(), &item);
}

/// Returns the handle in `slot`, which is made when it is first asked for; null without an internal object.
template <class Storage>
auto* handleIn(zemtc::auto_ptr<Storage>& slot, ConnectionItem* internal) {
    if (!slot && internal != nullptr) {
        slot = zemtc::make_auto<Storage>(internal->getAllocator(), *internal);
    }
    return slot ? &slot->handle : nullptr;
}

}  // namespace

// ---- The statement

Corvane_Retcode Corvane_PreparedStatement::executeItab(CORVANE_TAVEC_ITAB* itab, bool isLocalOperation) {
    return StatementFrame(m_storage, this).run<CLEARS | WARNS>([&](PreparedStatement& s) {
        clearResultSet();
        return s.executeItab(itab, isLocalOperation);
    });
}

Corvane_ItabWriter* Corvane_PreparedStatement::getItabWriter() {
    return StatementFrame(m_storage, this).run<CLEARS>([&](PreparedStatement& s) {
        return handleIn(Corvane_StatementStorage::of(*this).itabWriter, s.getItabWriter());
    });
}

Corvane_ItabReader* Corvane_PreparedStatement::getItabReader() {
    return StatementFrame(m_storage, this).run<CLEARS>([&](PreparedStatement& s) {
        return handleIn(Corvane_StatementStorage::of(*this).itabReader, s.getItabReader());
    });
}

// ---- The writer

Corvane_ItabWriter::Corvane_ItabWriter(Corvane_ConnectionItemStorage* storage) : Corvane_ConnectionItem(storage) {}

Corvane_ItabWriter::~Corvane_ItabWriter() {
    static_cast<Corvane_ItabWriterStorage*>(m_storage)->end();
}

void Corvane_ItabWriterStorage::end() noexcept {
    WriterFrame(this, &handle, "~Corvane_ItabWriter").run<PLAIN>([](ItabWriter& w) { w.close(); });
    pointAt(nullptr);
}

Corvane_Retcode Corvane_ItabWriter::write() {
    return WriterFrame(m_storage, this).run<OBSERVED | CLEARS>([](ItabWriter& w) {
        return transfer(w, [&] { return w.write(); });
    });
}

void Corvane_ItabWriter::close() {
    WriterFrame(m_storage, this).run<PLAIN>([](ItabWriter& w) { w.close(); });
}

long long Corvane_ItabWriter::getServerProcessingTime() {
    return WriterFrame(m_storage, this).peek([](ItabWriter& w) { return w.getServerProcessingTime(WRITER_LABEL); });
}

long long Corvane_ItabWriter::getServerCPUTime() {
    return WriterFrame(m_storage, this).peek([](ItabWriter& w) { return w.getServerCPUTime(WRITER_LABEL); });
}

long long Corvane_ItabWriter::getServerMemoryUsage() {
    return WriterFrame(m_storage, this).peek([](ItabWriter& w) { return w.getServerMemoryUsage(WRITER_LABEL); });
}

// ---- The reader

Corvane_ItabReader::Corvane_ItabReader(Corvane_ConnectionItemStorage* storage) : Corvane_ConnectionItem(storage) {}

Corvane_ItabReader::~Corvane_ItabReader() {
    static_cast<Corvane_ItabReaderStorage*>(m_storage)->end();
}

void Corvane_ItabReaderStorage::end() noexcept {
    ReaderFrame(this, &handle, "~Corvane_ItabReader").run<PLAIN>([](ItabReader& r) { r.close(); });
    pointAt(nullptr);
}

Corvane_Retcode Corvane_ItabReader::read(unsigned int maxFetchSize) {
    return ReaderFrame(m_storage, this).run<OBSERVED | CLEARS>([&](ItabReader& r) {
        return transfer(r, [&] { return r.read(maxFetchSize); });
    });
}

void Corvane_ItabReader::close() {
    ReaderFrame(m_storage, this).run<OBSERVED>([](ItabReader& r) { r.close(); });
}

long long Corvane_ItabReader::getServerProcessingTime() {
    return ReaderFrame(m_storage, this).peek([](ItabReader& r) { return r.getServerProcessingTime(READER_LABEL); });
}

long long Corvane_ItabReader::getServerCPUTime() {
    return ReaderFrame(m_storage, this).peek([](ItabReader& r) { return r.getServerCPUTime(READER_LABEL); });
}

long long Corvane_ItabReader::getServerMemoryUsage() {
    return ReaderFrame(m_storage, this).peek([](ItabReader& r) { return r.getServerMemoryUsage(READER_LABEL); });
}

const char* Corvane_ItabReader::getWorkloadReplayResultHash() {
    return ReaderFrame(m_storage, this).peek([](ItabReader& r) { return r.getWorkloadReplayResultHash(); });
}

bool Corvane_ItabReader::hasWorkloadReplayResultHash() {
    return ReaderFrame(m_storage, this).peek([](ItabReader& r) { return r.hasWorkloadReplayResultHash(); });
}

void Corvane_ItabReader::clearWorkloadReplayResultHash() {
    if (m_storage->item != nullptr) {
        static_cast<ItabReader*>(m_storage->item)->clearWorkloadReplayResultHash();
    }
}

Corvane_WorkloadReplayContext* Corvane_ItabReader::getWorkloadReplayContext() {
    return ReaderFrame(m_storage, this).peek([this](ItabReader& r) {
        return m_storage->replayView(r.getWorkloadReplayContext());
    });
}

}  // namespace Corvane
