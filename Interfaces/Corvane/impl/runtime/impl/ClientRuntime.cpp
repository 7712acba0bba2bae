#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"

#include <atomic>
#include <charconv>

#include "BasisClient/Execution/Context.hpp"
#include "BasisClient/Execution/RunOnce.hpp"
#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Interfaces/Corvane/Text/CharacterErrors.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/runtime/HostSystem.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/ConnectOptionsRequest.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "kernel/thr/thr.h"
#include "zemt/raise.hpp"

namespace Corvane {

constinit ClientRuntime* ClientRuntimeInstance = nullptr;
constinit std::uint32_t GlobalProcessStamp = 0;

namespace {

alignas(ClientRuntime) std::byte ClientRuntimeSpace[sizeof(ClientRuntime)];
constinit bool ClientRuntimeInitialized = false;  // the flag of `runOnce`

/// Saves what the trace has buffered when the process ends.
struct AutoCloseTrace {
    ~AutoCloseTrace() {
        if (ClientRuntimeInstance != nullptr) {
            ClientRuntimeInstance->getTraceManager()->flushAtExit();
        }
    }
} const autoCloseTrace;

void destroyClientRuntime(void* /*unused*/) {
    if (ClientRuntimeInstance != nullptr) {
        ClientRuntimeInstance->~ClientRuntime();
    }
}

void setError(Runtime::Error& error, const zemtc::error_code& code) {
    ClientRuntime::setRuntimeError(error, zemtc::make_error<zemtc::runtime_error>(code));
}

/// Calls `operation(transport)`. False, with the reason, when there is no transport or it raises.
template <class Operation>
bool useTransport(const Runtime::CommunicationPtr& communication, Runtime::Error& error, Operation operation) {
    ClientCommunication* const transport = communication.get();
    if (transport == nullptr) {
        setError(error, CORVANE__ERR_CORVANE_SESSION_NOT_CONNECTED());
        return false;
    }
    try {
        operation(*transport);
        return true;
    } catch (const zemtc::exception& exception) {
        ClientRuntime::setRuntimeError(error, exception);
        return false;
    }
}

}  // namespace

// ---- The runtime of the process

void ClientRuntimeInitialize(void* /*unused*/) {
    ThrSharedLibraryAware();
    // The handler comes before the runtime: should it be refused, none is left behind for the next try to build over.
    HostSystem::callInForkedChild(forkedChild);
    ClientRuntimeInstance = new (ClientRuntimeSpace) ClientRuntime;
}

void forkedChild() {
    ++GlobalProcessStamp;
    SynchronizationClient::noteFork();
}

ClientRuntime::ClientRuntime()
    : m_virtualHostName(clientlib_allocator()),
      m_osUsername("Unknown", clientlib_allocator()),
      m_traceManager(*this, clientlib_allocator()),
      m_tracer(clientlib_allocator(), &m_traceManager) {
    ExecutionClient::Context::self();
    SystemClient::Environment::getExecutable(true);  // its first call takes a lock that a fork could leave behind
    SecureStore::getInstallationIniVirtualHost(m_virtualHostName);
    HostSystem::getEffectiveUserName(m_osUsername);
    m_traceManager.init(m_tracer);  // last, since it may write the header of a trace
}

ClientRuntime::~ClientRuntime() {
    if (this == static_cast<void*>(ClientRuntimeSpace)) {
        std::atomic_ref(ClientRuntimeInitialized).store(false);
        ClientRuntimeInstance = nullptr;
    }
}

// ---- Services

zemtc::allocator& ClientRuntime::global_allocator() {
    return clientlib_allocator();
}

std::uint64_t ClientRuntime::getCurrentThreadID() {
    return ExecutionClient::Thread::getCurrentThreadID();
}

std::uint32_t ClientRuntime::getForkCount() {
    return GlobalProcessStamp;
}

void ClientRuntime::setFactory(const Factory& factory) {
    m_factory = dynamic_cast<const ClientFactory&>(factory);
}

void ClientRuntime::getClientId(const char* hostName, std::size_t length, Corvane_StringEncodingType::Encoding encoding,
                                zemtc::string& clientId) {
    EncodedString converted(Corvane_StringEncodingType::CESU8, global_allocator(), /*secure=*/false, /*strict=*/true);
    bool isValid = false;
    try {
        isValid = converted.append(hostName, encoding, static_cast<long long>(length));
    } catch (const support::UC::invalid_character_encoding& malformed) {
        malformed.ignore_on_purpose();  // the id says so
    }

    char processId[16];
    const auto end = std::to_chars(processId, std::end(processId), SystemClient::ProcessInformation::getProcessID());
    clientId.assign(processId, end.ptr - processId);
    clientId.append("@").append(isValid ? converted.buffer() : "invalid hostname");
}

void ClientRuntime::setConnectOptions(const CommunicationPtr& communication, const char* applicationUser,
                                      Communication::Protocol::ConnectOptionsPart& part) {
    writeConnectOptions(communication.get(), applicationUser, getOsUsername().c_str(), part, global_allocator());
}

void ClientRuntime::setCloudConnectOptions(const zemtc::string& endPointList, const zemtc::string& endPointHost,
                                           std::uint16_t endPointPort, const zemtc::string& redirectedHost,
                                           std::uint16_t redirectedPort,
                                           Communication::Protocol::RedirectionTypeEnum redirectionType,
                                           Communication::Protocol::ConnectOptionsPart& part) {
    writeCloudConnectOptions(endPointList.c_str(), endPointHost.c_str(), endPointPort, redirectedHost.c_str(),
                             redirectedPort, redirectionType, part);
}

// ---- The transport, without exceptions

bool ClientRuntime::isSessionDropped(const CommunicationPtr& communication, Error& error) {
    return !useTransport(communication, error, [](ClientCommunication& transport) { transport.checkDropped(); });
}

bool ClientRuntime::request(const CommunicationPtr& communication, void* data, std::size_t length,
                            std::uint32_t timeout, std::int64_t& sendTime, bool compress, Error& error) {
    return useTransport(communication, error, [&](ClientCommunication& transport) {
        transport.request(data, length, timeout, sendTime, compress);
    });
}

bool ClientRuntime::receive(const CommunicationPtr& communication, void** buffer, std::size_t& size,
                            zemtc::allocator& allocator, std::uint32_t timeout, std::int64_t& receiveTime,
                            Error& error) {
    return useTransport(communication, error, [&, capacity = size](ClientCommunication& transport) {
        transport.receive(buffer, capacity, size, timeout, receiveTime, allocator);
    });
}

void ClientRuntime::setSessionNotConnectedError(Error& error) {
    setError(error, CORVANE__ERR_CORVANE_SESSION_NOT_CONNECTED());
}

void ClientRuntime::setForkSinceConnectError(Error& error) {
    setError(error, CORVANE__ERR_CORVANE_FORK_SINCE_CONNECT());
}

void ClientRuntime::setRuntimeError(Error& error, const zemtc::exception& exception) noexcept {
    if (const zemtc::exception_node* const message = exception.begin()) {
        error.set(message->error_no(), {});
        message->expand(error.text, sizeof error.text);
    } else {
        error.set(Error::UNKNOWN, Error::NO_MESSAGE);
    }
    exception.mark_processed();
}

}  // namespace Corvane

Corvane::Runtime* GetClientRuntime(char* /*errorText*/, int /*errorTextSize*/) {
    try {
        ExecutionClient::runOnceUnchecked(Corvane::ClientRuntimeInitialize, nullptr, Corvane::ClientRuntimeInitialized);
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();  // no application knows its type, and the next call tries again
        return nullptr;
    }
    return Corvane::ClientRuntimeInstance;
}

Corvane::Runtime* GetSingleThreadClientRuntime(char* /*errorText*/, int /*errorTextSize*/) {
    return GetClientRuntime(nullptr, 0);
}

void Corvane_DetachDynamicLibrary() {
    // With a flag of its own this always runs, but under the lock that the creation takes.
    bool done = false;
    ExecutionClient::runOnce(Corvane::destroyClientRuntime, nullptr, done);
}
