// What the session, and what building a request and processing its reply, add to the round trip of the same bytes.
// Links: talvo_client talvo_testserver
#include <cstring>
#include <string>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "benchmarks/comparison.hpp"
#include "protocol/TransactionParts.hpp"
#include "testserver/server.hpp"

namespace {

using namespace Corvane;
namespace Protocol = Communication::Protocol;

constexpr const char* SQL = "SET TRANSACTION DDL ON";

void addCommand(RequestSegment& segment) {
    Protocol::Part command = segment.AddPart(Protocol::PartKindEnum::COMMAND);
    command.AddArgument(SQL, std::strlen(SQL));
    segment.ClosePart(command);
}

void addCommitOptions(RequestSegment& segment) {
    Protocol::CommitOptionsPart options(segment.AddPart(Protocol::PartKindEnum::COMMITOPTIONS));
    options.addBoolOption(Protocol::CommitOptionsEnum::Option1, false);
    segment.ClosePart(options);
}

/// Returns the bytes that the connection sends for such a request.
std::string requestOf(Connection& connection, PhysicalConnection& session, Protocol::MessageTypeEnum type,
                      void (*addParts)(RequestSegment&)) {
    RequestPacket request(connection);
    std::int32_t id = session.getClientConnectionID();
    RequestSegment segment = connection.beginRequest(request, id, {type, "no segment"}, connection.diagnostics());
    addParts(segment);
    request.setSessionID(static_cast<std::int64_t>(session.getSessionID()));
    return {reinterpret_cast<const char*>(request.getRawPacket()), request.getLength()};
}

}  // namespace

void bench::run() {
    testserver::Settings settings;
    settings.users.push_back({"DEMO", "Secret1", {testserver::kScramSha256}});
    settings.checksRequests = settings.recordsRequests = false;
    testserver::Server server(settings);

    Runtime& runtime = *GetClientRuntime(nullptr, 0);
    Environment environment(runtime);
    Connection connection(environment, runtime.global_allocator());
    constexpr long long terminated = EncodedString::ZERO_TERMINATED;
    require(connection.connect(server.address().c_str(), terminated, nullptr, 0, "DEMO", terminated, "Secret1",
                               terminated, Corvane_StringEncodingType::UTF8) == CORVANE_OK);
    connection.setAutoCommit(true, true);
    const std::int32_t id = connection.getPrimaryConnection();
    require(connection.executeSqlInternal(SQL, id) == CORVANE_OK);  // takes the client info along

    PhysicalConnection& session = *connection.sessions().find(id);
    const Runtime::CommunicationPtr communication = session.getCommunication();
    std::string request = requestOf(connection, session, Protocol::MessageTypeEnum::EXECUTEDIRECT, addCommand);
    std::string reply(4096, '\0');
    Runtime::Error error;
    const auto nextRequest = [&] {
        Protocol::RequestPacket(reinterpret_cast<Protocol::RawPacket*>(request.data()))
            .setPacketCount(static_cast<std::int32_t>(session.nextPacketCount()));
        return request.data();
    };
    const auto bareRoundTrip = [&] {
        void* buffer = reply.data();
        std::size_t size = reply.size();
        std::int64_t time = 0;
        require(runtime.request(communication, nextRequest(), request.size(), 0, time, false, error) &&
                runtime.receive(communication, &buffer, size, runtime.global_allocator(), 0, time, error));
    };
    compare(
        {"a round trip through the session", "the bare round trip", 0.95},
        [&] {
            void* buffer = reply.data();
            std::size_t size = reply.size();
            std::uint64_t bytesOnWire = 0;
            require(session.request(nextRequest(), request.size(), bytesOnWire, error, 0) &&
                    session.receive(&buffer, size, bytesOnWire, runtime.global_allocator(), error, 0));
        },
        bareRoundTrip);
    compare(
        {"a statement without rows", "the bare round trip", 0.9},
        [&] { require(connection.executeSqlInternal(SQL, id) == CORVANE_OK); }, bareRoundTrip);

    connection.setAutoCommit(false, true);
    request = requestOf(connection, session, Protocol::MessageTypeEnum::COMMIT, addCommitOptions);
    compare(
        {"a commit", "the bare round trip", 0.9}, [&] { require(connection.commit() == CORVANE_OK); }, bareRoundTrip);
}
