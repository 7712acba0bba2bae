#include "Interfaces/Corvane/impl/routing/PartitionValue.hpp"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

#include "Interfaces/Corvane/Conversion/HostDecimal.hpp"
#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/Values/DateTimeGrammar.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/impl/routing/ValueHash.hpp"
#include "zemt/ext/itoa.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using Conversion::HostText;
using Conversion::HostTypeSet;
using Conversion::NO_SCALE;
using Function = Communication::Protocol::PartitionParameterFunctionEnum;
using Type = Communication::Protocol::PartitionTypeEnum;

constexpr std::string_view WHITE_SPACE = " \t\n\r";
constexpr std::string_view DIGITS = "0123456789";
/// What a negative number is compared as.
constexpr std::string_view BELOW_ALL = "";
/// A point, and the zeros of the largest scale.
constexpr std::size_t FRACTION_ROOM = 1 + Conversion::MAX_PRECISION;

enum class Renderer : std::uint8_t { None, Integer, Double, NumberText, Packed, Date, Text, Bytes };

/// Returns the renderer of each pair of a host type and a column type, both as their numbers.
constexpr auto RENDERERS = [] {
    using Conversion::HostTypes::INTEGERS;
    constexpr HostTypeSet TEXTS = {CORVANE_HOSTTYPE_ASCII, CORVANE_HOSTTYPE_UTF8, CORVANE_HOSTTYPE_UCS2_BE,
                                   CORVANE_HOSTTYPE_UCS2_LE};
    constexpr HostTypeSet NARROW_INTEGERS = INTEGERS - HostTypeSet{CORVANE_HOSTTYPE_UINT8, CORVANE_HOSTTYPE_INT8};
    constexpr HostTypeSet DATES = {CORVANE_HOSTTYPE_DATE, CORVANE_HOSTTYPE_TIMESTAMP};

    std::array<std::array<Renderer, 128>, CORVANE_HOSTTYPE_CESU8 + 1> table{};
    const auto set = [&table](Renderer renderer, HostTypeSet hosts, std::initializer_list<Type> columns) {
        for (const Conversion::HostTypeInfo& host : Conversion::HostTypes::ROWS) {
            for (const Type column : columns) {
                if (hosts.contains(host.type)) {
                    table[host.type][static_cast<std::size_t>(column)] = renderer;
                }
            }
        }
    };
    // clang-format off
    set(Renderer::Bytes,      {CORVANE_HOSTTYPE_BINARY},  {Type::STRING, Type::TEXT, Type::RAW});
    set(Renderer::Text,       TEXTS,                      {Type::STRING, Type::TEXT, Type::FIXEDSTRING});
    set(Renderer::NumberText, TEXTS,                      {Type::FIXED, Type::INT});
    set(Renderer::NumberText, {CORVANE_HOSTTYPE_CESU8},   {Type::INT});
    set(Renderer::Integer,    INTEGERS,                   {Type::FIXED, Type::INT, Type::STRING, Type::TEXT, Type::FIXEDSTRING});
    set(Renderer::Integer,    NARROW_INTEGERS,            {Type::FLOAT});
    set(Renderer::Double,     {CORVANE_HOSTTYPE_DOUBLE},  {Type::FIXED, Type::INT, Type::STRING, Type::TEXT, Type::FIXEDSTRING});
    set(Renderer::Packed,     {CORVANE_HOSTTYPE_DECIMAL}, {Type::FIXED, Type::INT});
    set(Renderer::Date,       TEXTS | DATES,              {Type::LONGDATE, Type::SECONDDATE});
    // clang-format on
    return table;
}();

Renderer rendererOf(Corvane_HostType hostType, Type columnType) noexcept {
    const auto host = static_cast<std::uint32_t>(hostType);
    const auto column = static_cast<std::size_t>(columnType);
    return host < RENDERERS.size() && column < RENDERERS[0].size() ? RENDERERS[host][column] : Renderer::None;
}

std::string_view between(const char* first, const char* end) noexcept {
    return {first, static_cast<std::size_t>(end - first)};
}

/// Writes the digits so that they end at `end`, and returns where they begin.
template <class Integer>
char* writeBackward(Integer value, char* end) noexcept {
    return zemtc::impl::write_integer_backward(value, end, zemtc::impl::flagsOfBase(10));
}

/// Takes the characters of `set` off the front of `text`, and returns how many there were.
std::size_t skip(std::string_view& text, std::string_view set) noexcept {
    const std::size_t count = std::min(text.find_first_not_of(set), text.size());
    text.remove_prefix(count);
    return count;
}

std::optional<HostText> findText(const Conversion::BoundValue& value, bool chopBlanks) noexcept {
    HostText text;
    if (findHostText(value, Conversion::TrailingBlanks::Keep, text) != Conversion::LengthResult::Valid ||
        text.endsInsideUnit()) {
        return std::nullopt;
    }
    return chopBlanks ? text.withoutTrailingBlanks() : text;
}

/// Digits alone are YYYYMM or YYYYMMDD, whatever follows them, and are not checked.
bool readDate(std::string_view text, tagSQL_TIMESTAMP_STRUCT& date) noexcept {
    if (text.find_first_not_of(DIGITS) != std::string_view::npos) {
        bool dateOnly = false;
        bool zero = false;
        return Conversion::parse_timestamp(date, text, dateOnly, zero);
    }
    if (text.size() != 6 && text.size() < 8) {
        return false;
    }
    const auto read = [text](auto& field, std::size_t offset, std::size_t length) {
        const std::string_view digits = text.substr(offset, length);
        std::from_chars(digits.data(), digits.data() + digits.size(), field);
    };
    read(date.year, 0, 4);
    read(date.month, 4, 2);
    read(date.day, 6, 2);
    return true;
}

}  // namespace

std::optional<std::uint32_t> PartitionValue::computeHash(const PartitionParam& param, const BoundRow& row) noexcept {
    const Text text = render(param, row, Mode::Hash);
    return text ? std::optional(ValueHash::getHash(*text)) : std::nullopt;
}

std::optional<std::string_view> PartitionValue::normalize(const PartitionParam& param, const BoundRow& row) noexcept {
    return render(param, row, Mode::Normalize);
}

PartitionValue::Text PartitionValue::render(const PartitionParam& param, const BoundRow& row, Mode mode) noexcept {
    const Parameter* const binding = row.find(param.info.parameterIndex);
    if (binding == nullptr || !param.column.mayBeRead) {
        return std::nullopt;
    }
    const std::optional<long long> indicator = binding->indicator(row.row, row.rowSize);
    if (indicator && *indicator < 0 && *indicator != CORVANE_NTS) {
        return *indicator == CORVANE_NULL_DATA ? Text("") : std::nullopt;
    }
    if (binding->reachesTooFar(indicator.value_or(0))) {
        return std::nullopt;
    }
    const BoundValue value = binding->value(row.row, row.rowSize);
    const Type type = param.info.typeCode;
    const Renderer renderer = rendererOf(binding->hostType, type);
    const std::int32_t scale = type == Type::FIXED ? param.column.scale : 0;
    if (renderer == Renderer::None || (scale != NO_SCALE && !Fixed16::isValidScale(scale))) {
        return std::nullopt;
    }
    if (value.data == nullptr && renderer != Renderer::Text && renderer != Renderer::Bytes) {
        return std::nullopt;
    }
    try {
        switch (renderer) {
        case Renderer::Integer: return renderInteger(value, {param.column.precision, scale}, mode);
        case Renderer::Double: return renderDouble(value.load<double>(), param, mode);
        case Renderer::NumberText: return renderNumberText(value, scale, mode);
        case Renderer::Packed: return renderPacked(value, param, mode);
        case Renderer::Date: return renderDate(value, param, mode);
        case Renderer::Text: return renderText(value, m_chopBlanks || type == Type::FIXEDSTRING);
        default: {  // Bytes, of which only an indicator tells the length
            const std::optional<HostText> bytes = indicator.value_or(-1) >= 0 ? findText(value, false) : std::nullopt;
            return bytes ? Text(bytes->bytes()) : std::nullopt;
        }
        }
    } catch (const zemtc::bad_alloc&) {
        return std::nullopt;  // the row goes without a route
    }
}

// ---- Numbers

PartitionValue::Text PartitionValue::renderInteger(const BoundValue& value, const PartitionColumn& column,
                                                   Mode mode) noexcept {
    constexpr std::int32_t MAX_ZEROS = 34;  // the server writes no more either, whatever the scale
    char* const point = std::end(m_local) - FRACTION_ROOM;
    char* end = point;
    if (column.scale != 0 && column.scale != NO_SCALE) {
        if (column.scale >= column.precision) {
            return std::nullopt;
        }
        *point = '.';
        end = std::fill_n(point + 1, std::min(column.scale, MAX_ZEROS), '0');
    }
    if (!Conversion::HostTypes::SIGNED.contains(value.hostType)) {
        return between(writeBackward(value.loadUnsigned(), point), end);
    }
    const std::int64_t number = value.loadSigned();
    return number < 0 && mode == Mode::Normalize ? BELOW_ALL : between(writeBackward(number, point), end);
}

PartitionValue::Text PartitionValue::renderDouble(double value, const PartitionParam& param, Mode mode) noexcept {
    constexpr std::int32_t MAX_LENGTH = 31;
    const bool isFixed = param.info.typeCode == Type::FIXED;
    if (isFixed && mode == Mode::Normalize) {
        if (std::isnan(value) || value < 0) {
            return BELOW_ALL;
        }
        if (std::isinf(value) || param.column.scale > MAX_LENGTH) {
            return std::nullopt;
        }
        const std::to_chars_result printed = std::to_chars(m_local, m_local + MAX_LENGTH, std::fabs(value),
                                                           std::chars_format::fixed, param.column.scale);
        return printed.ec == std::errc() ? Text(between(m_local, printed.ptr)) : std::nullopt;
    }

    // Any other column sees a 32-bit integer. Its hash is good only if nothing was cut; a bound doesn't mind.
    const bool fits = value > INT32_MIN - 1.0 && value < INT32_MAX + 1.0;
    if (!fits || (isFixed && param.column.scale != 0)) {
        return std::nullopt;
    }
    const auto number = static_cast<std::int32_t>(value);
    if (mode == Mode::Hash && std::islessgreater(value, static_cast<double>(number))) {
        return std::nullopt;
    }
    char* const end = std::end(m_local);
    return number < 0 && mode == Mode::Normalize ? BELOW_ALL : between(writeBackward(number, end), end);
}

// The number stays as it is written, with its signs and leading zeros.
PartitionValue::Text PartitionValue::renderNumberText(const BoundValue& value, std::int32_t scale, Mode mode) {
    const Text text = scale != NO_SCALE ? trimmedAscii(value) : std::nullopt;
    if (!text) {
        return std::nullopt;
    }
    if (mode == Mode::Normalize && text->front() == '-') {
        return BELOW_ALL;
    }
    std::string_view rest = *text;
    skip(rest, "+-0123456789");
    const bool hasPoint = scale != 0 && rest.starts_with('.');
    rest.remove_prefix(hasPoint ? 1 : 0);
    const std::size_t places = hasPoint ? skip(rest, DIGITS) : 0;
    const std::string_view number = text->substr(0, text->size() - rest.size());
    skip(rest, WHITE_SPACE);
    if (!rest.empty() || places > static_cast<std::size_t>(scale)) {
        return std::nullopt;
    }
    if (places == static_cast<std::size_t>(scale)) {
        return number;
    }

    char* const first = reserve(number.size() + FRACTION_ROOM);
    std::memmove(first, number.data(), number.size());
    char* end = first + number.size();
    if (!hasPoint) {
        *end++ = '.';
    }
    return between(first, std::fill_n(end, static_cast<std::size_t>(scale) - places, '0'));
}

PartitionValue::Text PartitionValue::renderPacked(const BoundValue& value, const PartitionParam& param,
                                                  Mode mode) noexcept {
    Conversion::HostPacked packed;
    if (findHostPacked(value, packed) != Conversion::PackedResult::Valid || value.indicator != packed.shape.code()) {
        return std::nullopt;
    }
    const bool isFixed = param.info.typeCode == Type::FIXED;
    const int scale = isFixed && param.column.scale != NO_SCALE ? param.column.scale : 0;
    const int digits = packed.shape.precision;
    const int places = packed.shape.scale;
    if (isFixed && (scale > param.column.precision || places > scale)) {
        return std::nullopt;
    }

    // The sign follows the last digit. Before an even number of digits stands a nibble that means nothing.
    const auto nibble = [&](int index) {
        const int position = index + 1 - digits % 2;
        return (packed.data[position / 2] >> (position % 2 == 0 ? 4 : 0)) & 0xF;
    };
    const int sign = nibble(digits);
    // An integer column takes only zeros after the point.
    for (int index = 0; index < digits; ++index) {
        if (nibble(index) > (isFixed || index < digits - places ? 9 : 0)) {
            return std::nullopt;
        }
    }
    if (sign <= 9) {
        return std::nullopt;
    }
    const bool isNegative = sign == 0xB || sign == 0xD;
    if (isNegative && mode == Mode::Normalize) {
        return BELOW_ALL;
    }

    char* end = m_local;
    const auto write = [&](int from, int to) {
        for (; from < to; ++from) {
            *end++ = static_cast<char>('0' + nibble(from));
        }
    };
    const int point = digits - places;
    int first = 0;
    while (first < point && nibble(first) == 0) {
        ++first;
    }
    if (isNegative && (isFixed || first < point)) {  // an integer column knows no -0
        *end++ = '-';
    }
    if (first == point) {
        *end++ = '0';
    }
    write(first, point);
    if (scale != 0) {
        *end++ = '.';
        write(point, digits);
        end = std::fill_n(end, scale - places, '0');
    }
    return between(m_local, end);
}

// ---- Dates and texts

PartitionValue::Text PartitionValue::renderDate(const BoundValue& value, const PartitionParam& param, Mode mode) {
    tagSQL_TIMESTAMP_STRUCT date{};
    if (Conversion::HostTypes::DATE_TIME.contains(value.hostType)) {
        const auto given = value.load<tagDATE_STRUCT>();  // a timestamp begins with the same fields
        date.year = given.year;
        date.month = given.month;
        date.day = given.day;
    } else if (const Text text = trimmedAscii(value); !text || !readDate(*text, date)) {
        return std::nullopt;
    }

    const Function function = param.info.function;
    if (function > Function::MONTH) {
        return std::nullopt;
    }
    char* const end = std::end(m_local);
    char* first = end;
    const auto prepend = [&](int field, int width, bool separates) {
        char* const padded = first - width;
        for (first = writeBackward(field, first); first > padded;) {
            *--first = '0';
        }
        if (separates) {
            *--first = '-';
        }
    };
    if (function == Function::NONE) {
        prepend(date.day, 2, mode == Mode::Hash);
    }
    if (function != Function::YEAR) {
        prepend(date.month, 2, mode == Mode::Hash);
    }
    prepend(date.year, 4, false);
    return between(first, end);
}

// It is the CESU-8 that a translator sends, so that a text has one hash in whichever encoding it is bound.
PartitionValue::Text PartitionValue::renderText(const BoundValue& value, bool chopBlanks) {
    const std::optional<HostText> text = findText(value, chopBlanks);
    const std::optional<Conversion::Cesu8Text> sent = text ? Conversion::Cesu8Text::measure(*text) : std::nullopt;
    if (!sent || sent->size() > Conversion::MAX_VALUE_LENGTH) {
        return std::nullopt;
    }
    if (sent->isSevenBit() && !text->isWide()) {
        return text->bytes();
    }
    char* const first = reserve(sent->size());
    sent->writeTo(reinterpret_cast<unsigned char*>(first));
    return std::string_view(first, sent->size());
}

// Returns a byte for each unit from the first that is no white space to the last that is no blank, or nothing if there
// is none. A copy has room for a fraction after it.
PartitionValue::Text PartitionValue::trimmedAscii(const BoundValue& value) {
    const std::optional<HostText> text = findText(value, /*chopBlanks=*/true);
    if (!text) {
        return std::nullopt;
    }
    std::string_view characters = text->bytes();
    if (text->isWide()) {
        const std::size_t count = text->length / 2;
        const std::size_t low = value.hostType == CORVANE_HOSTTYPE_UCS2_BE ? 1 : 0;
        char* const narrow = reserve(count + FRACTION_ROOM);
        for (std::size_t unit = 0; unit < count; ++unit) {
            narrow[unit] = characters[2 * unit + 1 - low] == 0 ? characters[2 * unit + low] : '?';
        }
        characters = {narrow, count};
    }
    skip(characters, WHITE_SPACE);
    return characters.empty() ? std::nullopt : Text(characters);
}

// A smaller size than the last leaves the bytes of that where they are.
char* PartitionValue::reserve(std::size_t size) {
    if (size <= sizeof m_local) {
        return m_local;
    }
    if (size > m_heap.size()) {
        m_heap.resize(size);
    }
    return m_heap.data();
}

}  // namespace Corvane
