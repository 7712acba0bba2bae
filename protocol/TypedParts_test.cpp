// The views of the single part kinds.

#include <gmock/gmock.h>

#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/ErrorPart.hpp"
#include "protocol/LOBParts.hpp"
#include "protocol/MetadataParts.hpp"
#include "protocol/Packet.hpp"
#include "protocol/ParametersPart.hpp"
#include "protocol/ReplyOptionParts.hpp"
#include "protocol/RoutingParts.hpp"
#include "protocol/SessionParts.hpp"
#include "protocol/StatementParts.hpp"
#include "testing/printed.hpp"
#include "testing/wire_bytes.hpp"
#include "zemt/string.hpp"

namespace {

using namespace Communication::Protocol;
using testing::fromHex;
using testing::PartBuffer;
using testing::printed;
using testing::WireBytes;
using Type = DataTypeCodeEnum;

/// A typed view together with the bytes that it looks at.
template <class View>
struct Held : PartBuffer, View {
    template <class... Extra>
    explicit Held(std::uint32_t room, Extra... extra) : PartBuffer(room), View(part(), extra...) {}
    template <class... Extra>
    Held(std::int32_t arguments, const char* hex, Extra... extra)
        : PartBuffer(arguments, hex), View(part(), extra...) {}

    using PartBuffer::data;
};

TEST(ConnectOptions, AbsentMeansTheDefaultAndCutShortMeansZero) {
    Held<ConnectOptionsPart> absent(1, "0f03 02000000");
    EXPECT_EQ(absent.getEndiannes(), 1);
    EXPECT_EQ(absent.getClientReconnectWaitTimeout(), -1);
    EXPECT_EQ(absent.getClientDistributionMode(), 2);
    EXPECT_FALSE(absent.getQueryTimeoutSupport());
    EXPECT_EQ(ConnectOptionsPart().getEndiannes(), 1);

    EXPECT_EQ(Held<ConnectOptionsPart>(1, "2203 010000").getEndiannes(), 0);
    EXPECT_FALSE(Held<ConnectOptionsPart>(1, "2b1c").getQueryTimeoutSupport());
    std::uint32_t length = 9;
    EXPECT_EQ(Held<ConnectOptionsPart>(1, "2d1d 0300 4142").getDatabaseName(length), nullptr);
    EXPECT_EQ(length, 0U);

    EXPECT_EQ(Held<ConnectOptionsPart>(1, "0f1c 01020000").getClientDistributionMode(), 0x201);
}

TEST(ConnectOptions, IdReadersTellHowTheSearchEnded) {
    std::int32_t id = -1;
    EXPECT_EQ(Held<ConnectOptionsPart>(1, "021c01 0103 07000000").getConnectionID(id), PI_NO_DATA_FOUND);
    EXPECT_EQ(Held<ConnectOptionsPart>(2, "02020000 0103 07000000").getConnectionID(id), PI_NOT_OK);
    EXPECT_EQ(id, -1);
    EXPECT_EQ(Held<ConnectOptionsPart>(2, "021c01 0103 07000000").getConnectionID(id), PI_OK);
    EXPECT_EQ(id, 7);
    EXPECT_EQ(Held<ConnectOptionsPart>(2, "02020000").getConnDiagMetricFlagSet1(id), PI_NOT_OK);
    EXPECT_EQ(id, 0);
}

TEST(ConnectOptions, TheDataFormatIsTheLastSecondVersionUnlessThatIsZero) {
    const std::pair<const char*, int> cases[] = {
        {"0c03 04000000 1703 00000000", 4},
        {"1703 07000000 0c03 04000000", 7},
        {"1703 07000000 1703 08000000", 8},
        {"0c03 04000000 0c03 05", 0},
        {"", 0},
    };
    for (const auto& [data, version] : cases) {
        EXPECT_EQ(Held<ConnectOptionsPart>(2, data).getDataFormat(), version) << data;
    }
    const int matches[][3] = {{8, 9, 8}, {8, 7, 7}, {1, 9, 1}, {8, 3, 1}, {1, 4, 4}, {1, 6, 6}, {8, -1, 1}};
    for (const auto& [own, offered, agreed] : matches) {
        EXPECT_EQ(
            ConnectOptionsPart::matchDataFormatVersion(DataFormatVersionEnum{own}, DataFormatVersionEnum{offered}),
            agreed);
    }
}

TEST(ConnectOptions, TypeSetsAre32Bytes) {
    const DataTypeCodeSet types = {Type::SMALLINT, Type::VARCHAR1, Type{255}};
    const std::string bytes = "0402" + std::string(58, '0') + "80";
    Held<ConnectOptionsPart> written(36);
    EXPECT_EQ(written.addColumnWiseResultSupport(types), PI_OK);
    EXPECT_EQ(written.data(), fromHex("1a21 2000" + bytes));

    DataTypeCodeSet read = {Type::BLOB};
    EXPECT_FALSE(written.getRowSlotImageResultSupport(read));
    EXPECT_TRUE(read.contains(Type::BLOB));
    EXPECT_TRUE(
        Held<ConnectOptionsPart>(1, ("1421 2100" + bytes + "ff").c_str()).getRowSlotImageParameterSupport(read));
    EXPECT_EQ(read, types);
    EXPECT_TRUE(Held<ConnectOptionsPart>(1, "2121 2000 ff").getRowSlotImageResultSupport(read));
    EXPECT_EQ(read, DataTypeCodeSet());
}

TEST(ConnectOptions, ArePrintedALineEach) {
    Held<ConnectOptionsPart> part(9,
                                  "021c01 3303ffffffff 0b1d02004142 350301004008 400305000000 390302000000"
                                  "46210000 01020000 021c00");
    EXPECT_EQ(printed(part),
              "\tCompleteArrayExecution: true\n"
              "\tClientReconnectWaitTimeout: -1 (0xffffffff)\n"
              "\tSystemID: AB\n"
              "\tFlagSet1: 138412033 (0x8400001)\n\t\tHoldCursorOverRollbackSupported\n\t\tSupportSessionReattach\n"
              "\tConnDiagMetricFlagSet1: 5 (0x5)\n\t\tConnDiagInfoEnabled\n\t\tNonSilentReconnect\n"
              "\tRedirectionType: 2 (0x2) [DBNAMEBASED]\n"
              "\tUNKNOWN(70): UNEXPECTED TYPECODE(33)\n"
              "\tConnectionID: UNEXPECTED TYPECODE(2)\n");
    EXPECT_EQ(printed(Held<ConnectOptionsPart>(2, "010000 021c01")), "");
}

TEST(SessionParts, WriteTheirOptionsInOrder) {
    Held<SessionContextPart> context(64);
    EXPECT_EQ(context.addPrimarySessionInfo(1, "p", 1, 2, 3, "a", 1, 4), PI_OK);
    EXPECT_EQ(context.data(), fromHex("010301000000 021d010070 030302000000 040303000000 051d010061 060304000000"));
    EXPECT_EQ(context.arguments(), 6);

    Held<ClientContextPart> client(64);
    EXPECT_EQ(client.addClientContext("1", "c", ""), PI_OK);
    EXPECT_EQ(client.data(), fromHex("011d010031 021d010063 031d0000"));

    Held<DBConnectInfoPart> info(64);
    info.addDatabaseName("D", 1);
    info.addHost("h", 1);
    info.addPort(258);
    info.addOnCorrectDatabase(false);
    info.addNetworkGroup("g", 1);
    info.addSMVRReplica(true);
    EXPECT_EQ(info.data(), fromHex("011d010044 021d010068 030302010000 041c00 051d010067 061c01"));
    std::uint32_t length = 0;
    EXPECT_EQ(*info.getTopologyNetworkGroup(length), 'g');
    EXPECT_EQ(*info.getHost(length), 'h');
    EXPECT_EQ(info.getPort(), 258);
    EXPECT_TRUE(info.getSMVRReplica());
}

TEST(SessionReattach, IsWrittenAndRead) {
    Held<SessionReattachPart> part(64);
    part.addReattachType(SessionReattachTypeEnum::STARTED_BY_CLIENT);
    part.addReattachToken("t", 1);
    part.addSessionID(UINT64_MAX - 1);
    part.addServerReattachStatus(SessionReattachStatusEnum{7});
    part.addClientReattachStatus(true);
    part.addReattachFailureReason("r", 1);
    EXPECT_EQ(part.data(), fromHex("010304000000 0221010074 0304feffffffffffffff 040307000000 051c01 061d010072"));

    SessionReattachTypeEnum type{};
    SessionReattachStatusEnum status{};
    std::uint64_t id = 0;
    std::uint32_t length = 0;
    bool reattached = false;
    EXPECT_EQ(*part.getReattachFailureReason(length), 'r');
    EXPECT_EQ(*part.getReattachToken(length), 't');
    part.getClientReattachStatus(reattached);
    part.getServerReattachStatus(status);
    part.getSessionID(id);
    part.getReattachType(type);
    EXPECT_EQ(std::tuple(reattached, int(status), id, int(type)), std::tuple(true, 7, UINT64_MAX - 1, 4));

    EXPECT_EQ(Held<SessionReattachPart>(2, "01020000").getSessionID(id), PI_NO_DATA_FOUND);
    EXPECT_EQ(id, UINT64_MAX - 1);
}

TEST(SessionCookie, HasExactly32Bytes) {
    zemtc::allocator& memory = zemtc::allocator::global_allocator();
    const zemtc::string first(32, 'a', memory);
    const zemtc::string second(32, 'b', memory);
    EXPECT_EQ(Held<SessionCookiePart>(64).addCookie(zemtc::string(33, 'a', memory)), PI_NOT_OK);
    EXPECT_EQ(Held<SessionCookiePart>(35).addCookie(first), PI_BUFFER_FULL);

    Held<SessionCookiePart> part(72);
    zemtc::string cookie("old", memory);
    EXPECT_EQ(part.getCookie(cookie), PI_OK);
    EXPECT_TRUE(cookie.empty());
    part.addCookie(first);
    part.addCookie(second);
    EXPECT_EQ(part.getInt4(0), 0x00201D01);
    EXPECT_EQ(part.getCookie(cookie), PI_OK);
    EXPECT_STREQ(cookie.c_str(), second.c_str());
    EXPECT_EQ(Held<SessionCookiePart>(1, "011d 2000 6161").getCookie(cookie), PI_NOT_OK);
    EXPECT_TRUE(cookie.empty());
}

TEST(WorkloadReplay, SplitsTheTransactionInfoIntoLines) {
    std::string text(65535, 'x');
    text[32767] = 'y';
    const std::pair<std::size_t, std::vector<std::uint32_t>> cases[] = {
        {0, {0}}, {65534, {32767, 32767}}, {65535, {32767, 32767, 1}}};
    for (const auto& [length, expected] : cases) {
        Held<WorkloadReplayContextPart> part(70000);
        EXPECT_EQ(part.addTransactionInfo(text.data(), length), PI_OK);
        std::vector<std::uint32_t> pieces;
        std::string joined;
        while (part.nextLine() == PI_OK) {
            const char* const piece = part.getOptionStringValue(pieces.emplace_back());
            joined += std::string_view(piece, pieces.back());
        }
        EXPECT_EQ(pieces, expected);
        EXPECT_TRUE(joined == text.substr(0, length));
    }
}

TEST(WorkloadReplay, WritesALineForEachItem) {
    Held<WorkloadReplayContextPart> part(200);
    part.addResultHash("r", 1);
    part.addOutputParameterHash("o", 1);
    part.addInternalOperationDetails("i", 1);
    part.addUpdateTransactionId(5);
    EXPECT_EQ(part.data(), fromHex("0100 011d010072 0100 031d01006f 0100 121d010069 0100 13040500000000000000"));

    Held<WorkloadReplayContextPart> measured(142);
    EXPECT_EQ(measured.addMeasurements({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}), PI_OK);
    EXPECT_EQ(measured.getInt8(0), 0x10404000E);
    EXPECT_EQ(measured.getInt4(132), 0xE0411);
}

TEST(ClientRoutingInfo, CutsALongRemarkAndAsksForSpareRoom) {
    Held<ClientRoutingInfoPart> part(22);
    EXPECT_EQ(part.addRoutingWarning("abc", 3, true), PI_BUFFER_FULL);
    EXPECT_EQ(part.addRoutingWarning("ab", 2, true), PI_OK);
    EXPECT_EQ(part.data(), fromHex("0300 010302000000 021d02006162 031c01"));

    const std::string text(65541, 'x');
    Held<ClientRoutingInfoPart> large(33000);
    EXPECT_EQ(large.addGeneralRoutingReason(text.data(), text.size(), false), PI_OK);
    EXPECT_EQ(large.getInt2(10), 32767);
}

TEST(Topology, WritesTheOptionalOptionsOnlyWhenSet) {
    Held<TopologyInformationPart> part(200);
    EXPECT_EQ(part.addHostInfo(2, "h", 80, "t", 1.5, false, false, false, ServiceType::INDEX), PI_OK);
    EXPECT_EQ(part.addHostInfo(3, 1, 5, SiteType::SECONDARY, SMVRRole::SOURCE, "", 1, "", 0, true, true, true,
                               ServiceType::NAME),
              PI_OK);
    EXPECT_EQ(part.data(),
              fromHex("0600 050302000000 011d010068 020350000000 031d010074 0407000000000000f83f 080303000000"
                      "0b00 050305001003 011d0000 020301000000 031d0000 04070000000000000000"
                      "061c01 0a1c01 071c01 080301000000 0d0302000000 0e0301000000"));
    EXPECT_EQ(part.arguments(), 2);
}

TEST(EntryLists, ReadWhatIsBothCountedAndPresent) {
    Held<TableLocationPart> written(7);
    EXPECT_EQ(written.addSiteReplicaVolumeID(200, 15, 5), PI_OK);
    EXPECT_EQ(written.addSiteReplicaVolumeID(0, 0, 0), PI_BUFFER_FULL);
    EXPECT_EQ(written.data(), fromHex("0500f0c8"));
    std::uint8_t site = 0;
    std::uint8_t replica = 0;
    std::int32_t volume = 0;
    EXPECT_EQ(written.getSiteReplicaVolumeID(site, replica, volume), PI_NO_DATA_FOUND);
    EXPECT_EQ(TableLocationPart(written.part()).getSiteReplicaVolumeID(site, replica, volume), PI_OK);
    EXPECT_EQ(std::tuple(site, replica, volume), std::tuple(200, 15, 5));

    Identifier id{};
    Held<StatementIDPart> ids(9, "0100000000000000 0200000000000000 03");
    EXPECT_EQ(ids.next(), PI_OK);
    EXPECT_EQ(ids.next(), PI_NO_DATA_FOUND);
    EXPECT_EQ(ids.getStatementID(id), PI_OK);
    EXPECT_EQ(id[0], 2);
    EXPECT_EQ(Held<ResultSetIDPart>(0, "0100000000000000").getResultSetID(id), PI_NO_DATA_FOUND);
    EXPECT_EQ(ResultSetIDPart().getResultSetID(id), PI_NOT_OK);
}

TEST(ResultSetOptions, AreWrittenBothOrNotAtAll) {
    Held<ResultSetOptionPart> small(19);
    EXPECT_EQ(small.setResultSetOption(5, 7), PI_BUFFER_FULL);
    EXPECT_TRUE(small.data().empty());
    std::uint32_t maxAge = 9;
    small.setResultSetOption(7);
    EXPECT_EQ(small.getMaxAge(maxAge), PI_NO_DATA_FOUND);
    EXPECT_EQ(maxAge, 0U);

    Held<ResultSetOptionPart> part(20);
    EXPECT_EQ(part.setResultSetOption(UINT32_MAX, 7), PI_OK);
    EXPECT_EQ(part.data(), fromHex("0104ffffffff00000000 02040700000000000000"));
    std::uint64_t timestamp = 0;
    part.getLastRefreshTimestamp(timestamp);
    part.getMaxAge(maxAge);
    EXPECT_EQ(std::tuple(maxAge, timestamp), std::tuple(UINT32_MAX, 7U));
}

TEST(StatementContext, AnOptionOfAnyLengthFitsIntoAFinishedRequest) {
    using Id = StatementContextEnum;
    const Identifier id = {1, 2, 3, 4, 5, 6, 7, 8};
    for (const std::size_t before : {0, 2, 30}) {
        for (const std::size_t after : {1, 2, 9, 31, 200}) {
            alignas(8) unsigned char buffer[512];
            RequestPacket packet(reinterpret_cast<RawPacket*>(buffer));
            packet.reset(sizeof buffer);
            RequestSegment segment = packet.addSegment(MessageTypeEnum::EXECUTE);
            StatementContextPart part(segment.AddPart(PartKindEnum::STATEMENT_CONTEXT));
            if (before != 0) {
                part.addCountedOption(Id::StatementSequenceInfo, OptionValue::Binary(buffer, before));
            }
            part.addCountedOption(Id::QueryTimeout, OptionValue::BigInt(9));
            segment.ClosePart(part);
            segment.AddStatementIDPart(id);

            const std::string sequence(after, 's');
            const auto value = OptionValue::Binary(sequence.data(), after);
            ASSERT_EQ(part.replaceOption(segment, Id::StatementSequenceInfo, value), PI_OK);
            EXPECT_TRUE(packet.validate(static_cast<std::uint32_t>(packet.getLength()), false));
            StatementContextPart context(segment.FindPart(PartKindEnum::STATEMENT_CONTEXT));
            std::uint32_t length = 0;
            const char* const text = context.getStringOption(Id::StatementSequenceInfo, length);
            EXPECT_EQ(std::string_view(text, length), sequence);
            EXPECT_EQ(context.getArgumentCount(), 2);
            ASSERT_EQ(context.findOption(Id::QueryTimeout), PI_OK);
            EXPECT_EQ(context.getOptionBigIntValue(), 9);
            Identifier found = {};
            StatementIDPart(segment.FindPart(PartKindEnum::STATEMENTID)).getStatementID(found);
            EXPECT_EQ(std::string_view(reinterpret_cast<char*>(found), 8), "\1\2\3\4\5\6\7\10");

            const std::string tooLong(500, 'l');
            EXPECT_EQ(part.replaceOption(segment, Id::StatementSequenceInfo, OptionValue::Binary(tooLong.data(), 500)),
                      PI_BUFFER_FULL);
        }
    }
}

TEST(StatementParts, CommandInfoAndFetchPositionAreReadFromTheCurrentOption) {
    Held<CommandInfoPart> info(16);
    EXPECT_EQ(info.addCommandInfo("f", 1, 12), PI_OK);
    EXPECT_EQ(info.data(), fromHex("01030c000000 021d010066"));
    const char* text = nullptr;
    std::uint32_t length = 0;
    std::int32_t number = 0;
    EXPECT_EQ(info.getCommandInfo(text, length, number), PI_OK);
    EXPECT_EQ(std::tuple(std::string(text, length), number), std::tuple("f", 12));
    EXPECT_EQ(info.getCommandInfo(text, length, number), PI_NO_DATA_FOUND);

    Held<FetchOptionsPart> fetch(2, "0104 0900000000000000 021c01");
    std::int64_t position = 0;
    EXPECT_EQ(fetch.getFetchPosition(position), PI_OK);
    EXPECT_EQ(position, 9);
    fetch.nextOption();
    EXPECT_EQ(fetch.getFetchPosition(position), PI_NO_DATA_FOUND);
}

TEST(Parameters, AValueHasItsHeaderAndNeedsExactlyItsRoom) {
    const struct {
        int type;
        std::uint32_t length;
        bool longForm;
        const char* header;
        std::uint32_t dataLength;
    } cases[] = {
        {0, 7, false, "00", 0},
        {3, 99, true, "03", 4},
        {5, 0, false, "05", 16},
        {27, 0, false, "1b", 9},
        {82, 0, false, "52", 12},
        {137, 7, false, "89", 0},
        {9, 245, false, "09 f5", 245},
        {90, 246, false, "5a f6 f600", 246},
        {97, 65536, false, "61 f7 00000100", 65536},
        {29, 10, true, "1d f7 0a000000", 10},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.header);
        const WireBytes header = fromHex(row.header);
        const auto type = static_cast<Type>(row.type);
        Held<ParametersPart> tooSmall(header.size() + row.dataLength - 1);
        EXPECT_EQ(tooSmall.addParameter(type, row.length, row.longForm, false), PI_BUFFER_FULL);
        EXPECT_EQ(tooSmall.getHeaderLength() + tooSmall.getDataLength(), 0U);

        Held<ParametersPart> part(header.size() + row.dataLength);
        ASSERT_EQ(part.addParameter(type, row.length, row.longForm, false), PI_OK);
        EXPECT_EQ(WireBytes(part.writePosition(), part.valuePosition()), header);
        EXPECT_EQ(part.getDataLength(), row.dataLength);
    }
    EXPECT_EQ(Held<ParametersPart>(64).addParameter(Type::STRING, 0xFFFFFFFB), PI_BUFFER_FULL);
    EXPECT_EQ(Held<ParametersPart>(64).addParameter(Type::STRING, 0x100000001), PI_BUFFER_FULL);
    EXPECT_EQ(ParametersPart().addParameter(Type::NULL_TYPE, 0), PI_BUFFER_FULL);
}

TEST(Parameters, OnlyACommittedRowStays) {
    Held<ParametersPart> part(10);
    ASSERT_EQ(part.addParameter(Type::TINYINT, 0), PI_OK);
    EXPECT_EQ(part.addParameter(Type::TINYINT, 0), PI_NOT_OK);
    *part.valuePosition() = 7;
    part.closeValue();
    part.addParameter(Type::STRING, 0);
    part.closeValue();
    EXPECT_TRUE(part.data().empty());
    EXPECT_EQ(part.commitRow(), PI_OK);

    EXPECT_EQ(part.addRawData("\x01\x08", 2), PI_OK);
    EXPECT_EQ(part.addParameter(Type::INT, 0), PI_BUFFER_FULL);
    EXPECT_EQ(part.addRawData("12345", 5), PI_BUFFER_FULL);
    EXPECT_EQ(part.freeBytesBehindRow(), 4U);
    part.discardRow();

    EXPECT_EQ(part.addRawData("\x01\x09\x1d\x02yz", 6), PI_OK);
    part.commitRow();
    EXPECT_EQ(part.data(), fromHex("0107 1d00 0109 1d02797a"));
    EXPECT_EQ(part.arguments(), 2);

    part.setArgumentCount(32766);
    part.commitRow();
    EXPECT_EQ(part.countFields(), fromHex("ffff ff7f0000"));
}

TEST(Metadata, ColumnsShareNamesAndCarryTheirKeys) {
    const char* const columns =
        "02 0b 0100 0a00 0300 00000000 02000000 04000000 04000000"
        "20 03 0000 ffff 0000 06000000 02000000 08000000 ffffffff"
        "00  03 30313233343536373839616263646566"
        "0154 0153 0141 0154 0142";
    Held<ResultSetMetaDataPart> written(100, true);
    written.setArgumentCount(2);
    EXPECT_EQ(written.addOutputColumnMetaData(ParameterOptionEnum::NULLABLE, Type::NVARCHAR, 1, 10, "T", "S", "A", "A",
                                              3, 0, nullptr),
              PI_OK);
    EXPECT_EQ(written.addOutputColumnMetaData(ParameterOptionEnum::IDENTITY, Type::INT, 0, -1, "T", "S", "B", "", 0, 3,
                                              "0123456789abcdef"),
              PI_OK);
    EXPECT_EQ(written.data(), fromHex(columns));
    EXPECT_EQ(written.addOutputColumnMetaData({}, Type::INT, 0, 0, "", "", "", "", 0, 0, nullptr), PI_NOT_OK);

    Held<ResultSetMetaDataPart> part(2, columns, true);
    EXPECT_EQ(part.getNameAreaOffset(), 66U);
    ResultSetMetaData column;
    ASSERT_EQ(part.getMetaData(1, column), PI_OK);
    EXPECT_TRUE(column.isIdentity() && !column.isNullable() && column.getEncryptionDescriptor()->isRandom());
    EXPECT_EQ(column.getEncryptionDescriptor()->keyID.back(), 'f');
    EXPECT_EQ(std::tuple(column.getLength(), column.getColumnName(), column.getDisplayName()), std::tuple(-1, "B", ""));
    ASSERT_EQ(part.getMetaData(0, column), PI_OK);
    EXPECT_FALSE(column.getEncryptionDescriptor()->isEncrypted());
    EXPECT_EQ(std::tuple(column.getTableName(), column.getSchemaName(), column.getScale(), column.getMetadataWord()),
              std::tuple("T", "S", 1, 3U));
    EXPECT_EQ(part.getMetaData(2, column), PI_NO_DATA_FOUND);
}

TEST(Metadata, AParameterIsWrittenWhenItFits) {
    for (const std::uint32_t room : {17, 18}) {
        Held<ParameterMetadataPart> part(room, false);
        part.setArgumentCount(1);
        EXPECT_EQ(part.addParameterMetaData(ParameterOptionEnum::NULLABLE, Type::DECIMAL, ParameterModeEnum::OUT, 2, 9,
                                            "P", 0x11, 0x22, 1, nullptr),
                  room == 18 ? PI_OK : PI_BUFFER_FULL);
        EXPECT_EQ(part.data(), fromHex(room == 18 ? "02 05 04 00 00000000 0900 0200 1100 2200 0150" : ""));
    }
}

TEST(Metadata, WhatLiesOutsideTheDataIsMissing) {
    const auto entry = [](const char* nameOffset, const char* rest) {
        return std::string("0003f900") + nameOffset + "0000000000000000" + rest;
    };
    ParameterMetaData parameter;
    const std::pair<std::string, const char*> names[] = {
        {entry("01000000", "00 0150"), "P"}, {entry("01000000", "00 0250"), ""}, {entry("03000000", "00 0150"), ""},
        {entry("feffffff", "00 0150"), ""},  {entry("00000000", ""), ""},
    };
    for (const auto& [data, name] : names) {
        Held<ParameterMetadataPart> part(1, data.c_str(), false);
        ASSERT_EQ(part.getMetaData(0, parameter), PI_OK);
        EXPECT_EQ(parameter.getName(), name) << data;
        EXPECT_EQ(parameter.getMode(), ParameterModeEnum::IN);
        EXPECT_EQ(parameter.getEncryptionDescriptor(), nullptr);
    }

    Held<ParameterMetadataPart> keyCutShort(1, entry("00000000", "01 aabb").c_str(), true);
    ASSERT_EQ(keyCutShort.getMetaData(0, parameter), PI_OK);
    EXPECT_TRUE(parameter.getEncryptionDescriptor()->isEncrypted());
    EXPECT_EQ(parameter.getEncryptionDescriptor()->keyID, (std::array<unsigned char, 16>{0xAA, 0xBB}));
    EXPECT_EQ(parameter.getName(), "");

    Held<ParameterMetadataPart> overcounted(INT32_MAX, entry("00000000", "0150").c_str(), true);
    EXPECT_EQ(overcounted.getMetaData(0, parameter), PI_OK);
    EXPECT_EQ(overcounted.getMetaData(1, parameter), PI_NO_DATA_FOUND);
    EXPECT_EQ(overcounted.getMetaData(1 << 28, parameter), PI_NO_DATA_FOUND);
}

TEST(Errors, EntriesStartAtMultiplesOfEight) {
    Held<ErrorPart> part(56 + 31);
    EXPECT_EQ(part.addError(-7, 3, 6, ErrorLevelEnum::FATAL, "HY000", "broken"), PI_OK);
    EXPECT_EQ(part.addError(8, 0, 5, ErrorLevelEnum::WARNING, "01000", "maybe"), PI_OK);
    EXPECT_EQ(part.addError(9, 0, 6, ErrorLevelEnum::ERROR, "HY000", "broken"), PI_BUFFER_FULL);
    EXPECT_EQ(part.data(), fromHex("f9ffffff 03000000 06000000 02 4859303030 62726f6b656e 0000000000000000"
                                   "08000000 00000000 05000000 00 3031303030 6d61796265 00"));
    const ErrorPart::Entry first = *part.begin();
    EXPECT_EQ(std::tuple(first.code, first.position, first.level, first.sqlState, first.text),
              std::tuple(-7, 3, ErrorLevelEnum::FATAL, "HY000", "broken"));
    EXPECT_EQ((*++part.begin()).text, "maybe");
}

TEST(Errors, TheWalkEndsWithTheData) {
    const std::string whole = "01000000 00000000 01000000 01 4859303030 41 0000000000";
    const struct {
        std::int32_t count;
        std::string data;
        std::vector<std::string> texts;
    } cases[] = {
        {1, whole + whole, {"A"}},
        {9, whole + "01000000 00000000 ffffffff 01 4859303030 4243", {"A", "BC"}},
        {9, whole + "01000000 00000000 00000000 01 48593030", {"A"}},
        {1, "01000000 00000000 00000000 01 48593030", {}},
        {0, whole, {}},
        {-5, whole, {}},
    };
    for (const auto& row : cases) {
        const Held<ErrorPart> part(row.count, row.data.c_str());
        std::vector<std::string> texts;
        for (const ErrorPart::Entry& entry : part) {
            texts.emplace_back(entry.text);
        }
        EXPECT_EQ(texts, row.texts) << row.data;
        EXPECT_EQ(part.hasEntries(), !row.texts.empty()) << row.data;
    }
}

TEST(LOBParts, RequestsHaveTheirLayoutsOrAreNotWritten) {
    const Identifier locator = {1, 2, 3, 4, 5, 6, 7, 8};
    Held<ReadLOBRequestPart> read(24 + 23);
    EXPECT_EQ(read.addLOBRequest(locator, 0x100000002, 9), PI_OK);
    EXPECT_EQ(read.addLOBRequest(locator, 1, 1), PI_BUFFER_FULL);
    EXPECT_EQ(read.data(), fromHex("0102030405060708 0200000001000000 09000000 00000000"));

    Held<WriteLOBRequestPart> write(22 + 21);
    write.roomForChunk()[0] = 0xAB;
    EXPECT_EQ(write.addLOBChunk(locator, LOBOptions(6), 1), PI_OK);
    EXPECT_TRUE(write.roomForChunk().empty());
    EXPECT_EQ(write.data(), fromHex("0102030405060708 06 ffffffffffffffff 01000000 ab"));

    const unsigned char pattern[257] = {'a', 'b', 'c', 'd'};
    Held<FindLOBRequestPart> find(280 + 279);
    EXPECT_EQ(find.addRequest(locator, 0, pattern), PI_NOT_OK);
    EXPECT_EQ(find.addRequest(locator, -1, {pattern, 3}), PI_OK);
    EXPECT_EQ(find.addRequest(locator, 0, {pattern, 256}), PI_BUFFER_FULL);
    WireBytes expected = fromHex("0102030405060708 ffffffffffffffff 03000000 616263");
    expected.resize(280);
    EXPECT_EQ(find.data(), expected);
}

TEST(LOBParts, AChunkThatLeavesItsPartIsNotGiven) {
    Held<ReadLOBReplyPart> reply(3,
                                 "0100000000000000 02 02000000 000000 4142"
                                 "0200000000000000 04 00000000 000000"
                                 "0300000000000000 06 f0ffffff 000000 43");
    EXPECT_EQ(reply.getChunk().value()[1], 'B');
    EXPECT_EQ(reply.nextLOB(), PI_OK);
    EXPECT_TRUE(reply.getChunk().value().empty());
    EXPECT_EQ(reply.nextLOB(), PI_OK);
    EXPECT_FALSE(reply.getChunk());
    EXPECT_EQ(reply.nextLOB(), PI_NO_DATA_FOUND);
}

}  // namespace
