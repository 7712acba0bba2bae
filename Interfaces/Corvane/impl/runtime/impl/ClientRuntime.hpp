// The runtime that `GetClientRuntime` hands out. Everybody else needs only Runtime.hpp.
#pragma once

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/ClientFactory.hpp"
#include "Interfaces/Corvane/impl/trace/GlobalTraceManager.hpp"
#include "Interfaces/Corvane/impl/trace/Tracer.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/exception.hpp"

namespace Corvane {

/// The process has one, in static storage that no exit destroys, since threads may use it to the end. Tests may make
/// further ones, and derive from it to put in an allocator or a factory.
class ClientRuntime : public Runtime {
public:
    ClientRuntime();
    ~ClientRuntime() override;

    zemtc::allocator& global_allocator() override;

    bool authenticate(AuthenticateData& data) override;  // in ClientRuntimeLogon.cpp
    bool isSessionDropped(const CommunicationPtr& communication, Error& error) override;
    bool request(const CommunicationPtr& communication, void* data, std::size_t length, std::uint32_t timeout,
                 std::int64_t& sendTime, bool compress, Error& error) override;
    void setSessionNotConnectedError(Error& error) override;
    void setForkSinceConnectError(Error& error) override;
    bool receive(const CommunicationPtr& communication, void** buffer, std::size_t& size, zemtc::allocator& allocator,
                 std::uint32_t timeout, std::int64_t& receiveTime, Error& error) override;

    void lockSecureStore() override { m_secureStoreMutex.lock(); }
    void unlockSecureStore() override { m_secureStoreMutex.unlock(); }

    std::uint64_t getCurrentThreadID() override;

    GlobalTraceManager* getTraceManager() override { return &m_traceManager; }
    Tracer* getTracer() override { return &m_tracer; }
    InterfacesCommon::TraceStreamer* getTraceStreamer() override { return &m_tracer.getTraceStreamer(); }

    bool existsExternalTracewriter() const override { return m_tracer.hasExternalTraceWriter(); }
    void setExternalTracewriter(ExternalTracewriter writer) override { m_tracer.setExternalTraceWriter(writer); }
    void callExternalTracewriter(const char* text, std::size_t length) override {
        m_tracer.callExternalTraceWriter(text, length);
    }

    const zemtc::string& getOsUsername() override { return m_osUsername; }
    void setConnectOptions(const CommunicationPtr& communication, const char* applicationUser,
                           Communication::Protocol::ConnectOptionsPart& part) override;
    const char* getVirtualHostName() const override { return m_virtualHostName.c_str(); }
    std::uint32_t getForkCount() override;

    Factory& getFactory() override { return m_factory; }
    void setFactory(const Factory& factory) override;

    /// The process id, "@" and the host name in CESU-8, or "invalid hostname" for one that can't be converted.
    virtual void getClientId(const char* hostName, std::size_t length, Corvane_StringEncodingType::Encoding encoding,
                             zemtc::string& clientId);

    /// Appends to `setConnectOptions` where the application wanted to connect, and where it was sent instead.
    static void setCloudConnectOptions(const zemtc::string& endPointList, const zemtc::string& endPointHost,
                                       std::uint16_t endPointPort, const zemtc::string& redirectedHost,
                                       std::uint16_t redirectedPort,
                                       Communication::Protocol::RedirectionTypeEnum redirectionType,
                                       Communication::Protocol::ConnectOptionsPart& part);

    /// Takes number and text of the exception's first message.
    static void setRuntimeError(Error& error, const zemtc::exception& exception) noexcept;

private:
    // The steps of `authenticate`. False: the reason is in the record's error.

    /// `roundBufferSize` is 0 in the first round, which sets it to the size of the request's buffer.
    bool authenticateAuthRequest(AuthenticateData& data, support::StopWatch& watch, std::uint32_t& roundBufferSize);
    /// Sets `endsEarly` when no CONNECT may follow: after a redirect, an error, or a reattached session.
    bool authenticateAuthReply(AuthenticateData& data, support::StopWatch& watch, bool& endsEarly);
    bool authenticateConnectRequest(AuthenticateData& data, support::StopWatch& watch);
    bool authenticateConnectReply(AuthenticateData& data, support::StopWatch& watch);

    SynchronizationClient::SystemMutex m_secureStoreMutex;
    zemtc::string m_virtualHostName;  ///< Constant after construction, like the next.
    zemtc::string m_osUsername;
    GlobalTraceManager m_traceManager;
    Tracer m_tracer;
    ClientFactory m_factory;
};

/// Null until the first `GetClientRuntime`, and after a detach.
extern constinit ClientRuntime* ClientRuntimeInstance;

/// The forks that this process image has been through. Written only in a fresh child, which has one thread.
extern constinit std::uint32_t GlobalProcessStamp;

/// Makes the process's runtime; run once by `GetClientRuntime`.
void ClientRuntimeInitialize(void* unused);

/// Runs in the child after every fork.
void forkedChild();

}  // namespace Corvane
