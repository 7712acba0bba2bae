#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"

#include <gtest/gtest.h>

namespace {

using namespace Corvane;

zemtc::allocator& memory() {
    return zemtc::allocator::global_allocator();
}

TEST(TraceFileNames, ExpandsTemplatesWithoutLeavingTheirDirectory) {
    const std::tuple<const char*, TraceIdentity, const char*> cases[] = {
        {"t_%p_%c_%a.log", {3, 200345, "ANNA"}, "t_pid4711_ccid3-scid200345_ANNA.log"},
        {"%c%c", {3, 0}, "ccid3ccid3"},
        {"%c", {0, 7}, "scid7"},
        {"%c", {}, "unkcid"},
        {"%", {}, "%"},
        {"%x%%p", {}, "%x%pid4711"},
        {"%a-%a", {0, 0, "x%ay%p"}, "x%ay%p-x%ay%p"},
        {"logs/%a.txt", {0, 0, "../../app/settings"}, "logs/.._.._app_settings.txt"},
        {"logs/%a/t", {0, 0, ".."}, "logs/__/t"},
        {"%a", {0, 0, "a\\:*?\"<>|\n\x7F j\xC3\xB6rg"}, "a__________ j\xC3\xB6rg"},
    };
    for (const auto& [fileNameTemplate, identity, name] : cases) {
        EXPECT_STREQ(generateTraceFilenameFromTemplate(fileNameTemplate, identity, 4711, memory()).c_str(), name);
    }
}

TEST(TraceFileNames, PutsTimeAndProcessIntoTheEnvironmentsName) {
    const SystemClient::DateTime now{.year = 2026, .month = 12, .day = 12, .hour = 8, .minute = 5, .second = 9};
    const std::pair<std::string, std::string> cases[] = {
        {"/tmp/t_%p_%p.trc", "/tmp/t_4711_%p-20261212-080509.trc"},
        {"a.b/trace", "a.b/trace-20261212-080509"},
        {".txt", ".txt"},
        {"logs/", "logs/"},
        {"STDOUT", "STDOUT"},
        {"/dev/stderr", "/dev/stderr"},
        {"/DEV/STDOUT", "/DEV/STDOUT-20261212-080509"},
        {std::string(1100, 'x'), std::string(1023, 'x')},
    };
    for (const auto& [value, name] : cases) {
        EXPECT_EQ(prepareEnvironmentTraceFilename(value.c_str(), now, 4711, memory()).c_str(), name);
    }
}

}  // namespace
