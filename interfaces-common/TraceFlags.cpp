// Both parsers work on a copy of the text and cut it into terminated fields in place.
#include "interfaces-common/TraceFlags.hpp"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string_view>
#include <utility>

#include "BasisClient/StringUtil.hpp"
#include "zemt/memory.hpp"

namespace InterfacesCommon {
namespace {

constexpr std::size_t COMPACT_BUFFER_SIZE = 4096;
constexpr std::int64_t MIN_FILE_SIZE_LIMIT = 8192;
constexpr std::int64_t MIN_OUT_BUFFER_SIZE = 4096;
constexpr std::int64_t INVALID_SIZE = -1;
constexpr std::int64_t NO_LIMIT = -1;
constexpr long long ZERO_TERMINATED = -3;
constexpr const char* BLANKS = " \t\n\v\f\r";

constexpr std::array<std::pair<const char*, Corvane_TraceLevel>, 7> LEVEL_NAMES = {{
    {"DEBUG", CORVANE_TRACE_DEBUG},
    {"INFO", CORVANE_TRACE_INFO},
    {"WARNING", CORVANE_TRACE_WARNING},
    {"ERROR", CORVANE_TRACE_ERROR},
    {"FATAL", CORVANE_TRACE_FATAL},
    {"NONE", CORVANE_TRACE_NONE},
    {"OFF", CORVANE_TRACE_NONE},
}};

bool isWord(const char* text, const char* word) {
    return BasisClient::strcasecmp(text, word) == 0;
}

bool meansOff(const char* text) {
    return isWord(text, "OFF") || isWord(text, "NONE");
}

/// The number at the start of the text; 0 when there is none.
template <class Number>
Number toNumber(const char* text) {
    return static_cast<Number>(std::strtoll(text, nullptr, 10));
}

/// Every negative size is invalid, and so is an empty text.
std::int64_t toSize(const char* text) {
    return *text != '\0' ? std::max(TraceFlags::strtosize(text, std::strlen(text)), INVALID_SIZE) : INVALID_SIZE;
}

std::uint32_t toCompactLevel(const char* argument) {
    return *argument == '\0' ? std::uint32_t{CORVANE_TRACE_DEBUG} : toNumber<std::uint32_t>(argument);
}

/// Ends `text` at its first `separator` and returns what follows that; null when there is none, or no text.
char* splitOff(char* text, char separator) {
    char* const found = text != nullptr ? std::strchr(text, separator) : nullptr;
    if (found == nullptr) {
        return nullptr;
    }
    *found = '\0';
    return found + 1;
}

char* skipBlanks(char* text) {
    return text + std::strspn(text, BLANKS);
}

char* cutTrailingBlanks(char* text) {
    text[std::string_view(text).find_last_not_of(BLANKS) + 1] = '\0';
    return text;
}

struct VerboseItem {
    const char* key;
    const char* value;  ///< Empty when there is none.
    char* rest;         ///< The following items; null after the last.
};

/// Cuts the first item off `text`. Gives nothing for a quote that is not closed.
std::optional<VerboseItem> takeVerboseItem(char* text) {
    char* const key = skipBlanks(text);
    if (key[std::strcspn(key, "=,")] != '=') {
        char* const rest = splitOff(key, ',');
        return VerboseItem{cutTrailingBlanks(key), "", rest};
    }
    char* value = skipBlanks(splitOff(key, '='));
    char* tail = value;
    if (const char quote = *value; quote == '\'' || quote == '"') {
        tail = splitOff(++value, quote);
        if (tail == nullptr) {
            return std::nullopt;
        }
    }
    char* const rest = splitOff(tail, ',');
    return VerboseItem{cutTrailingBlanks(key), cutTrailingBlanks(value), rest};
}

/// Builds a compact text.
class CompactText {
public:
    /// Starts the next option.
    CompactText& option(const char* letters) { return add(m_text.empty() ? "" : ":").add(letters); }

    CompactText& add(std::string_view text) {
        m_text.append(text);
        return *this;
    }

    CompactText& add(std::int64_t number) {
        std::array<char, 20> digits{};
        return add({digits.data(), std::to_chars(digits.data(), digits.data() + digits.size(), number).ptr});
    }

    const zemtc::string& text() const { return m_text; }

private:
    zemtc::string m_text{zemtc::allocator::internal_global_allocator()};
};

}  // namespace

TraceFlags::TraceFlags(const char* text, bool compact) {
    if (compact) {
        InitFlagsFromCompactString(text);
    } else {
        InitFlagsFromVerboseString(text);
    }
}

void TraceFlags::clear() {
    *this = TraceFlags();
}

void TraceFlags::InitFlagsFromCompactString(const char* text) {
    clear();
    std::array<char, COMPACT_BUFFER_SIZE> copy{};
    BasisClient::strncpy(copy.data(), text, copy.size());
    for (char* segment = copy.data(); segment != nullptr;) {
        char* const rest = splitOff(segment, ':');
        if (*segment != '\0') {
            applyCompactOption(*segment, segment + 1);
        }
        segment = rest;
    }
    _initTraceFlagsNumber();
}

void TraceFlags::applyCompactOption(char letter, char* argument) {
    switch (letter) {
    case 'A': m_apiLevel = toCompactLevel(argument); break;
    case 'D': m_distributionLevel = toCompactLevel(argument); break;
    case 'a': m_sqlLevel = toCompactLevel(argument); break;
    case 'd': m_debugLevel = toCompactLevel(argument); break;
    case 'c': m_debugLevel = CORVANE_TRACE_INFO; break;
    case 'C': m_cse = true; break;
    case 'F': m_flush = true; break;
    case 'T': m_timing = true; break;
    case 't': m_timestamps = true; break;
    case 'z': m_letterZ = true; break;
    case 'G':
        if (*argument != '\0') {
            const std::int64_t value = toSize(argument);
            m_letterG = value == 1 || value == 2 ? static_cast<std::int32_t>(value) : 0;
        }
        break;
    case 'p':
        m_packetTrace = true;
        m_packetSizeLimit = toSize(argument);
        break;
    case 's': setFileSizeLimit(argument); break;
    case 'e': setStopOnError(argument); break;
    case 'E': setTraceOnError(argument); break;
    case 'f':
        if (*argument != '\0') {
            setFilter(*argument, argument + 1);
        }
        break;
    default: break;
    }
}

void TraceFlags::InitFlagsFromVerboseString(const char* text) {
    clear();
    if (text == nullptr) {
        return;
    }
    const std::size_t size = std::strlen(text) + 1;
    zemtc::allocator& allocator = zemtc::allocator::internal_global_allocator();
    const zemtc::auto_ptr<char> copy(static_cast<char*>(allocator.allocateNoThrow(size)), allocator);
    if (!copy) {
        return;
    }
    std::memcpy(copy.get(), text, size);
    for (char* rest = copy.get(); rest != nullptr;) {
        const std::optional<VerboseItem> item = takeVerboseItem(rest);
        if (!item) {
            break;
        }
        applyVerboseOption(item->key, item->value);
        rest = item->rest;
    }
    _initTraceFlagsNumber();
}

void TraceFlags::applyVerboseOption(const char* key, const char* value) {
    const bool hasValue = *value != '\0';
    if (isWord(key, "API")) {
        m_apiLevel = parseSeverityLevel(value);
    } else if (isWord(key, "SQL")) {
        m_sqlLevel = parseSeverityLevel(value);
    } else if (isWord(key, "DEBUG")) {
        m_debugLevel = parseSeverityLevel(value);
    } else if (isWord(key, "DISTRIBUTION")) {
        m_distributionLevel = parseSeverityLevel(value);
    } else if (isWord(key, "PACKET")) {
        const bool unlimited = !hasValue || isWord(value, "ON") || isWord(value, "UNLIMITED");
        m_packetSizeLimit = unlimited ? NO_LIMIT : toSize(value);
        m_packetTrace = unlimited || m_packetSizeLimit != INVALID_SIZE;
    } else if (isWord(key, "CSE")) {
        m_cse = !meansOff(value);
    } else if (isWord(key, "FLUSH")) {
        m_flush = !meansOff(value);
    } else if (isWord(key, "SIZE")) {
        setFileSizeLimit(isWord(value, "UNLIMITED") ? "0" : value);
    } else if (isWord(key, "OutBufferSize") && hasValue) {
        const std::int64_t size = toSize(value);
        m_outBufferSize = size > 0 ? std::max(size, MIN_OUT_BUFFER_SIZE) : size;
    } else if (isWord(key, "TIMING")) {
        m_timing = true;
    } else if (isWord(key, "FilterAppUser")) {
        setFilter('a', value);
    } else if (isWord(key, "FilterSqlUser")) {
        setFilter('u', value);
    } else if (isWord(key, "FilterConnID")) {
        setFilter('c', value);
    } else if (isWord(key, "FilterStatementHash")) {
        setFilter('s', value);
    } else if (isWord(key, "FilterStatement") && hasValue) {
        calculateStatementHash(m_filterStatementHash, value, ZERO_TERMINATED, Corvane_StringEncodingType::UTF8);
    } else if (isWord(key, "TIMESTAMPS")) {
        m_timestamps = !meansOff(value);
    } else if (meansOff(key)) {
        clear();
    }
}

void TraceFlags::setFileSizeLimit(const char* size) {
    if (*size != '\0') {
        const std::int64_t limit = toSize(size);
        m_fileSizeLimit = limit == 0 ? 0 : std::max(limit, MIN_FILE_SIZE_LIMIT);
    }
}

/// "code[/count]"
void TraceFlags::setStopOnError(char* argument) {
    const char* const count = splitOff(argument, '/');
    m_stopOnErrorCode = toNumber<std::int32_t>(argument);
    m_stopOnError = m_stopOnError || m_stopOnErrorCode != 0;
    if (count == nullptr) {
        m_stopOnErrorCount = 1;
    } else if (m_stopOnErrorCode != 0) {
        m_stopOnErrorCount = std::max(toNumber<std::int32_t>(count), 0);
    }
}

/// "code[,code...][/buffer size[/count]]"
void TraceFlags::setTraceOnError(char* argument) {
    char* const sizeText = splitOff(argument, '/');
    const char* const countText = splitOff(sizeText, '/');
    const auto size = sizeText != nullptr ? toSize(sizeText) : 0;
    const auto count = countText != nullptr ? toNumber<std::int32_t>(countText) : 0;
    m_traceOnError = true;
    m_traceOnErrorBufferSize = size > 0 ? size : DEFAULT_TRACE_ON_ERROR_BUFFER_SIZE;
    m_traceOnErrorCount = count > 0 ? count : -1;

    std::size_t stored = 0;
    for (char* next = argument; next != nullptr && stored < MAX_TRACE_ON_ERROR_CODES; next = splitOff(next, ',')) {
        if (const auto code = toNumber<std::int32_t>(next); code != 0) {
            m_traceOnErrorCodes[stored++] = code;
        }
    }
    m_traceOnErrorCodeCount = static_cast<std::int32_t>(stored);
}

/// `kind` is the filter's second letter in the compact form. An empty value changes nothing.
void TraceFlags::setFilter(char kind, const char* value) {
    if (*value == '\0') {
        return;
    }
    switch (kind) {
    case 'a': m_filterAppUser = value; break;
    case 'u': m_filterSqlUser = value; break;
    case 'c': m_filterConnId = toNumber<std::int64_t>(value); break;
    case 's': m_filterStatementHash = value; break;
    default: break;
    }
}

void TraceFlags::_initTraceFlagsNumber() noexcept {
    using Trace::Type;
    const auto fullIf = [](bool on) -> std::uint32_t { return on ? CORVANE_TRACE_DEBUG : CORVANE_TRACE_NONE; };
    m_flagWord = 0;
    setTraceFlagsSeverityLevel(m_flagWord, Type::CSE, fullIf(m_cse));
    setTraceFlagsSeverityLevel(m_flagWord, Type::API, m_apiLevel);
    setTraceFlagsSeverityLevel(m_flagWord, Type::SQL, m_sqlLevel);
    setTraceFlagsSeverityLevel(m_flagWord, Type::Debug, m_debugLevel);
    setTraceFlagsSeverityLevel(m_flagWord, Type::Distribution,
                               m_distributionLevel != 0 ? m_distributionLevel : m_sqlLevel);
    setTraceFlagsSeverityLevel(m_flagWord, Type::Timing, fullIf(m_timing));
    setTraceFlagsSeverityLevel(m_flagWord, Type::Packet, fullIf(m_packetTrace));
    setTraceFlagsBit(m_flagWord, Trace::Flag::Timestamps, m_timestamps);
}

zemtc::string TraceFlags::toString(bool withValues) const {
    CompactText text;
    const auto addSwitch = [&](const char* letter, bool on) {
        if (on) {
            text.option(letter);
        }
    };
    const auto addLevel = [&](const char* letter, std::uint32_t level) {
        addSwitch(letter, level != 0);
        if (level != 0 && withValues) {
            text.add(level);
        }
    };
    const auto addIf = [&](bool present, const char* letters, auto value) {
        if (present) {
            text.option(letters).add(value);
        }
    };

    addLevel("A", m_apiLevel);
    addLevel("d", m_debugLevel);
    addSwitch("C", m_cse);
    addLevel("D", m_distributionLevel);
    addLevel("a", m_sqlLevel);
    addSwitch("z", m_letterZ);
    addSwitch("F", m_flush && withValues);
    addIf(m_letterG != 0, "G", m_letterG);
    addSwitch("p", m_packetTrace);
    if (m_packetTrace && m_packetSizeLimit >= 0) {
        text.add(m_packetSizeLimit);
    }
    addIf(m_fileSizeLimit > 0, "s", m_fileSizeLimit);
    addIf(m_stopOnError, "e", m_stopOnErrorCode);
    if (m_stopOnError && m_stopOnErrorCount != 0) {
        text.add("/").add(m_stopOnErrorCount);
    }
    if (m_traceOnError) {
        text.option("E");
        const char* separator = "";
        for (const std::int32_t code : getTraceOnErrorCodes()) {
            text.add(std::exchange(separator, ",")).add(code);
        }
        text.add("/").add(m_traceOnErrorBufferSize).add("/").add(m_traceOnErrorCount);
    }
    addSwitch("T", m_timing);
    addIf(!m_filterAppUser.empty(), "fa", m_filterAppUser.view());
    addIf(!m_filterSqlUser.empty(), "fu", m_filterSqlUser.view());
    addIf(m_filterConnId > 0, "fc", m_filterConnId);
    addIf(!m_filterStatementHash.empty(), "fs", m_filterStatementHash.view());
    addSwitch("t", m_timestamps);
    return text.text();
}

std::int64_t TraceFlags::strtosize(const char* text, std::size_t maxLength) noexcept {
    char* numberEnd = nullptr;
    const std::int64_t number = std::strtoll(text, &numberEnd, 10);

    std::string_view unit(text, ::strnlen(text, maxLength));
    unit.remove_prefix(std::min(unit.find_first_not_of(BLANKS, numberEnd - text), unit.size()));
    unit = unit.substr(0, unit.find_last_not_of(BLANKS) + 1);
    if (unit.empty()) {
        return number;
    }
    const std::size_t letter = std::string_view("KkMmGg").find(unit.front());
    unit.remove_prefix(1);
    if (letter == std::string_view::npos || !(unit.empty() || unit == "B" || unit == "b")) {
        return INVALID_SIZE;
    }
    std::int64_t size = 0;
    return __builtin_mul_overflow(number, std::int64_t{1024} << (letter / 2 * 10), &size) ? INVALID_SIZE : size;
}

Corvane_TraceLevel TraceFlags::parseSeverityLevel(const char* text) noexcept {
    for (const auto& [name, level] : LEVEL_NAMES) {
        if (text != nullptr && isWord(text, name)) {
            return level;
        }
    }
    return CORVANE_TRACE_DEBUG;
}

}  // namespace InterfacesCommon
