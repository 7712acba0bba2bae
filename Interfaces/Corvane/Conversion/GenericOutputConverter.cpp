#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"

#include <array>
#include <charconv>

#include "Interfaces/Corvane/Conversion/HostUnits.hpp"

namespace Corvane::Conversion {
namespace {

/// A terminated text for a message, cut where the exception would cut it.
class ValueText {
public:
    ValueText& operator<<(std::string_view piece) noexcept {
        m_length += piece.copy(m_text.data() + m_length, m_text.size() - 1 - m_length);
        return *this;
    }
    const char* c_str() const noexcept { return m_text.data(); }

private:
    std::array<char, OutputConversionException::MAX_VALUE_TEXT_LENGTH + 1> m_text{};
    std::size_t m_length = 0;
};

/// Writes the first `count` characters of the text.
template <class Unit>
unsigned char* putRuns(unsigned char* target, std::initializer_list<TextRun> text, std::int64_t count) noexcept {
    for (const TextRun& run : text) {
        const std::string_view characters = run.characters.substr(0, static_cast<std::size_t>(count));
        if constexpr (Unit::size == 1) {
            target = std::copy(characters.begin(), characters.end(), target);
        } else {
            for (const char character : characters) {
                Unit::store(std::exchange(target, target + Unit::size), static_cast<unsigned char>(character));
            }
        }
        count -= static_cast<std::int64_t>(characters.size());
        for (std::int64_t zeros = std::min(run.zeros, count); zeros > 0; --zeros, --count) {
            Unit::store(std::exchange(target, target + Unit::size), '0');
        }
    }
    return target;
}

}  // namespace

IntegerText::IntegerText(std::int64_t value) noexcept  // NOLINT(*-member-init): `m_text` is filled here
    : m_length(static_cast<std::size_t>(std::to_chars(m_text, std::end(m_text), value).ptr - m_text)) {}

// ---- Text

long long GenericOutputConverter::unitSize() const noexcept {
    return withUnitOf(m_info.encoding, []<class Unit>(Unit) { return static_cast<long long>(Unit::size); });
}

Corvane_Retcode GenericOutputConverter::writeText(std::initializer_list<TextRun> text, bool zeroIfRoom) const {
    std::int64_t length = 0;
    for (const TextRun& run : text) {
        length += static_cast<std::int64_t>(run.characters.size()) + run.zeros;
    }
    return withUnitOf(m_info.encoding, [&]<class Unit>(Unit) {
        constexpr auto UNIT = static_cast<std::int64_t>(Unit::size);
        const std::int64_t capacity = bufferLength() / UNIT;
        const std::int64_t count = std::clamp<std::int64_t>(capacity - (m_options.terminate ? 1 : 0), 0, length);
        const bool endsWithZero = (m_options.terminate || zeroIfRoom) && count < capacity;

        unsigned char* const end = putRuns<Unit>(buffer(count + (endsWithZero ? 1 : 0)), text, count);
        if (endsWithZero) {
            Unit::store(end, 0);
        }
        indicator() = length * UNIT;
        return count < length ? CORVANE_DATA_TRUNC : CORVANE_OK;
    });
}

[[gnu::flatten]] Corvane_Retcode GenericOutputConverter::writeText(std::string_view text, bool zeroIfRoom) const {
    return writeText({TextRun{text}}, zeroIfRoom);
}

void GenericOutputConverter::putUnit(long long index, char character) const {
    withUnitOf(m_info.encoding, [&]<class Unit>(Unit) {
        Unit::store(buffer(1) + index * static_cast<long long>(Unit::size), static_cast<unsigned char>(character));
    });
}

// ---- Numbers

Corvane_Retcode GenericOutputConverter::writeOutOfRange(std::int64_t value) const {
    if (!m_options.clampIntegers) {
        indicator() = m_info.size;
        overflow(IntegerText(value).view());
    }
    tryInteger(value < 0, value < 0 ? lowestMagnitude() : highest());
    return CORVANE_OK;
}

PackedTarget GenericOutputConverter::checkIndicatorAndLength(bool checksPackedLength) const {
    const bool hasOwnShape = hostType() != CORVANE_HOSTTYPE_DECIMAL;
    if (hasOwnShape && !checksPackedLength) {
        return {m_info.packed, m_info.size};
    }
    if (hasOwnShape) {
        indicator() = m_info.packed.code();
    }
    if (PackedDescriptor::isCode(m_host.length)) {
        const PackedDescriptor shape = PackedDescriptor::of(m_host.length);
        return {shape, shape.byteCount()};
    }
    if (!PackedDescriptor::isCode(indicator())) {
        failForColumn(ErrorCode::InvalidDecimalIndicator);
    }
    const PackedDescriptor shape = PackedDescriptor::of(indicator());
    if (m_host.length < shape.byteCount()) {
        fail(ErrorCode::ConversionFailed);
    }
    // The elements of a PACKED array lie their own size apart, whatever length was bound.
    return {shape, hasOwnShape ? m_info.size : m_host.length};
}

Corvane_Retcode GenericOutputConverter::translateDecimalOutputData(const Digits& digits, const PackedTarget& target,
                                                                   bool ignoresDroppedDigits) const {
    if (!target.holds(digits)) {
        overflow(digits, target);
    }
    unsigned char* const bytes = buffer(target.byteLength);
    std::fill_n(bytes, target.byteLength, 0);

    // The sign has the last nibble, and the digit before it is at the scale.
    const int signNibble = 2 * target.shape.byteCount() - 1;
    const std::int64_t places = digits.point + target.shape.scale;
    const auto kept = std::clamp<std::int64_t>(places, 0, static_cast<std::int64_t>(digits.text.size()));
    for (std::int64_t index = std::max<std::int64_t>(places - signNibble, 0); index < kept; ++index) {
        const std::int64_t nibble = signNibble - places + index;
        bytes[nibble / 2] |= (digits.text[static_cast<std::size_t>(index)] - '0') << (nibble % 2 == 0 ? 4 : 0);
    }
    bytes[signNibble / 2] |= digits.negative ? 0xD : 0xC;

    indicator() = target.shape.byteCount();
    m_host.length = target.byteLength;
    const bool dropsDigits =
        digits.text.find_first_not_of('0', static_cast<std::size_t>(kept)) != std::string_view::npos;
    return dropsDigits && !ignoresDroppedDigits ? CORVANE_DATA_TRUNC : CORVANE_OK;
}

bool GenericOutputConverter::tryDecimalFloat(const Decimal& decimal) const {
    if (!hasDecimalFloatLength()) {
        raise(ErrorCode::UnsupportedDecimalFloatLength, static_cast<int>(m_host.length));
    }
    const bool isDense = hostType() == CORVANE_HOSTTYPE_DECFLOAT_IBM;
    if (m_host.length == 8) {
        std::uint64_t narrow = 0;
        return (isDense ? decimal.toDPD64(&narrow) : decimal.toSmallDecimal(&narrow)) != CORVANE_OVERFLOW &&
               store(narrow) == CORVANE_OK;
    }
    Decimal wide = decimal;
    if (isDense) {
        decimal.toDPD128(&wide);
    }
    return store(wide) == CORVANE_OK;
}

Corvane_Retcode GenericOutputConverter::writeDecimalFloat(const Decimal& decimal) const {
    if (!tryDecimalFloat(decimal)) {
        overflow(decimal);
    }
    return CORVANE_OK;
}

// ---- Failing

void GenericOutputConverter::overflow(std::string_view valueText) const {
    raise(ErrorCode::NumericOverflowWithValue, (ValueText() << valueText).c_str(), true);
}

void GenericOutputConverter::overflow(const Decimal& decimal) const {
    std::array<char, Decimal::SIMPLE_STRING_SIZE> text{};
    overflow(decimal.toSimpleString(text));
}

void GenericOutputConverter::overflow(const Digits& digits, const PackedTarget& target) const {
    ValueText text;
    text << (digits.negative ? "-." : ".") << digits.text << "E" << IntegerText(digits.point).view();
    raise(ErrorCode::NumericOverflowWithPrecision, text.c_str(), int{target.shape.precision}, int{target.shape.scale},
          true);
}

}  // namespace Corvane::Conversion
