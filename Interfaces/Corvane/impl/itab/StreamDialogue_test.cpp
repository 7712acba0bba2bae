// The streams of a procedure through the exported classes, against the test server.
#include <gmock/gmock.h>

#include <cstring>

#include "Interfaces/Corvane/Conversion/TranslatorFixture.hpp"
#include "Interfaces/Corvane/impl/statement/StatementFixture.hpp"
#include "testing/hex.hpp"

namespace {

using namespace Corvane;
using namespace testserver;
using testing::ElementsAre;
using testing::errorOf;
using testing::HasSubstr;

/// The application's side of a stream of rows of 16 bytes and 3 columns. The procedures find it by its descriptor.
struct Stream {
    explicit Stream(std::int32_t tableID) : descriptor{{}, 16, 3, {}, tableID} {}

    static std::string maskOf(const unsigned char* mask) { return mask != nullptr ? testing::toHex(mask, 3) : "none"; }

    static std::int32_t read(Corvane_TavecStreamDescriptor* descriptor, void* buffer, std::uint32_t size,
                             std::int32_t* length, std::int32_t* rowCount, const unsigned char* mask) {
        Stream& self = *reinterpret_cast<Stream*>(descriptor);
        *self.log += "read " + std::to_string(*rowCount) + ' ' + maskOf(mask) + ';';
        *length = self.length(size);
        std::memset(buffer, 'r', std::min<std::uint32_t>(size, static_cast<std::uint32_t>(std::max(*length, 0))));
        *rowCount = 40'000;
        return self.result;
    }

    static std::int32_t write(Corvane_TavecStreamDescriptor* descriptor, const void* rows, std::int32_t rowCount,
                              std::int32_t length, const unsigned char* mask) {
        Stream& self = *reinterpret_cast<Stream*>(descriptor);
        *self.log += "write " + std::to_string(rowCount) + ' ' +
                     std::string(static_cast<const char*>(rows), static_cast<std::size_t>(length)) + ' ' +
                     maskOf(mask) + ';';
        return self.result;
    }

    Corvane_TavecStreamDescriptor descriptor;
    char columns[24] = {};
    Corvane_TavecStream host{read, write, &descriptor};
    std::int32_t result = 0;
    std::int32_t (*length)(std::uint32_t size) = [](std::uint32_t) { return 32; };
    std::string* log = nullptr;
};

class Streams : public testing::StatementFixture {
protected:
    Corvane_Retcode call(std::vector<StreamRound> rounds) {
        const std::string sql = "CALL " + std::to_string(++calls);
        server.define(sql, {.functionCode = FunctionCode::Call,
                            .parameters = {{TypeCode::Table},
                                           {TypeCode::Stream, 0, 0, Mode::InOut},
                                           {TypeCode::Int, 10, 0, Mode::Out}},
                            .output = {},
                            .streams = std::move(rounds),
                            .run = [](const Call&, Outcome& outcome) {
                                outcome.parts.push_back({PartKind::OutputParameters, 1, fromHex("012a000000")});
                            }});
        first.log = second.log = &log;
        prepared->bindParameter(1, CORVANE_HOSTTYPE_TAVEC_STREAM, &first.host, nullptr, sizeof first.host);
        prepared->bindParameterAddr(2, CORVANE_HOSTTYPE_TAVEC_STREAM, &secondAddress, nullptr, sizeof second.host);
        prepared->bindParameter(3, CORVANE_HOSTTYPE_INT4, &output, nullptr, sizeof output);
        EXPECT_EQ(prepared->prepare(sql.c_str()), CORVANE_OK) << errorOf(prepared);
        return prepared->execute();
    }

    /// Expects that the call has failed with this error alone, and that the server has been told the same.
    void expectGivenUp(Corvane_Retcode result, ErrorCode code, const char* text) {
        EXPECT_TRUE(failed(result, prepared, code));
        EXPECT_THAT(errorOf(prepared), HasSubstr(text));
        const Request last = server.journal().requests().back();
        ASSERT_THAT(last.kinds(), ElementsAre(PartKind::Error));
        EXPECT_EQ(load<std::int32_t>(last.parts[0].data, 0), testing::sqlCode(code));
        EXPECT_THAT(std::string(last.parts[0].data), HasSubstr(text));
        EXPECT_EQ(query("SELECT 1"), "1");
    }

    Stream first{1};
    Stream second{2};
    void* secondAddress = &second.host;
    std::int32_t output = 0;
    std::string log;
    int calls = 0;
};

TEST_F(Streams, RowsComeAndGoOverSeveralRoundTrips) {
    first.result = Corvane_TavecStream::STREAM_NO_MORE_DATA;
    ASSERT_EQ(call({{{.tableId = 2, .rows = 10, .mask = "\1"}, {.tableId = 2, .rows = 2, .delivered = "ab"}},
                    {{.tableId = 2, .rows = 0, .delivered = ""}, {.tableId = 1, .rows = -2}},
                    {{.tableId = 2, .rows = -2, .mask = Bytes(300, '\7'), .delivered = ""}}}),
              CORVANE_OK)
        << errorOf(prepared);
    EXPECT_EQ(log, "read 10 01 00 00;write 2 ab none;read -2 none;write -2  07 07 07;");
    EXPECT_EQ(output, 42);

    const Field descriptor = requests(MessageType::Execute).at(0).rows.at(0).fields.at(0);
    EXPECT_EQ(descriptor.typeCode, 48);
    EXPECT_EQ(descriptor.bytes, Bytes(reinterpret_cast<const char*>(&first), 44));

    std::string answers;
    for (const Request& answer : requests(MessageType::Stream)) {
        for (const RequestPart& part : answer.parts) {
            answers += part.kind == PartKind::StreamData
                           ? std::to_string(part.arguments) + " rows in " + std::to_string(part.data.size()) +
                                 (part.attributes == 1 ? ", the last;" : ";")
                           : "result " + std::to_string(load<std::int32_t>(part.data, 0)) + ';';
        }
    }
    EXPECT_EQ(answers, "40000 rows in 32;result 0;result 100;40000 rows in 32, the last;result 0;");
}

TEST_F(Streams, AWarningOutlastsTheRoundTripsBehindIt) {
    server.once(MessageType::Execute, warnsWith({.code = 1347, .text = "mind"}));
    EXPECT_EQ(call({{{.tableId = 1, .rows = 1}}, {{.tableId = 1, .rows = 1}}}), CORVANE_SUCCESS_WITH_INFO)
        << errorOf(prepared);
    EXPECT_EQ(output, 42);
}

TEST_F(Streams, TheDialogueFollowsDataAtExecute) {
    server.define("CALL", {.functionCode = FunctionCode::Call,
                           .parameters = {{TypeCode::Table}, {TypeCode::NVarChar, 10}},
                           .streams = {{{.tableId = 1, .rows = 10}}}});
    first.log = &log;
    long long indicator = CORVANE_DATA_AT_EXEC;
    char piece[] = "ab";
    long long length = 2;
    prepared->bindParameter(1, CORVANE_HOSTTYPE_TAVEC_STREAM, &first.host, nullptr, sizeof first.host);
    prepared->bindParameter(2, CORVANE_HOSTTYPE_ASCII, piece, &indicator, length);
    ASSERT_EQ(prepared->prepare("CALL"), CORVANE_OK);
    ASSERT_EQ(prepared->execute(), CORVANE_NEED_DATA) << errorOf(prepared);

    short index = 0;
    void* address = nullptr;
    ASSERT_EQ(prepared->nextParameter(index, address), CORVANE_NEED_DATA) << errorOf(prepared);
    ASSERT_EQ(prepared->putData(piece, &length), CORVANE_OK);
    EXPECT_EQ(prepared->nextParameter(index, address), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(log, "read 10 none;");
}

TEST_F(Streams, AProcedureThatTakesAllRoomLeavesEnoughForThePartsBehindIt) {
    first.length = second.length = [](std::uint32_t size) { return static_cast<std::int32_t>(size); };
    ASSERT_EQ(call({{{.tableId = 1}, {.tableId = 2}, {.tableId = 2, .rows = 1, .delivered = "a"}}}), CORVANE_OK)
        << errorOf(prepared);
    EXPECT_EQ(requests(MessageType::Stream).at(0).parts.at(1).data.size(), 24U);
}

TEST_F(Streams, EveryProcedureIsOfferedRoomForARow) {
    prepared->setPacketSize(65536);
    first.descriptor.rowSize = 30'000;
    first.length = [](std::uint32_t size) { return size >= 30'000 ? 30'000 : -1; };
    EXPECT_EQ(call({{{.tableId = 1}, {.tableId = 1}, {.tableId = 1}}}), CORVANE_OK) << errorOf(prepared);
}

TEST_F(Streams, AProcedureThatFailsEndsTheCallAndTheServerIsTold) {
    const StreamRound asks = {{.tableId = 1, .rows = 1}};
    const StreamRound delivers = {{.tableId = 2}, {.tableId = 1, .rows = 1, .delivered = "a"}};
    first.result = Corvane_TavecStream::STREAM_ERROR;
    expectGivenUp(call({asks}), ErrorCode::StreamReadFailed, "(1), error (-2) in read procedure");
    first.result = Corvane_TavecStream::STREAM_NO_MORE_DATA;
    expectGivenUp(call({asks, delivers}), ErrorCode::StreamWriteFailed, "(1), error in write procedure");

    first.length = [](std::uint32_t size) { return static_cast<std::int32_t>(size + 1); };
    expectGivenUp(call({asks}), ErrorCode::StreamBufferOverflow, "for table id 1");
    first.length = [](std::uint32_t) { return -1; };
    expectGivenUp(call({asks}), ErrorCode::StreamBufferOverflow, "written -1 bytes");

    first.host.readProcedure = nullptr;
    expectGivenUp(call({asks}), ErrorCode::StreamNotInput, "not an input parameter");
    first.host = {Stream::read, nullptr, &first.descriptor};
    expectGivenUp(call({delivers}), ErrorCode::StreamNotOutput, "not an output parameter");
}

TEST_F(Streams, AQuestionThatMakesNoSenseCallsNoProcedure) {
    expectGivenUp(call({{{.tableId = 1}, {.tableId = 9}}}), ErrorCode::StreamNotFound, "id (9)");
    expectGivenUp(call({{}}), ErrorCode::TavecStreamError, "stream handling error");
    server.once(MessageType::Execute, omitsPart(PartKind::StreamData));
    expectGivenUp(call({{{.tableId = 2, .delivered = ""}}}), ErrorCode::StreamDataMissing, "stream (2)");
    server.once(MessageType::Execute, replacesPart({PartKind::InputStream, 1, "ab"}));
    expectGivenUp(call({{{.tableId = 1}}}), ErrorCode::InvalidReplyPacket, "");
    EXPECT_EQ(log, "");
}

TEST_F(Streams, AStreamWithoutDescriptorOrProceduresIsNotSent) {
    first.host = {nullptr, nullptr, &first.descriptor};
    EXPECT_TRUE(failed(call({}), prepared, ErrorCode::StreamCallbackMissing));
    first.host.descriptor = nullptr;
    EXPECT_TRUE(failed(call({}), prepared, ErrorCode::NullStreamParameter));
    EXPECT_TRUE(requests(MessageType::Execute).empty());
}

using StreamTranslator = testing::TranslatorFixture;

TEST_F(StreamTranslator, RefusesAnEncryptedParameter) {
    const Stream stream(1);
    const auto input = testing::HostInput::of(CORVANE_HOSTTYPE_TAVEC_STREAM, stream.host);
    EXPECT_THAT(send({Type::TAVECSTREAM}, input), testing::StartsWith("30 2C "));
    EXPECT_EQ(send({.type = Type::TAVECSTREAM, .encryption = testing::Column::Random}, input),
              "error ConversionNotSupported");
}

TEST_F(Streams, NothingIsRepeatedOnceAProcedureHasRun) {
    server.once(MessageType::Stream, closesBefore());
    EXPECT_EQ(call({{{.tableId = 1, .rows = 1}}}), CORVANE_NOT_OK);
    EXPECT_EQ(log, "read 1 none;");
    EXPECT_EQ(requests(MessageType::Execute).size(), 1U);
}

}  // namespace
