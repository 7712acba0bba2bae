// A runtime for tests of the network layer: it counts its memory, keeps its trace, knows made-up hosts, and lets a test
// watch real sockets at work.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Interfaces/Corvane/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/TracerSource.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "testing/failing_allocator.hpp"

namespace testing {

/// The number and the message of the error that `action` raises: "89008 Socket closed by peer".
template <class Action>
std::string errorOf(Action action) {
    try {
        action();
    } catch (zemtc::exception const& error) {
        error.mark_processed();
        char text[1024] = "";
        error.begin()->expand(text, sizeof text);
        return std::to_string(error.error_no()) + ' ' + text;
    }
    return "no error";
}

/// Each runs on the socket's thread, before the system call unless it says otherwise.
struct SocketHooks {
    std::function<void(int option, int value)> setOption = [](int, int) {};
    std::function<void(short events, int timeout)> poll = [](short, int) {};
    std::function<void()> afterRecv = [] {};
};

class WatchedSocket : public NonBlockingSocket {
public:
    WatchedSocket(SocketHooks const& hooks, Corvane::Runtime& runtime, int family, Corvane::TracerSource const* source)
        : NonBlockingSocket(Corvane::RuntimeItem(runtime), family, source), m_hooks(hooks) {}

    int setsockopt(int level, int option, void const* value, std::uint32_t length) override {
        m_hooks.setOption(option, *static_cast<int const*>(value));
        return NonBlockingSocket::setsockopt(level, option, value, length);
    }

    int poll(short events, int timeout) override {
        m_hooks.poll(events, timeout);
        return NonBlockingSocket::poll(events, timeout);
    }

    int poll(short events, int timeout, FileDescriptor const& abortEvent) override {
        m_hooks.poll(events, timeout);
        return NonBlockingSocket::poll(events, timeout, abortEvent);
    }

    int recv(void* buffer, int size, int flags, char const* callName) override {
        int const count = NonBlockingSocket::recv(buffer, size, flags, callName);
        m_hooks.afterRecv();
        return count;
    }

private:
    SocketHooks const& m_hooks;
};

/// What the system finds for several numeric addresses, one after the other. Those of another family are left out.
class JoinedAddrInfoList : public Network::AddrInfoList {
public:
    JoinedAddrInfoList(std::vector<std::string> const& addresses, char const* service, addrinfo const& hints) {
        for (std::string const& address : addresses) {
            if (addrinfo* found = nullptr; ::getaddrinfo(address.c_str(), service, &hints, &found) == 0) {
                m_found.emplace_back(found, &::freeaddrinfo);
            }
        }
    }

    void swap(zemtc::vector<addrinfo>& entries) override {
        for (auto const& found : m_found) {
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

    /// For tests with one thread.
    void traceEverything() { m_recorder.getTraceStreamer().setFlags(0xFFFFFFF0); }

    zemtc::allocator& global_allocator() override { return allocator; }
    Corvane::Factory& getFactory() override { return *this; }
    std::uint32_t getForkCount() override { return forkCount; }
    Corvane::Tracer* getCurrentTracer() const override { return &m_recorder; }
    InterfacesCommon::TraceStreamer* getCurrentTraceStreamer() const override { return &m_recorder.getTraceStreamer(); }

private:
    struct Recorder : Corvane::Tracer {
        explicit Recorder(NetworkRuntime& owner) : Tracer(zemtc::allocator::global_allocator()), runtime(owner) {}
        ~Recorder() override { getTraceStreamer().cleanupCurrentThread(); }

        void write(char const* text, std::size_t length) override { runtime.trace.append(text, length); }
        void flushTrace() override { runtime.flushedTraceLength = runtime.trace.size(); }

        NetworkRuntime& runtime;
    };

    Network::AddrInfoList* createAddrInfoList(zemtc::allocator& owner, char const* host, char const* service,
                                              addrinfo const* hints) override {
        beforeLookUp();
        addrinfo numeric = *hints;
        numeric.ai_flags = AI_NUMERICHOST;
        auto const known = hosts.find(host);
        return known != hosts.end()
                   ? zemtc::make_auto<JoinedAddrInfoList>(owner, known->second, service, numeric).release()
                   : ClientFactory::createAddrInfoList(owner, host, service, &numeric);
    }

    NonBlockingSocket* createNonBlockingSocket(Runtime& runtime, zemtc::allocator& owner, int family,
                                               TracerSource const* source) override {
        return zemtc::make_auto<WatchedSocket>(owner, hooks, runtime, family, source).release();
    }

    mutable Recorder m_recorder{*this};
};

}  // namespace testing
