// Hands any bytes to a connection as a reply. The first byte chooses the request that it answers. The reply lies in a
// buffer of exactly its size, so that the address sanitizer sees every read beyond it.
#include <cstdlib>
#include <cstring>
#include <span>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"

namespace {

using namespace Corvane;
using Communication::Protocol::MessageTypeEnum;

class ReplayingRuntime : public ClientRuntime {
public:
    bool receive(const CommunicationPtr& /*communication*/, void** buffer, std::size_t& size,
                 zemtc::allocator& allocator, std::uint32_t /*timeout*/, std::int64_t& /*receiveTime*/,
                 Error& /*error*/) override {
        size = reply.size();
        *buffer = std::memcpy(allocator.allocate(size), reply.data(), size);
        return true;
    }

    std::span<const std::uint8_t> reply;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static constexpr MessageTypeEnum REQUESTS[] = {MessageTypeEnum::EXECUTEDIRECT, MessageTypeEnum::PREPARE,
                                                   MessageTypeEnum::EXECUTE, MessageTypeEnum::COMMIT};
    if (size <= Communication::Protocol::PACKET_HEADER_SIZE) {  // no transport passes less than a header on
        return 0;
    }
    static ReplayingRuntime runtime;
    runtime.reply = {data + 1, size - 1};
    zemtc::allocator& allocator = runtime.global_allocator();
    Environment environment(runtime);
    Connection connection(environment, allocator);
    connection.settings().connectSqlSessionCookie = true;
    connection.settings().distributionMode = Communication::Protocol::DistributionMode::ALL;

    constexpr std::int32_t SESSION_ID = 1;
    connection.physicalConnections().addAnchorConnection(zemtc::make_shared<PhysicalConnection>(
        allocator, SESSION_ID, connection, connection.locationManager(),
        zemtc::make_smart<Location>(allocator, "db", std::uint16_t{30015}, allocator),
        zemtc::make_shared<SessionVariableCacheDelta>(allocator, allocator), false, false));
    connection.transaction().setPrimaryConnectionId(SESSION_ID);

    RequestPacket request(connection);
    ReplyPacket reply;
    const MessageTypeEnum type = REQUESTS[data[0] % 4];
    const Corvane_Retcode result = connection.vexareceive(
        SESSION_ID, request, reply, type == MessageTypeEnum::PREPARE ? ExecutionFlags::PREPARE : 0U, type,
        (data[0] & 4) != 0, connection.diagnostics());
    if (result == CORVANE_NOT_OK && connection.error().recordCount() == 0) {
        std::abort();  // a failure without a reason
    }
    return 0;
}
