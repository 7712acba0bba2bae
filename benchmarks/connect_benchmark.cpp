// What the connection's layers add to the bare exchange with the test server.
// Links: talvo_client talvo_testserver
#include <string>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/transport/AuthenticateData.hpp"
#include "benchmarks/comparison.hpp"
#include "testserver/server.hpp"

namespace {

using namespace Corvane;
using bench::require;

constexpr auto UTF8 = Corvane_StringEncodingType::UTF8;
constexpr long long TERMINATED = EncodedString::ZERO_TERMINATED;
constexpr std::uint32_t TIMEOUT_MILLISECONDS = 60'000;

/// As examples/logon_main.cpp does it.
void logOnBare(Runtime& runtime, const std::string& address) {
    zemtc::allocator& allocator = runtime.global_allocator();
    const EncodedString user("DEMO", UTF8, allocator);
    const EncodedString password("Secret1", UTF8, allocator, /*secure=*/true);
    const ConnectionURI uri(("znvq:remote://" + address + '/').c_str(), allocator);
    const Runtime::CommunicationPtr communication(
        runtime.getFactory().createSocketCommunication(uri, runtime, allocator, nullptr, nullptr, {}), allocator);
    communication->open(TIMEOUT_MILLISECONDS, nullptr);

    const auto packetSize = static_cast<std::uint32_t>(communication->getPacketSize());
    const zemtc::auto_ptr<char> buffer = zemtc::make_buffer(allocator, packetSize);
    Communication::Protocol::RequestPacket packet(reinterpret_cast<Communication::Protocol::RawPacket*>(buffer.get()));
    packet.reset(packetSize);

    Runtime::AuthenticateData data(allocator);
    data.communication = &communication;
    data.requestPacket = &packet;
    data.tracer = runtime.getTracer();
    data.userName = &user;
    data.password = &password;
    data.timeout = TIMEOUT_MILLISECONDS;
    data.applicationName.assign("logon");
    data.suppressRedirectRequest = true;
    require(runtime.authenticate(data) && data.sessionID != 0);
}

}  // namespace

void bench::run() {
    testserver::Settings settings;
    settings.users.push_back({"DEMO", "Secret1", {testserver::kScramSha256}});
    settings.checksRequests = settings.recordsRequests = false;
    testserver::Server server(settings);
    const std::string address = server.address();

    Runtime& runtime = *GetClientRuntime(nullptr, 0);
    Environment environment(runtime);
    Connection* const connection = environment.getConnection();
    compare(
        {"connect and disconnect, SCRAM-SHA-256", "the bare logon", 0.8},
        [&] {
            require(connection->connect(address.c_str(), TERMINATED, nullptr, 0, "DEMO", TERMINATED, "Secret1",
                                        TERMINATED, UTF8) == CORVANE_OK);
            connection->close(Close::DISCONNECT);
        },
        [&] { logOnBare(runtime, address); });
    environment.releaseConnection(connection);
}
