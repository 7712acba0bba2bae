// A runtime for tests of the network layer: it counts its memory, keeps its trace, knows made-up hosts, and lets a test
// watch real sockets at work.
#pragma once

#include <concepts>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "testing/failing_allocator.hpp"

namespace testing {

/// The number and the message of the error that `action` raises: "89008 Socket closed by peer".
template <std::invocable Action>
std::string errorOf(Action action) {
    try {
        action();
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        char text[1024] = "";
        error.begin()->expand(text, sizeof text);
        return std::to_string(error.error_no()) + ' ' + text;
    }
    return "no error";
}

/// Each runs on the socket's thread, before the system call unless it says otherwise.
struct SocketHooks {
    std::function<void()> transferCall = [] {};  ///< For each call between the connect and the close.
    std::function<void(int option, int value)> setOption = [](int, int) {};
    std::function<void(short events, int timeout)> poll = [](short, int) {};
    std::function<void()> afterRecv = [] {};
};

class WatchedSocket : public NonBlockingSocket {
public:
    WatchedSocket(const SocketHooks& hooks, Corvane::Runtime& runtime, int family, const Corvane::TracerSource* source)
        : NonBlockingSocket(Corvane::RuntimeItem(runtime), family, source), m_hooks(hooks) {}

    int setsockopt(int level, int option, const void* value, std::uint32_t length) override {
        m_hooks.setOption(option, *static_cast<const int*>(value));
        return NonBlockingSocket::setsockopt(level, option, value, length);
    }

    Readiness look(const FileDescriptor& abortEvent) override {
        m_hooks.transferCall();
        return NonBlockingSocket::look(abortEvent);
    }

    int poll(short events, int timeout) override {
        m_hooks.poll(events, timeout);
        return NonBlockingSocket::poll(events, timeout);
    }

    int poll(short events, int timeout, const FileDescriptor& abortEvent) override {
        m_hooks.transferCall();
        m_hooks.poll(events, timeout);
        return NonBlockingSocket::poll(events, timeout, abortEvent);
    }

    int send(const void* data, int length, int flags) override {
        m_hooks.transferCall();
        return NonBlockingSocket::send(data, length, flags);
    }

    int recv(void* buffer, int size, int flags, const char* callName) override {
        m_hooks.transferCall();
        const int count = NonBlockingSocket::recv(buffer, size, flags, callName);
        m_hooks.afterRecv();
        return count;
    }

private:
    const SocketHooks& m_hooks;
};

/// What the system finds for several numeric addresses, one after the other. Those of another family are left out.
class JoinedAddrInfoList : public Network::AddrInfoList {
public:
    JoinedAddrInfoList(const std::vector<std::string>& addresses, const char* service, const addrinfo& hints) {
        for (const std::string& address : addresses) {
            if (addrinfo* found = nullptr; ::getaddrinfo(address.c_str(), service, &hints, &found) == 0) {
                m_found.emplace_back(found, &::freeaddrinfo);
            }
        }
    }

    void swap(zemtc::vector<addrinfo>& entries) override {
        for (const auto& found : m_found) {
            entries.push_back(*found);
        }
    }

private:
    std::vector<std::shared_ptr<addrinfo>> m_found;
};

class NetworkRuntime : public Corvane::ClientRuntime, public Corvane::TracerSource, Corvane::ClientFactory {
public:
    FailingAllocator allocator;
    SocketHooks hooks;
    /// Numeric addresses by host name. Any other host must be a numeric address: no name server is asked.
    std::map<std::string, std::vector<std::string>> hosts;
    std::function<void()> beforeLookUp = [] {};
    std::string trace;
    std::size_t flushedTraceLength = 0;
    std::uint32_t forkCount = 0;
    zemtc::string osUsername = ClientRuntime::getOsUsername();

    /// For tests with one thread.
    void traceEverything() { m_recorder.getTraceStreamer().setFlags(0xFFFFFFF0); }

    zemtc::allocator& global_allocator() override { return allocator; }
    Corvane::Factory& getFactory() override { return *this; }
    std::uint32_t getForkCount() override { return forkCount; }
    const zemtc::string& getOsUsername() override { return osUsername; }
    Corvane::Tracer* getCurrentTracer() const override { return &m_recorder; }
    InterfacesCommon::TraceStreamer* getCurrentTraceStreamer() const override { return &m_recorder.getTraceStreamer(); }

private:
    struct Recorder : Corvane::Tracer {
        explicit Recorder(NetworkRuntime& owner) : Tracer(zemtc::allocator::global_allocator()), runtime(owner) {}
        ~Recorder() override { getTraceStreamer().cleanupCurrentThread(); }

        void write(const char* text, std::size_t length) override { runtime.trace.append(text, length); }
        void flushTrace() override { runtime.flushedTraceLength = runtime.trace.size(); }

        NetworkRuntime& runtime;
    };

    Network::AddrInfoList* createAddrInfoList(zemtc::allocator& owner, const char* host, const char* service,
                                              const addrinfo* hints) override {
        beforeLookUp();
        addrinfo numeric = *hints;
        numeric.ai_flags = AI_NUMERICHOST;
        const auto known = hosts.find(host);
        return known != hosts.end()
                   ? zemtc::make_auto<JoinedAddrInfoList>(owner, known->second, service, numeric).release()
                   : ClientFactory::createAddrInfoList(owner, host, service, &numeric);
    }

    NonBlockingSocket* createNonBlockingSocket(Runtime& runtime, zemtc::allocator& owner, int family,
                                               const TracerSource* source) override {
        return zemtc::make_auto<WatchedSocket>(owner, hooks, runtime, family, source).release();
    }

    mutable Recorder m_recorder{*this};
};

}  // namespace testing
