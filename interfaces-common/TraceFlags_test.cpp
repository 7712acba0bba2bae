#include "interfaces-common/TraceFlags.hpp"

#include <gmock/gmock.h>

#include <string>

namespace InterfacesCommon {
namespace {

using namespace std::string_view_literals;
using Encodings = Corvane_StringEncodingType;

struct Reading {
    const char* text;
    const char* writtenBack;
    std::uint64_t flagWord;
};

void expectReadings(bool compact, std::initializer_list<Reading> readings) {
    for (const Reading& expected : readings) {
        SCOPED_TRACE(expected.text != nullptr ? expected.text : "null");
        const TraceFlags flags(expected.text, compact);
        EXPECT_EQ(flags.toString(true).view(), expected.writtenBack);
        EXPECT_EQ(flags.getFlagWord(), expected.flagWord);
        EXPECT_EQ(TraceFlags(expected.writtenBack, true).getFlagWord(), expected.flagWord);
    }
}

TEST(TraceFlags, ReadsTheCompactForm) {
    expectReadings(true, {
                             {nullptr, "", 0},
                             {"::x:f:fx1:", "", 0},
                             {"A:d:a3:p1K:s10M:e-10709/3", "A15:d15:a3:p1024:s10485760:e-10709/3", 0x03F03FF0},
                             {"t:fsH:fc7:fuU:faA:T:E5/6/7:e4:s0:p:G2:F:z:a1:D2:C:c:A3",
                              "A3:d4:C:D2:a1:z:F:G2:p:e4/1:E5/6/7:T:faA:fuU:fc7:fsH:t", 0x80000000F23F1F40},
                             {"C", "C", 0xF0000000},
                             {"d31", "d31", 0xF0},
                             {"a3:D16", "D16:a3", 0x3000},
                             {"A:Ax", "", 0},
                             {"G1:G", "G1", 0},
                             {"G1:G3", "", 0},
                             {"p0", "p0", 0xF00},
                             {"p5:p5X", "p", 0xF00},
                             {"s100:s", "s8192", 0},
                             {"s-4", "s8192", 0},
                             {"s9X", "s8192", 0},
                             {"s8193", "s8193", 0},
                             {"e0/5", "", 0},
                             {"e7/-2", "e7", 0},
                             {"e7:p/9", "p:e7/1", 0xF00},
                             {"E1,0,2/0", "E1,2/102400/-1", 0},
                             {"E1/5/5:E:p/9", "p:E/102400/-1", 0xF00},
                             {"E-3,,4/8/0", "E-3,4/8/-1", 0},
                             {"E1/64K/2", "E1/65536/2", 0},
                             {"faA:fa:fc-1", "faA", 0},
                         });
}

TEST(TraceFlags, ReadsTheVerboseForm) {
    expectReadings(false, {
                              {nullptr, "", 0},
                              {",, ,=,unknown=1", "", 0},
                              {"API=INFO, SQL, PACKET=64K, TIMESTAMPS", "A4:a15:p65536:t", 0x800000000F40FF00},
                              {" sql = info ,debug=Fatal,api=", "A15:d1:a4", 0x04F04010},
                              {"DISTRIBUTION=WARNING,SQL=INFO", "D3:a4", 0x03004000},
                              {"SQL=3,API=ERROR,DEBUG,DEBUG=OFF", "A2:a15", 0x0F20F000},
                              {"TIMING=OFF,CSE", "C:T", 0xF00F0000},
                              {"TIMING,CSE,CSE=OFF", "T", 0xF0000},
                              {"PACKET=1,PACKET=on", "p", 0xF00},
                              {"PACKET=unlimited", "p", 0xF00},
                              {"PACKET,PACKET=OFF", "", 0},
                              {"PACKET,PACKET=abc", "", 0},
                              {"FLUSH=1,TIMESTAMPS,TIMESTAMPS=none", "F", 0},
                              {"FLUSH,FLUSH=off", "", 0},
                              {"SIZE=1,SIZE", "s8192", 0},
                              {"SIZE=2 mb,SIZE=UNLIMITED", "", 0},
                              {"API=DEBUG,FilterSqlUser=U, OFF, SQL", "a15", 0x0F00F000},
                              {"FilterAppUser='a,b', API", "A15:faa,b", 0x00F00000},
                              {"FilterSqlUser= \" a='b \"ignored,FilterSqlUser='',FilterConnID=12", "fu a='b:fc12", 0},
                              {"FilterAppUser=a=b'c,FilterStatementHash=H,FilterStatement", "faa=b'c:fsH", 0},
                              {"FilterStatement='SELECT 1'", "fsb1698e52a0f16203489454196a0c6307", 0},
                              {"API,SQL='INFO,DEBUG", "A15", 0x00F00000},
                          });
}

TEST(TraceFlags, RoundsTheOutputBufferSize) {
    for (const auto& [value, size] : std::initializer_list<std::pair<std::string, int>>{
             {"", -1}, {"0", 0}, {"1", 4096}, {"4097", 4097}, {"8k", 8192}, {"-7", -1}, {"8x", -1}}) {
        EXPECT_EQ(TraceFlags(("OutBufferSize=" + value).c_str(), false).getOutBufferSize(), size) << value;
    }
}

TEST(TraceFlags, LeavesLevelsAndFlushOutOnRequest) {
    EXPECT_EQ(TraceFlags("A3:d3:F:p7", true).toString(false).view(), "A:d:p7");
}

TEST(TraceFlags, ForgetsEverythingBeforeItReadsAgain) {
    TraceFlags flags("A:E1:faA", true);
    const TraceFlags copy = flags;
    flags.InitFlagsFromVerboseString("OutBufferSize=0");
    EXPECT_EQ(flags.toString(true).view(), "");
    flags.InitFlagsFromCompactString("T");
    EXPECT_EQ(flags.getOutBufferSize(), -1);
    EXPECT_EQ(copy.toString(true).view(), "A15:E1/102400/-1:faA");
}

TEST(TraceFlags, BoundsLongCompactTexts) {
    std::string codes = "E";
    for (int count = 0; count < 1200; ++count) {
        codes += "7,";
    }
    const TraceFlags flags((codes + "/9/2").c_str(), true);
    EXPECT_EQ(flags.getTraceOnErrorCodes().size(), 1000U);
    EXPECT_EQ(flags.getTraceOnErrorBufferSize(), 9);
    EXPECT_EQ(flags.getTraceOnErrorCount(), 2);

    EXPECT_EQ(TraceFlags((std::string(4093, ':') + "A12:T").c_str(), true).toString(true).view(), "A1");
}

TEST(TraceFlags, ReadsSizes) {
    for (const auto& [text, size] : std::initializer_list<std::pair<std::string, std::int64_t>>{
             {"100", 100},
             {"", 0},
             {" +64K", 65536},
             {"2 mb\t", 2097152},
             {"4G", 4294967296},
             {"-2k", -2048},
             {"7 ", 7},
             {"10X", -1},
             {"10B", -1},
             {"5KB1", -1},
             {"5K B", -1},
             {"20000000000G", -1},
         }) {
        EXPECT_EQ(TraceFlags::strtosize(text.c_str(), text.size() + 5), size) << text;
    }
    EXPECT_EQ(TraceFlags::strtosize("3K:rest", 2), 3072);
    EXPECT_EQ(TraceFlags::strtosize("300K", 1), 300);
}

TEST(TraceFlags, HashesAStatementAlikeInEveryEncoding) {
    // The digests are those of md5sum for the CESU-8 bytes of "a", then U+00E9, then U+1F600.
    constexpr const char* EMPTY = "d41d8cd98f00b204e9800998ecf8427e";
    constexpr const char* ONE = "0cc175b9c0f1b6a831c399e269772661";
    constexpr const char* TWO = "128fda53c8c07c8c66f2a4812187d92f";
    constexpr const char* THREE = "557921ee1b4e34bd0605f0cb09fd48d2";
    struct Case {
        std::string_view text;
        Encodings::Encoding encoding;
        const char* hash;
    };
    for (const Case& expected : std::initializer_list<Case>{
             {"", Encodings::UTF8, EMPTY},
             {"a\xE9", Encodings::Ascii, TWO},
             {"a\xC3\xA9\xF0\x9F\x98\x80", Encodings::UTF8, THREE},
             {"a\xC3\xA9\xED\xA0\xBD\xED\xB8\x80", Encodings::CESU8, THREE},
             {"\0a\0\xE9\xD8\x3D\xDE\0"sv, Encodings::UCS2, THREE},
             {"a\0\xE9\0\x3D\xD8\0\xDE"sv, Encodings::UCS2Swapped, THREE},
             {"\0\0\0a\0\0\0\xE9\0\x01\xF6\0"sv, Encodings::UCS4, THREE},
             {"a\0\0\0\xE9\0\0\0\0\xF6\x01\0"sv, Encodings::UCS4Swapped, THREE},
             {"a\xF0\x9F", Encodings::UTF8, ONE},
         }) {
        zemtc::string hash("old", zemtc::allocator::global_allocator());
        const std::string followed = std::string(expected.text) + "more";
        TraceFlags::calculateStatementHash(hash, followed.data(), std::ssize(expected.text), expected.encoding);
        EXPECT_EQ(hash.view(), expected.hash) << expected.encoding;

        const std::string terminated = std::string(expected.text) + std::string(4, '\0');
        TraceFlags::calculateStatementHash(hash, terminated.data(), -3, expected.encoding);
        EXPECT_EQ(hash.view(), expected.hash) << expected.encoding;
    }
}

}  // namespace
}  // namespace InterfacesCommon
