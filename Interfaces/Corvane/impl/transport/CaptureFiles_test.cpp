// Sessions that are captured against the test server and replayed without it.

#include "Interfaces/Corvane/impl/transport/CaptureFiles.hpp"

#include <gmock/gmock.h>

#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/transport/AuthenticateData.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "testing/temporary_directory.hpp"
#include "testserver/fixture.hpp"

namespace {

using namespace testserver;
namespace Protocol = Communication::Protocol;
using Corvane::Runtime;

class Capture : public testing::Test {
protected:
    Capture() {
        Reply large{{{PartKind::ClientId, 1, Bytes(5000, 'x')}}};
        large.packetCount = 1;
        server->always(static_cast<MessageType>(Protocol::MessageTypeEnum::PREPARE), answers(large), compresses(),
                       sendsHeartbeats(1));
    }

    static Settings settings() {
        Settings settings = withDemoUser();
        settings.checksRequests = false;
        return settings;
    }

    std::string mode(const std::string& state) const {
        return "captureReplayState=" + state + "&captureReplayTestName=" + directory.path("s");
    }

    Runtime::CommunicationPtr open(const std::string& arguments) {
        const Corvane::ConnectionURI uri(("znvq:remote://" + address + "/" + arguments).c_str(), allocator);
        Runtime::CommunicationPtr communication(
            runtime.getFactory().createSocketCommunication(uri, runtime, allocator, nullptr, nullptr, {}), allocator);
        communication->open(30'000, nullptr);
        return communication;
    }

    /// Logs on and prepares a statement. Returns the session's id and the length of the reply, or the error's code.
    std::string session(const std::string& arguments, const char* method = "password", std::string_view sql = "SQL") {
        Runtime::AuthenticateData data(allocator);
        try {
            const Runtime::CommunicationPtr communication = open(arguments);
            std::vector<char> buffer(8192);
            Protocol::RequestPacket packet(reinterpret_cast<Protocol::RawPacket*>(buffer.data()));
            packet.reset(buffer.size());
            const Corvane::EncodedString user("DEMO", Corvane_StringEncodingType::UTF8, allocator);
            const Corvane::EncodedString password("Secret1", Corvane_StringEncodingType::UTF8, allocator);
            Authentication::Client::Configuration configuration(allocator);
            configuration.setAuthenticationMethods(method);
            data.communication = &communication;
            data.requestPacket = &packet;
            data.userName = &user;
            data.password = &password;
            data.configuration = &configuration;
            data.timeout = 30'000;
            if (!runtime.authenticate(data)) {
                return std::to_string(data.error.code);
            }
            communication->setSessionID(data.sessionID);
            communication->checkDropped();

            packet.reset(buffer.size());
            packet.setPacketCount(1);
            Protocol::RequestSegment segment = packet.addSegment(Protocol::MessageTypeEnum::PREPARE);
            Protocol::Part command = segment.AddPart(Protocol::PartKindEnum::COMMAND);
            command.AddData(sql.data(), sql.size());
            segment.ClosePart(command);
            std::int64_t time = 0;
            std::size_t length = 0;
            void* reply = buffer.data();
            communication->request(buffer.data(), packet.getLength(), 30'000, time, true);
            communication->receive(&reply, buffer.size(), length, 30'000, time, allocator);
            communication->abort();
            return "session " + std::to_string(data.sessionID) + ", reply " + std::to_string(length);
        } catch (const zemtc::exception& error) {
            error.mark_processed();
            return std::to_string(error.error_no());
        }
    }

    Corvane::ClientRuntime runtime;
    zemtc::allocator& allocator = runtime.global_allocator();
    testing::TemporaryDirectory directory;
    std::optional<Server> server{std::in_place, settings()};
    std::string address = server->address();
};

TEST_F(Capture, ReplaysASessionOfEitherMethodWithoutAServer) {
    for (const char* method : {"password", "pbkdf2"}) {
        const std::string outcome = session(mode("CAPTURE"), method);
        ASSERT_THAT(outcome, testing::EndsWith(", reply 5072"));
        const std::size_t connections = server->journal().connections().size();

        EXPECT_EQ(session(mode("replay") + "&ENCRYPT=true&proxy_host=nowhere", method), outcome);
        EXPECT_EQ(session(mode("replay"), method, "SQl"), "200006");
        EXPECT_EQ(server->journal().connections().size(), connections);
    }
}

TEST_F(Capture, StillDemandsTheServersProof) {
    server->once(MessageType::Connect, falsifiesServerProof());
    EXPECT_THAT(session(mode("capture"), "pbkdf2"), testing::Not(testing::StartsWith("session")));
}

TEST_F(Capture, RecordsRequestsAsSentButForTheirCredentials) {
    session(mode("capture"));

    const auto record = [](const auto& bytes) {
        const auto length = static_cast<std::uint32_t>(bytes.size());
        return std::string(reinterpret_cast<const char*>(&length), 4) + std::string(bytes.begin(), bytes.end());
    };
    using namespace std::string_literals;
    const ConnectionRecord connection = server->journal().awaitEnd(1);
    std::string expected = record("Request Packets\0"s) + record("2.28.20.1776191499\0"s) + record("End of Header\0"s) +
                           record(connection.infoRequest);
    for (const Request& request : connection.requests) {
        std::string bytes(request.plain.begin(), request.plain.end());
        if (const RequestPart* const secret = request.find(PartKind::Authentication)) {
            std::fill_n(&bytes[secret->dataOffset()], secret->data.size(), 0);
        }
        expected += record(bytes);
    }
    EXPECT_EQ(directory.read("s_send.bin"), expected);
    EXPECT_THAT(directory.read("s_recv.bin"), testing::StartsWith(record("Reply Packets\0"s)));
}

TEST_F(Capture, AFurtherSessionLeavesTheRunningCaptureAlone) {
    Runtime::CommunicationPtr running = open(mode("capture"));
    const std::string recorded = directory.read("s_send.bin");

    EXPECT_THAT(session(mode("capture")), testing::StartsWith("session"));
    EXPECT_EQ(directory.read("s_send.bin"), recorded);

    running.reset();
    session(mode("capture"));
    EXPECT_GT(directory.read("s_send.bin").size(), recorded.size());
}

TEST_F(Capture, RefusesCutAndDamagedFiles) {
    session(mode("capture"));
    for (const char* name : {"s_send.bin", "s_recv.bin"}) {
        const std::string sound = directory.read(name);
        for (std::size_t length = 0; length < sound.size(); length += 29) {
            directory.write(name, sound.substr(0, length));
            EXPECT_EQ(session(mode("replay")), "200004") << name << " cut to " << length;
        }
        directory.write(name, sound);
    }

    const auto withRecord = [&](const char* name, std::size_t behindHeader, std::string_view bytes) {
        const std::string sound = directory.read(name);
        directory.write(
            name, std::string(sound).replace(sound.find("End of Header") + 14 + behindHeader, bytes.size(), bytes));
        std::string outcome = session(mode("replay"));
        directory.write(name, sound);
        return outcome;
    };
    EXPECT_EQ(withRecord("s_send.bin", 18, "\xFF\xFF\xFF\xFF"), "200004");
    EXPECT_EQ(withRecord("s_send.bin", 18, {"\3\0\0\0", 4}), "200006");
    EXPECT_EQ(withRecord("s_recv.bin", 0, "\x09"), "200008");
    EXPECT_EQ(withRecord("s_recv.bin", 4, "HTTP"), "200004");
}

TEST_F(Capture, TellsWhatIsWrongWithItsArguments) {
    EXPECT_THAT(session("captureReplayState="), testing::StartsWith("session"));
    EXPECT_EQ(session(mode("record")), "200007");
    EXPECT_EQ(session("captureReplayState=capture"), "200002");
    EXPECT_EQ(session(mode("replay")), "200003");
    EXPECT_EQ(session(mode("capture") + "/missing/name"), "200005");
}

}  // namespace
