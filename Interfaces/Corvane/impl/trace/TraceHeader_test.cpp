#include "Interfaces/Corvane/impl/trace/TraceHeader.hpp"

#include <gmock/gmock.h>

namespace {

using namespace Corvane;

std::string section(const std::string& options, const TraceSettingsForm& form, bool compact = false) {
    TraceText text;
    writeTraceSettings(text, {options.c_str(), compact}, form);
    return std::string(text.view());
}

TEST(TraceSettings, AreABlockOrOneLine) {
    EXPECT_EQ(section("SQL,PACKET,API=INFO", {.prefix = "", .flushEachLine = true}),
              "\n---\nEnabled Traces:\n\nSQL Trace: Level DEBUG\nDistribution Trace: Level DEBUG\n"
              "Packet Trace: No Size Limit\nAPI Trace: Level INFO\nFlush Trace\n\n---\n");
    EXPECT_EQ(section("CSE", {"> "}), "> \n> ---\n> Enabled Traces:\n> \n> CSE Trace\n> \n> ---\n");
    EXPECT_EQ(section("CSE,TIMING", {"> ", true}), "> Enabled Traces: CSE Trace, Timing Trace\n");
    EXPECT_EQ(section("", {}), "\n\n---\n");
    EXPECT_EQ(section("", {"", true}), "\n");
}

TEST(TraceSettings, ListEveryLimitAndFilter) {
    const std::tuple<const char*, bool, const char*> cases[] = {
        {"PACKET=4G,TIMESTAMPS,SIZE=1M", false,
         "Packet Trace: 4294967296 bytes, Timestamp Prefixes, Trace File Size Limit: 1048576 bytes"},
        {"DEBUG=WARNING,FilterAppUser=a,FilterSqlUser=b,FilterConnID=3,FilterStatementHash=d", false,
         "Debug Trace: Level WARNING, Filter Application User: a, Filter SQL User: b, Filter Connection ID: 3, "
         "Filter Statement Hash: d"},
        {"e-10709", true, "Stop On Error Code (After 1 Occurence): -10709"},
        {"e5/2", true, "Stop On Error Code (After 2 Occurences): 5"},
        {"E10,258", true, "Trace Only On Error Codes (Unlimited Occurences, Buffer Size = 102400): 10,258"},
        {"E10/9000/1", true, "Trace Only On Error Codes (Max 1 Occurence, Buffer Size = 9000): 10"},
    };
    for (const auto& [options, compact, items] : cases) {
        EXPECT_EQ(section(options, {"", true}, compact), std::string("Enabled Traces: ") + items + "\n");
    }
    EXPECT_EQ(section("SQL,FilterAppUser=" + std::string(3000, 'x'), {}).size(), 2047U);
}

}  // namespace
