#include "BasisClient/Diagnose/TraceTopic.hpp"

#include <algorithm>
#include <array>
#include <cstring>

#include "BasisClient/Diagnose/TraceStream.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/StringUtil.hpp"
#include "BasisClient/System/Environment.hpp"
#include "zemt/exception.hpp"
#include "zemt/raise.hpp"

namespace DiagnoseClient {

constinit TraceTopic TRACE_BASIS("BasisClient", "BasisClient operations");

namespace {

/// Never unregisters the topic: threads that outlive `main` still trace on it.
struct BasisTopicInitializer {
    BasisTopicInitializer() { TRACE_BASIS.init(); }
} const TRACE_BASIS_TraceInitializer;

struct LevelRow {
    TraceLevel level;
    const char* name;
    char letter;
};

/// In the order in which abbreviated names are tried.
constexpr std::array<LevelRow, 11> LEVELS = {{
    {TraceLevel::Default, "Default", '.'},
    {TraceLevel::None, "None", 'n'},
    {TraceLevel::Undefined, "Undefined", '?'},
    {TraceLevel::Fatal, "Fatal", 'f'},
    {TraceLevel::Error, "Error", 'e'},
    {TraceLevel::Warning, "Warning", 'w'},
    {TraceLevel::Info, "Info", 'i'},
    {TraceLevel::Interface, "Interface", 'a'},
    {TraceLevel::InterfaceFull, "InterfaceFull", 'A'},
    {TraceLevel::Debug, "Debug", 'd'},
    {TraceLevel::DebugFull, "DebugFull", 'D'},
}};

template <class Predicate>
const LevelRow* findRow(Predicate matches) {
    const auto row = std::ranges::find_if(LEVELS, matches);
    return row != LEVELS.end() ? &*row : nullptr;
}

const LevelRow* findByLevel(TraceLevel level) {
    return findRow([level](const LevelRow& row) { return row.level == level; });
}

const LevelRow* findByName(const char* text, std::size_t length) {
    return findRow([=](const LevelRow& row) { return BasisClient::strncasecmp(text, row.name, length) == 0; });
}

}  // namespace

TraceLevel TraceTopic::setGlobalTraceLevel(TraceLevel level) {
    return static_cast<TraceLevel>(setGlobalLevel(static_cast<signed char>(level)));
}

bool TraceTopic::hasTraceTopic(const char* key) {
    return findByKeyNoCase(key) != nullptr;
}

TraceTopic& TraceTopic::getTraceTopicByName(const char* key) {
    DiagTopic* const topic = findByKeyNoCase(key);
    if (topic != nullptr && topic->getKind() == Kind::Trace) {
        return *topic->getTraceTopic();
    }
    DIAGNOSE_TRACE(TRACE_BASIS, Error) << "unknown trace topic: " << key;
    zemtc::raise(Diagnose__ERR_DIAGNOSE_UNKNOWN_TRACE_TOPIC_ERROR(), zemtc::msgarg_text("topic", key));
}

const char* TraceTopic::levelToString(TraceLevel level) noexcept {
    const LevelRow* const row = findByLevel(level);
    return row != nullptr ? row->name : "Invalid Level";
}

char TraceTopic::levelToChar(TraceLevel level) {
    if (const LevelRow* const row = findByLevel(level)) {
        return row->letter;
    }
    zemtc::raise(Diagnose__ERR_DIAGNOSE_UNKNOWN_TRACE_LEVEL_ERROR(),
                 zemtc::message_argument("level", static_cast<int>(level)));
}

TraceLevel TraceTopic::charToLevel(char letter) {
    if (const LevelRow* const found = findRow([letter](const LevelRow& row) { return row.letter == letter; })) {
        return found->level;
    }
    DIAGNOSE_TRACE(TRACE_BASIS, Error) << "unknown trace level character: " << letter;
    zemtc::raise(Diagnose__ERR_DIAGNOSE_UNKNOWN_TRACE_LEVEL_STR_ERROR(), zemtc::message_argument("level", letter));
}

TraceLevel TraceTopic::stringToLevel(const char* text, std::size_t length) {
    if (const LevelRow* const row = findByName(text, length)) {
        return row->level;
    }
    DIAGNOSE_TRACE(TRACE_BASIS, Error) << "unknown trace level string: "
                                       << std::string_view(text, ::strnlen(text, length));
    return TraceLevel::Undefined;
}

TraceLevel TraceTopic::stringToLevelAdjustDebug(const char* text, std::size_t length) {
    const TraceLevel level = stringToLevel(text, length);
    return level == TraceLevel::Debug ? TraceLevel::DebugFull : level;
}

bool TraceTopic::isValidTraceLevelString(const char* text, std::size_t length) noexcept {
    const LevelRow* const row = findByName(text, length);
    return row != nullptr && row->level != TraceLevel::Undefined;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, TraceLevel level) {
    return stream << TraceTopic::levelToString(level);
}

TraceLevel impl::getStartUpTraceLevelFromEnv(TraceLevel fallback) {
    const char* const name = SystemClient::Environment::getenv("ZQB_BOOT_TRACE_LEVEL");
    if (name == nullptr || !TraceTopic::isValidTraceLevelString(name, std::strlen(name))) {
        return fallback;
    }
    return TraceTopic::stringToLevel(name, std::strlen(name));
}

}  // namespace DiagnoseClient
