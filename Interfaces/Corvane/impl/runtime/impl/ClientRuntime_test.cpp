#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/trace/Configuration.hpp"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <thread>
#include <typeinfo>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientType.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "testing/environment.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_end.hpp"
#include "testing/skip.hpp"
#include "testing/threads.hpp"
#include "zemt/stdexcept.hpp"

#ifndef _WIN32
#include <pwd.h>
#endif

namespace Corvane {
namespace {

using Encoding = Corvane_StringEncodingType::Encoding;
using testing::StartsWith;

std::string describe(const Runtime::Error& error) {
    return std::to_string(error.code) + " " + error.text;
}

TEST(ClientRuntime, CountsForksInTheChildAlone) {
    testing::skipOnWindows("no fork");
    Runtime* const runtime = GetClientRuntime(nullptr, 0);
    const std::uint32_t count = runtime->getForkCount();

    const testing::ProcessEnd child = testing::runInChildProcess([&] {
        const std::uint32_t inChild = runtime->getForkCount();
        const testing::ProcessEnd grandchild =
            testing::runInChildProcess([&] { ::_exit(runtime->getForkCount() > inChild ? 0 : 1); });
        ::_exit(inChild > count ? grandchild.exitCode : 1);
    });

    EXPECT_EQ(child.signal + child.exitCode, 0) << child.output;
    EXPECT_EQ(runtime->getForkCount(), count);
}

TEST(ClientRuntime, ConcurrentCallersOfBothEntryPointsGetOneRuntime) {
    Corvane_DetachDynamicLibrary();
    Runtime* runtimes[8] = {};
    char text[] = "untouched";
    {
        testing::Latch start(std::size(runtimes));
        std::vector<std::jthread> threads;
        for (Runtime*& runtime : runtimes) {
            threads.emplace_back(
                [&, entry = threads.size() % 2 == 0 ? GetClientRuntime : GetSingleThreadClientRuntime] {
                    start.arrive_and_wait();
                    runtime = entry(text, sizeof text);
                    runtime->lockSecureStore();
                    ++runtime->getSecureStoreKeyCache().lastModifiedTime;
                    runtime->unlockSecureStore();
                });
        }
    }

    EXPECT_THAT(runtimes, testing::Each(ClientRuntimeInstance));
    EXPECT_EQ(ClientRuntimeInstance->getSecureStoreKeyCache().lastModifiedTime, 8);
    EXPECT_STREQ(text, "untouched");
}

TEST(ClientRuntime, IsBuiltAnewInItsPlaceAfterADetach) {
    Runtime* const first = GetClientRuntime(nullptr, 0);
    first->getProfile().counters().add(49);
    { const ClientRuntime another; }
    EXPECT_EQ(ClientRuntimeInstance, first);

    Corvane_DetachDynamicLibrary();
    Corvane_DetachDynamicLibrary();
    EXPECT_EQ(ClientRuntimeInstance, nullptr);

    Runtime* const second = GetClientRuntime(nullptr, 0);
    EXPECT_EQ(second, first);
    EXPECT_EQ(second->getProfile().getCounter(49), 0U);
}

TEST(ClientRuntime, KnowsWhoAndWhereItIs) {
#ifndef _WIN32
    ClientRuntime runtime;
    const passwd* const user = ::getpwuid(::geteuid());
    EXPECT_STREQ(runtime.getOsUsername().c_str(), user != nullptr ? user->pw_name : "Unknown");
#else
    ::SetEnvironmentVariableW(L"WINEUSERNAME", L"J\u00F6rg \u0416");  // Wine takes the name from there
    ClientRuntime runtime;
    wchar_t user[257] = L"";
    DWORD size = std::size(user);
    ::GetUserNameW(user, &size);
    EXPECT_EQ(std::filesystem::path(reinterpret_cast<const char8_t*>(runtime.getOsUsername().c_str())).wstring(), user);
#endif
    EXPECT_STREQ(runtime.getVirtualHostName(), "");

    const std::tuple<std::string, Encoding, std::string> hosts[] = {
        {"db1.example", Encoding::Ascii, "db1.example"},
        {"b\xFC", Encoding::Ascii, "b\xC3\xBC"},
        {"\xF0\x9F\x98\x80", Encoding::UTF8, "\xED\xA0\xBD\xED\xB8\x80"},
        {"db\x80.example", Encoding::UTF8, "invalid hostname"},
    };
    for (const auto& [host, encoding, expected] : hosts) {
        zemtc::string id("stale", runtime.global_allocator());
        runtime.getClientId(host.c_str(), host.size(), encoding, id);
        EXPECT_EQ(id.c_str(), std::to_string(::getpid()) + "@" + expected);
    }
}

static_assert(std::string_view(getClientTypeName(ClientType::EntityFrameworkCore)) == "Entity Framework Core");
static_assert(std::string_view(getClientTypeName(ClientType{10})) == "CORVANE");
static_assert(std::string_view(getClientTypeName(ClientType{-1})) == "CORVANE");

TEST(ClientRuntime, ReportsAMissingTransportAndAFork) {
    ClientRuntime runtime;
    Runtime::Error errors[4];
    void* buffer = nullptr;
    std::size_t size = 0;
    std::int64_t time = 0;

    EXPECT_FALSE(runtime.request({}, buffer, size, 0, time, false, errors[0]));
    EXPECT_FALSE(runtime.receive({}, &buffer, size, runtime.global_allocator(), 0, time, errors[1]));
    EXPECT_TRUE(runtime.isSessionDropped({}, errors[2]));
    runtime.setSessionNotConnectedError(errors[3]);
    EXPECT_THAT(errors, testing::Each(testing::ResultOf(describe, "200102 Session not connected")));

    runtime.setForkSinceConnectError(errors[0]);
    EXPECT_THAT(describe(errors[0]), StartsWith("200118 Invalid use of connection after a fork."));
}

TEST(ClientRuntime, KeepsErrorTextsWithinTheRecord) {
    Runtime::Error error;

    error.set(-1, std::string(2047, 'x'));
    EXPECT_EQ(error.text, std::string(2047, 'x'));
    error.set(-1, std::string(2048, 'x'));
    EXPECT_EQ(error.text, std::string(2044, 'x') + "...");

    ClientRuntime::setRuntimeError(error, zemtc::exception(__FILE__, __LINE__, 7, std::string(3000, 'y').c_str()));
    EXPECT_EQ(describe(error), "7 " + std::string(2047, 'y'));
    ClientRuntime::setRuntimeError(error, zemtc::exception());
    EXPECT_EQ(describe(error), "99999 Unknown error (no message)");
}

TEST(ClientRuntime, DescribesAFailureOfTheProfilePathBeforeItClosesThat) {
    zemtc::string text("stale", zemtc::allocator::global_allocator());

    handleException(zemtc::exception(__FILE__, __LINE__, 7, std::string(300, 'y').c_str()), "bob", "db1", text, false);
    EXPECT_EQ(text.view(), "profile path error: " + std::string(255, 'y'));

    const std::string store = SystemClient::Environment::getenv("ZQB_USE_STORE_PATH", "");
    testing::setVariable("ZQB_USE_STORE_PATH", nullptr);  // with it, Windows has nothing to hand back
    EXPECT_THAT(testing::messageOf<zemtc::exception>([&] { handleException({}, "bob", "db1", text, true); }),
                StartsWith(testing::onWindows ? "System call 'LookupAccountName' failed"
                                              : "Impersonation not supported, use sudo on this platform"));
    testing::setVariable("ZQB_USE_STORE_PATH", store.c_str());
    EXPECT_EQ(text.view(), "profile path error: Unknown error (no message)");
}

TEST(ClientRuntime, WipesThePasswordOfTheCachedKey) {
    Runtime::SecureStoreKeyCache cache;
    cache.keyName.assign("KEY");
    cache.password.resize(7);
    std::memcpy(cache.password.data(), "secret", 7);
    cache.lastModifiedTime = 1;

    cache.clear();

    EXPECT_EQ(std::string(cache.password.data(), 7), std::string(7, '\0'));
    EXPECT_TRUE(cache.keyName.empty());
    EXPECT_EQ(cache.lastModifiedTime, 0);
}

class ForeignFactory : public Factory {
public:
    Network::AddrInfoList* createAddrInfoList(zemtc::allocator&, const char*, const char*, const addrinfo*) override {
        return nullptr;
    }
    IdleThread* createIdleThread(zemtc::allocator&) override { return nullptr; }
    support::StopWatch* createStopWatch(zemtc::allocator&) override { return nullptr; }
    IdlePing* createIdlePing(const zemtc::shared_ptr<PhysicalConnection>&, std::uint64_t, bool,
                             zemtc::allocator&) override {
        return nullptr;
    }
    NonBlockingSocket* createNonBlockingSocket(Runtime&, zemtc::allocator&, int, const TracerSource*) override {
        return nullptr;
    }
    ClientCommunication* createSocketCommunication(const ConnectionURI&, Runtime&, zemtc::allocator&,
                                                   const TracerSource*, const char*,
                                                   zemtc::smart_ptr<Location>) override {
        return nullptr;
    }
    RoutingInfo* createRoutingInfo(Connection&, zemtc::allocator&) override { return nullptr; }
    Connection* createConnection(Environment&, zemtc::allocator&) override { return nullptr; }
};

TEST(ClientFactory, IsTheOnlyKindThatTheRuntimeTakes) {
    ClientRuntime runtime;

    EXPECT_NO_THROW(runtime.setFactory(ClientFactory()));
    EXPECT_THROW(runtime.setFactory(ForeignFactory()), std::bad_cast);
}

TEST(ClientFactory, GivesMemoryBackWhateverFails) {
    ClientRuntime runtime;
    Factory& factory = runtime.getFactory();
    const ConnectionURI uri("znvq:remote://localhost:30015/packetSize=70000&a=b", runtime.global_allocator());
    addrinfo numeric{};
    numeric.ai_flags = AI_NUMERICHOST;

    const unsigned int failures = testing::failEachAllocation([&](zemtc::allocator& allocator) {
        const zemtc::auto_ptr list(factory.createAddrInfoList(allocator, "127.0.0.1", "1", &numeric), allocator);
        const zemtc::auto_ptr socket(factory.createNonBlockingSocket(runtime, allocator, AF_INET, nullptr), allocator);
        const zemtc::auto_ptr watch(factory.createStopWatch(allocator), allocator);
        const zemtc::auto_ptr communication(
            factory.createSocketCommunication(uri, runtime, allocator, nullptr, nullptr, {}), allocator);
        EXPECT_EQ(socket->getTracer(), runtime.getTracer());
        EXPECT_EQ(watch->remaining(), support::NO_TIMEOUT);
        EXPECT_EQ(communication->getPacketSize(), 70000U);
    });
    EXPECT_GT(failures, 4U);

    testing::FailingAllocator allocator;
    EXPECT_THAT(
        testing::messageOf<zemtc::exception>([&] { factory.createAddrInfoList(allocator, "x", "1", &numeric); }),
        StartsWith("Cannot resolve host name 'x' rc=" + std::to_string(EAI_NONAME) + ": "));
    EXPECT_THROW(factory.createNonBlockingSocket(runtime, allocator, -1, nullptr), zemtc::exception);
}

}  // namespace
}  // namespace Corvane
