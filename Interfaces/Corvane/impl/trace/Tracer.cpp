#include "Interfaces/Corvane/impl/trace/Tracer.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/trace/GlobalTraceManager.hpp"
#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"
#include "Interfaces/Corvane/impl/trace/TraceWriterMap.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TraceFlags;
using InterfacesCommon::Trace::Type;
using SynchronizationClient::LockedScope;

constexpr const char* DEFAULT_TEMPLATE = "CORVANE-%p.txt";

/// A key of the property map that switches a category on.
struct CategoryKey {
    const char* key;
    const char* otherKey;  ///< May be null.
    Type type;
    const char* verboseOptions;
};

constexpr CategoryKey CATEGORY_KEYS[] = {
    {"DEBUG", "LONG", Type::Debug, "DEBUG,"},
    {"PACKET", nullptr, Type::Packet, "PACKET,"},
    {"SQL", nullptr, Type::SQL, "SQL,DISTRIBUTION=INFO,"},
    {"API", "APPLICATION", Type::API, "API,"},
    {"DISTRIBUTION", nullptr, Type::Distribution, "DISTRIBUTION=INFO,"},
    {"CSE", nullptr, Type::CSE, "CSE,"},
    {"TIMING", nullptr, Type::Timing, "TIMING,"},
};

bool isTrue(const PropertyMap& properties, const char* key) {
    using zemtc::ascii::equalIgnoringCase;
    const std::string_view value = key != nullptr ? properties.get(key, "") : "";
    return value == "1" || equalIgnoringCase(value, "YES") || equalIgnoringCase(value, "TRUE");
}

TraceFlags optionsFrom(const PropertyMap& properties) {
    TraceText text;
    for (const CategoryKey& category : CATEGORY_KEYS) {
        if (isTrue(properties, category.key) || isTrue(properties, category.otherKey)) {
            text << category.verboseOptions;
        }
    }
    text << (isTrue(properties, "FLUSH") ? "FLUSH" : "FLUSH=OFF");
    return {text.view().data(), /*compact=*/false};
}

bool passes(const zemtc::string& filter, std::string_view value) noexcept {
    return filter.empty() || zemtc::ascii::equalIgnoringCase(filter, value);
}

}  // namespace

SynchronizationClient::SystemMutex& Tracer::controlMutex() noexcept {
    static constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> mutex;
    return mutex.value;
}

// ---- Life

Tracer::Tracer(zemtc::allocator& allocator, GlobalTraceManager* manager)
    : m_allocator(allocator),
      m_traceManager(manager),
      m_traceWriters(zemtc::make_auto<TraceWriterMap>(allocator, runtime(), allocator)) {
    ownWriter();
    m_writer = m_ownWriter;
}

Tracer::Tracer(zemtc::allocator& allocator, Tracer& parent, const TraceIdentity& identity)
    : m_allocator(allocator), m_traceManager(parent.m_traceManager), m_parent(&parent) {
    const LockedScope scope(controlMutex());
    try {
        storeIdentity(identity);
        settle(/*renameOwnFile=*/true);
        if (m_traceManager != nullptr) {
            m_traceManager->addTracer(*this);
        }
    } catch (...) {
        useWriter({}, /*isFromMap=*/false);
        throw;
    }
}

Tracer::~Tracer() {
    if (m_parent != nullptr) {
        endConnectionTrace();
    } else if (m_traceManager != nullptr) {
        const LockedScope scope(controlMutex());
        m_traceManager->removeTracer(*this);
    }
}

void Tracer::endConnectionTrace() noexcept {
    const LockedScope scope(controlMutex());
    if (m_parent == nullptr || std::exchange(m_ended, true)) {
        return;
    }
    m_traceStreamer.setFlags(0);
    m_externalTraceWriter = false;
    useWriter({}, /*isFromMap=*/false);
    if (m_ownWriter) {
        m_ownWriter->setTraceCallback(nullptr, nullptr);
    }
    if (m_traceManager != nullptr) {
        m_traceManager->removeTracer(*this);
    }
}

// ---- Writing

zemtc::ostream* Tracer::getForceStream(Type type, Corvane_TraceLevel level) {
    const bool traced = hasExternalTraceWriter() || m_traceStreamer.isEnabled(type, level) ||
                        (type == Type::Distribution && m_traceStreamer.isEnabled(Type::SQL, level));
    return traced ? m_traceStreamer.announce(type, level) : nullptr;
}

void Tracer::write(const char* text, std::size_t length) {
    if (const Writer writer = copyWriter()) {
        writer->write({text, length});
    }
}

void Tracer::setCurrentTypeAndLevel(Type type, Corvane_TraceLevel level) {
    TraceWriter::setCurrentTypeAndLevel(type, level);
}

void Tracer::flushTrace() {
    const LockedScope scope(controlMutex());
    if (m_writerIsFromMap) {
        writerMap().forEach([](TraceWriter& writer) { writer.flushFinal(); });
    } else if (m_writer) {
        m_writer->flushFinal();
    }
}

void Tracer::flushAtExit() noexcept {
    if (m_ownWriter) {
        m_ownWriter->flushAtExit();
    }
    if (m_traceWriters) {
        m_traceWriters->forEach([](TraceWriter& writer) { writer.flushAtExit(); });
    }
}

// ---- Options

void Tracer::setTraceOptions(const TraceFlags& options) {
    load(nullptr, &options);
}

void Tracer::setTraceOptions(const char* text, bool compact) {
    setTraceOptions(TraceFlags(text, compact));
}

void Tracer::setFileNameTemplate(const char* fileNameTemplate) {
    load(fileNameTemplate != nullptr ? fileNameTemplate : DEFAULT_TEMPLATE, nullptr);
}

/// Sets either or both in one step, so that no file is opened under the new name for the old options.
void Tracer::load(const char* fileNameTemplate, const TraceFlags* options) {
    const LockedScope scope(controlMutex());
    if (m_optionsFromProperties) {
        return;
    }
    Options shared;
    if (options != nullptr) {
        shared = zemtc::make_shared<const TraceFlags, TraceFlags>(m_allocator, *options);
    }
    const bool templateChanged = fileNameTemplate != nullptr && storeTemplate(fileNameTemplate);
    if (shared) {
        storeOptions(std::move(shared));
        m_followGlobalTracer = m_parent == nullptr;
    }
    applyChange(templateChanged);
}

zemtc::string Tracer::getTraceFileNameTemplate() const {
    const LockedScope scope(controlMutex());
    return {leader().m_fileNameTemplate.view(), m_allocator};
}

void Tracer::setTraceOptions(const PropertyMap& properties) {
    const TraceFlags options = optionsFrom(properties);
    const char* const fileName = properties.get("FILENAME", "");
    {
        const LockedScope scope(controlMutex());
        flushTrace();
        m_optionsFromProperties = false;
        removeExternalTraceWriter();
        load(*fileName != '\0' ? fileName : DEFAULT_TEMPLATE, &options);
        m_optionsFromProperties = m_parent == nullptr && options.getFlagWord() != 0;
    }
    if (options.getFlagWord() == 0) {
        enableGlobalRuntimeTracing();
    }
}

void Tracer::getTraceOptions(PropertyMap& properties) const {
    const LockedScope scope(controlMutex());
    for (const CategoryKey& category : CATEGORY_KEYS) {
        properties.put(category.key, m_traceStreamer.isEnabled(category.type, CORVANE_TRACE_FATAL) ? "1" : "0");
    }
    if (const zemtc::string& fileNameTemplate = leader().m_fileNameTemplate; !fileNameTemplate.empty()) {
        properties.put("FILENAME", fileNameTemplate.c_str());
    }
    properties.put("FLUSH", TraceWriter::optionsOf(m_traceFlags).isFlush() ? "1" : "0");
}

/// The caller must not hold the control mutex: a load takes other locks before it.
void Tracer::enableGlobalRuntimeTracing() {
    if (m_parent != nullptr) {
        const LockedScope scope(controlMutex());
        m_followGlobalTracer = true;
        applyChange();
    } else if (m_traceManager != nullptr) {
        m_traceManager->loadRuntimeTraceOptions(/*initial=*/true);
    }
}

void Tracer::refreshConnTracingStatus(const TraceIdentity& identity) {
    const LockedScope scope(controlMutex());
    if (m_parent != nullptr) {
        storeIdentity(identity);
        settle(/*renameOwnFile=*/false);
    }
}

void Tracer::refreshTraceFilename(const TraceIdentity& identity) {
    const LockedScope scope(controlMutex());
    if (m_parent != nullptr) {
        storeIdentity(identity);
        settle(/*renameOwnFile=*/true);
    }
}

// ---- Errors

bool Tracer::incrementErrorCounter(std::int32_t errorCode) noexcept {
    const Options held = copyOptions();
    const TraceFlags& options = TraceWriter::optionsOf(held);
    return options.isStopOnError() && errorCode == options.getStopOnErrorCode() &&
           ++m_errorCounter >= options.getStopOnErrorCount();
}

void Tracer::stopTraceWriting() {
    const LockedScope scope(controlMutex());
    Tracer& owner = isFollower() && sharing() != Sharing::Connection ? *m_parent : *this;
    owner.setTraceOptions(TraceFlags());
}

void Tracer::markError(std::int32_t errorCode) noexcept {
    if (const Writer writer = copyWriter()) {
        writer->markError(errorCode);
    }
}

// ---- Destinations other than a file

void Tracer::setExternalTraceWriter(ExternalTraceWriter writer) {
    LockedScope scope(controlMutex());
    if (writer != nullptr && SystemClient::Environment::getenv("ZQBSQL_EXTERNALWRITER_OFF") == nullptr) {
        ownWriter().setExternalTraceWriter(writer);
        m_externalTraceWriter = true;
        m_optionsFromProperties = false;
        m_fileNameTemplate.clear();
        applyChange(/*templateChanged=*/true);
    } else if (hasExternalTraceWriter()) {
        removeExternalTraceWriter();
        storeOptions({});  // or what the function got would go on into a file that nobody has named
        applyChange();
        scope.unlock();
        enableGlobalRuntimeTracing();
    }
}

void Tracer::removeExternalTraceWriter() noexcept {
    if (m_ownWriter) {
        m_ownWriter->setExternalTraceWriter(nullptr);
    }
    m_externalTraceWriter = false;
}

void Tracer::callExternalTraceWriter(const char* text, std::size_t length) {
    if (const Writer writer = copyOwnWriter()) {
        writer->callExternalTraceWriter({text, length});
    }
}

void Tracer::setTraceCallback(TraceCallback callback, void* context) {
    {
        const LockedScope scope(controlMutex());
        if (callback != nullptr || m_ownWriter) {
            ownWriter().setTraceCallback(callback, context);
        }
    }
    if (callback == nullptr) {
        enableGlobalRuntimeTracing();
    }
}

void Tracer::setOutputBufferSize(std::size_t size) {
    {
        const LockedScope scope(controlMutex());
        if (size != 0 || m_ownWriter) {
            ownWriter().startOutputBuffering(size);
        }
    }
    if (size == 0) {
        enableGlobalRuntimeTracing();
    }
}

void Tracer::forgetOwnDestinations() {
    {
        const LockedScope scope(controlMutex());
        if (!m_ownWriter) {
            return;
        }
        m_ownWriter->setTraceCallback(nullptr, nullptr);
        m_ownWriter->startOutputBuffering(0);
    }
    enableGlobalRuntimeTracing();
}

std::size_t Tracer::readBufferedTraceLine(char* buffer, std::size_t size) {
    const Writer writer = copyOwnWriter();
    return writer ? writer->readBufferedTraceLine(buffer, size) : 0;
}

std::size_t Tracer::readBufferedTrace(char* buffer, std::size_t size, bool byLines) {
    const Writer writer = copyOwnWriter();
    return writer ? writer->readBufferedTrace(buffer, size, byLines) : 0;
}

std::size_t Tracer::getBufferedTraceBytesAvailable() {
    const Writer writer = copyOwnWriter();
    return writer ? writer->getBufferedTraceBytesAvailable() : 0;
}

// ---- From options, template and identity to the writer and the active flag word

/// Settles this tracer and those that follow it.
void Tracer::applyChange(bool templateChanged) {
    settle(/*renameOwnFile=*/true);
    if (m_parent == nullptr) {
        if (m_traceManager != nullptr) {
            m_traceManager->refreshTraceOptionsAll();
        }
        if (templateChanged || optionsWord() == 0) {
            m_traceWriters->dropIdleWriters();
        }
    }
    if (m_traceManager != nullptr) {
        GlobalTraceManager::refreshGlobalTraceSettings();
    }
}

void Tracer::settle(bool renameOwnFile) {
    if (m_ended) {
        return;
    }
    if (isFollower()) {
        storeOptions(m_parent->m_traceFlags);
    }
    if (m_parent != nullptr) {
        m_externalTraceWriter = isFollower() && m_parent->hasExternalTraceWriter();
    }

    // No line of a connection that is filtered out may reach the new writer, nor a line of the new options the old one.
    const std::uint64_t activeWord = isConnIncludedByFilters() ? optionsWord() : 0;
    if (activeWord == 0) {
        m_traceStreamer.setFlags(0);
    }
    chooseWriter(renameOwnFile);
    const TraceFlags& options = TraceWriter::optionsOf(m_traceFlags);
    m_statementHashFiltering = !options.getFilterStatementHash().empty();
    if (activeWord != 0) {
        // Otherwise the old limit stays, for a dump that has passed the test of the level already.
        m_packetSizeLimit = options.getPacketSizeLimit();
        m_traceStreamer.setFlags(activeWord);
    }
}

void Tracer::chooseWriter(bool renameOwnFile) {
    const Sharing mode = sharing();
    if (isFollower() && mode == Sharing::Process) {
        useWriter(m_parent->m_ownWriter, /*isFromMap=*/false);
        return;
    }

    const std::string_view fileNameTemplate = leader().m_fileNameTemplate;
    const auto fileName = [&] {
        return generateTraceFilenameFromTemplate(fileNameTemplate, identity(),
                                                 SystemClient::ProcessInformation::getProcessID(), m_allocator);
    };
    if (mode == Sharing::ApplicationUser) {
        Writer writer;
        try {
            writer = writerMap().acquire(fileName());
            writer->setTraceOptions(m_traceFlags);
        } catch (const zemtc::bad_alloc& error) {
            error.ignore_on_purpose();  // this user's text is dropped until the next change
        }
        useWriter(writer, /*isFromMap=*/static_cast<bool>(writer));
        return;
    }

    TraceWriter& writer = ownWriter();
    if (renameOwnFile) {
        writer.setFileName(fileName(), TraceFile::kindOf(fileNameTemplate));
    }
    writer.setTraceOptions(m_traceFlags);
    useWriter(m_ownWriter, /*isFromMap=*/false);
}

/// Changes to the writer, and closes the previous one unless others use it.
void Tracer::useWriter(Writer writer, bool isFromMap) noexcept {
    {
        const LockedScope scope(m_pointerLock);
        m_writer.swap(writer);
    }
    const Writer& previous = writer;
    if (std::exchange(m_writerIsFromMap, isFromMap)) {
        writerMap().release(previous);
    } else if (previous && previous == m_ownWriter && m_writer != m_ownWriter) {
        previous->flushFinal();
        previous->setTraceOptions({});
    }
}

TraceWriter& Tracer::ownWriter() {
    if (!m_ownWriter) {
        TraceText name;
        if (m_parent != nullptr) {
            name << "conn:" << m_clientConnectionId;
        }
        Writer writer = zemtc::make_shared<TraceWriter>(m_allocator, runtime(), name.view(), m_allocator);
        const LockedScope scope(m_pointerLock);
        m_ownWriter.swap(writer);
    }
    return *m_ownWriter;
}

/// A tracer with options of its own has its own writer, whatever its template says.
Tracer::Sharing Tracer::sharing() const noexcept {
    const Tracer& source = leader();
    if (source.m_parent != nullptr || source.m_fileNameTemplate.find("%c") != zemtc::string::npos) {
        return Sharing::Connection;
    }
    return source.m_fileNameTemplate.find("%a") != zemtc::string::npos ? Sharing::ApplicationUser : Sharing::Process;
}

bool Tracer::isConnIncludedByFilters() const noexcept {
    const TraceFlags& options = TraceWriter::optionsOf(m_traceFlags);
    const TraceIdentity own = identity();
    return passes(options.getFilterAppUser(), own.applicationUser) && passes(options.getFilterSqlUser(), own.sqlUser) &&
           (options.getFilterConnId() == 0 || options.getFilterConnId() == own.serverConnectionId) &&
           passes(options.getFilterStatementHash(), own.statementHash);
}

// ---- State

/// Returns whether the template has changed.
bool Tracer::storeTemplate(const char* fileNameTemplate) {
    if ((m_parent == nullptr && hasExternalTraceWriter()) || m_fileNameTemplate.compare(fileNameTemplate) == 0) {
        return false;
    }
    if (m_parent == nullptr) {
        flushTrace();
    }
    m_fileNameTemplate.assign(fileNameTemplate);
    return true;
}

void Tracer::storeOptions(Options options) noexcept {
    const LockedScope scope(m_pointerLock);
    m_traceFlags.swap(options);
}

void Tracer::storeIdentity(const TraceIdentity& identity) {
    m_clientConnectionId = identity.clientConnectionId;
    m_serverConnectionId = identity.serverConnectionId;
    m_applicationUser.assign(identity.applicationUser);
    m_sqlUser.assign(identity.sqlUser);
    m_statementHash.assign(identity.statementHash);
}

TraceIdentity Tracer::identity() const noexcept {
    std::string_view user = m_applicationUser;
    if (user.empty()) {
        user = runtime() != nullptr ? runtime()->getOsUsername().view() : "Unknown";
    }
    return {m_clientConnectionId, m_serverConnectionId, user, m_sqlUser, m_statementHash};
}

Runtime* Tracer::runtime() const noexcept {
    return m_traceManager != nullptr ? &m_traceManager->getRuntime() : nullptr;
}

std::uint64_t Tracer::optionsWord() const noexcept {
    return TraceWriter::optionsOf(m_traceFlags).getFlagWord();
}

Tracer::Options Tracer::copyOptions() const noexcept {
    const LockedScope scope(m_pointerLock);
    return m_traceFlags;
}

Tracer::Writer Tracer::copyWriter() const noexcept {
    const LockedScope scope(m_pointerLock);
    return m_writer;
}

Tracer::Writer Tracer::copyOwnWriter() const noexcept {
    const LockedScope scope(m_pointerLock);
    return m_ownWriter;
}

}  // namespace Corvane
