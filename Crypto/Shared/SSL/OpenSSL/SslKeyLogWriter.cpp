#include "Crypto/Shared/SSL/OpenSSL/SslKeyLogWriter.hpp"

#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"
#include "BasisClient/StringUtil.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/Mutex.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "BasisClient/Timer.hpp"
#include "Crypto/Shared/Common/Allocator.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/X509/StoreFile.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/iostream.hpp"
#include "zemt/map.hpp"

namespace Crypto::SSL::OpenSSL {
namespace {

using SynchronizationClient::ExclusiveLock;
using SynchronizationClient::LockedScope;
using SynchronizationClient::SharedLock;

/// OpenSSL's callback has no argument of ours, so the writers are found by their context.
struct SslKeyLogDispatcher {
    static SslKeyLogDispatcher& getInstance() {
        static zemtc::impl::never_destroyed<SslKeyLogDispatcher> instance;
        return instance.value;
    }

    void dispatch(const ::SSL* connection, const char* line) {
        const LockedScope<SharedLock> scope(lock);
        const SSL_CTX* const context = getContextOf(connection);
        if (const auto found = writers.find(context); found != writers.end()) {
            found->second->write(line);
        } else {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "no sslKeyLogWriter found for: " << static_cast<const void*>(context)
                                               << " [" << static_cast<const void*>(connection) << "]";
        }
    }

    SynchronizationClient::ReadWriteLock lock{"Crypto::SSL::OpenSSL::SslKeyLogDispatcher", zemtc::quenda_component(7)};
    zemtc::map<const SSL_CTX*, const SslKeyLogWriter*> writers{getAllocator()};
    decltype(Provider::OpenSSL::SSL_get_SSL_CTX) getContextOf = nullptr;
    /// The standard streams have no lock of their own.
    SynchronizationClient::Mutex streamMutex;
};

void keyLogCallback(const ::SSL* connection, const char* line) {
    Provider::withoutExceptions([&] {
        try {
            SslKeyLogDispatcher::getInstance().dispatch(connection, line);
        } catch (const zemtc::exception& error) {
            error.mark_processed();
            DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "sslKeyLogCallback exception: " << error;
        } catch (...) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "sslKeyLogCallback non-zemt exception";
        }
    });
}

/// Returns null for the name of a real file.
zemtc::ostream* standardStreamNamed(std::string_view name) {
    if (name == "stdout" || name == "/dev/stdout" || name == "/proc/self/fd/1") {
        return &zemtc::getStandardOutput();
    }
    return name == "stderr" || name == "/dev/stderr" || name == "/proc/self/fd/2" ? &zemtc::getStandardError()
                                                                                  : nullptr;
}

}  // namespace

SslKeyLogWriter::SslKeyLogWriter(const Provider::OpenSSL& api, ContextType type, SSL_CTX* context, const char* fileName,
                                 zemtc::allocator& allocator)
    : m_contextType(type), m_context(context), m_fileName(fileName, allocator) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "register sslKeyLogWriter for: " << static_cast<const void*>(context);
    SslKeyLogDispatcher& dispatcher = SslKeyLogDispatcher::getInstance();
    const LockedScope<ExclusiveLock> scope(dispatcher.lock);
    dispatcher.getContextOf = api.SSL_get_SSL_CTX;
    dispatcher.writers[context] = this;
    api.SSL_CTX_set_keylog_callback(context, keyLogCallback);
}

SslKeyLogWriter::~SslKeyLogWriter() {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "unregister sslKeyLogWriter for: " << static_cast<const void*>(m_context);
    SslKeyLogDispatcher& dispatcher = SslKeyLogDispatcher::getInstance();
    const LockedScope<ExclusiveLock> scope(dispatcher.lock);
    if (const auto found = dispatcher.writers.find(m_context);
        found != dispatcher.writers.end() && found->second == this) {
        dispatcher.writers.erase(found);
    }
}

void SslKeyLogWriter::write(const char* line) const {
    const bool isForTrace = m_fileName == "trace";
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "sslKeyLogWriter<" << static_cast<const void*>(m_context)
                                        << ">: " << (isForTrace ? line : "***");
    if (isForTrace) {
        return;
    }

    using BasisClient::Timer;
    char time[40];
    Timer::formatTimestamp(Timer::s_fMicroTimer(), time, sizeof time, Timer::LocalTime);
    FixedSizeBuffer<1024, true> entry;
    entry.size_used(
        BasisClient::snprintf(reinterpret_cast<char*>(entry.get_nc()), entry.size_reserved(),
                              "# <%d> [%llu] (%s) %s\n%s\n", SystemClient::ProcessInformation::getProcessID(),
                              static_cast<unsigned long long>(ExecutionClient::Thread::getCurrentThreadID()),
                              convertContextTypeToString(m_contextType), time, line));

    if (zemtc::ostream* const stream = standardStreamNamed(m_fileName)) {
        const LockedScope scope(SslKeyLogDispatcher::getInstance().streamMutex);
        (*stream << entry.view()).flush();
    } else if (const X509::StoreFile file(m_fileName.c_str(), 0640, FileAccessClient::APPEND); file.isOpen()) {
        file.write(entry.view());
    } else {
        char reason[256];
        DiagnoseClient::getSystemErrorMessage(DiagnoseClient::getSystemError(), reason, sizeof reason);
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Could not open sslKeyLogFile '" << m_fileName << "': " << reason;
    }
}

}  // namespace Crypto::SSL::OpenSSL
