// What all output converters share: the writers into the application's variable, and the ways to fail.
#pragma once

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <string_view>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"
#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"
#include "Interfaces/Corvane/Conversion/HostTypes.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/raise.hpp"

namespace Corvane::Conversion {

/// A piece of an ASCII text, and the zeros that follow it. A server's scale can ask for tens of thousands of them.
struct TextRun {
    std::string_view characters;
    std::int64_t zeros = 0;
};

/// The number 0.DIGITS times 10^`point`. The digits are characters, and may begin and end with zeros.
struct Digits {
    bool isZero() const noexcept { return text.find_first_not_of('0') == std::string_view::npos; }

    bool negative;
    std::string_view text;
    std::int64_t point;
};

/// Where a packed decimal goes.
struct PackedTarget {
    bool holds(const Digits& digits) const noexcept {
        return digits.point <= shape.precision - shape.scale || digits.isZero();
    }

    PackedDescriptor shape;
    long long byteLength;  ///< What is cleared; at least the shape's bytes.
};

/// One value on its way into a host variable, which may lie at any address. Every failure throws
/// `OutputConversionException`; so does a null variable, when a byte would be written to it.
class GenericOutputConverter {
public:
    GenericOutputConverter(Corvane_HostType hostType, HostValue& host, const ConversionOptions& options) noexcept
        : m_info(hostTypeInfo(hostType)), m_host(host), m_options(options) {}

    Corvane_HostType hostType() const noexcept { return m_info.type; }
    HostKind kind() const noexcept { return m_info.kind; }
    const HostTypeInfo& info() const noexcept { return m_info; }
    HostValue& host() const noexcept { return m_host; }
    const ConversionOptions& options() const noexcept { return m_options; }
    long long& indicator() const noexcept { return *m_host.lengthIndicator; }

    /// Without a description, the column has no fixed scale.
    ColumnInfo column() const noexcept {
        return m_options.columnInfo != nullptr ? *m_options.columnInfo : ColumnInfo{0, NO_SCALE};
    }
    /// The bytes of a text or binary buffer; never negative.
    long long bufferLength() const noexcept { return std::max(m_host.length, 0LL); }
    /// The bytes of one character of a text host.
    long long unitSize() const noexcept;

    // ---- Reading

    /// Returns the `count` bytes at `offset` of a value, and fails if they aren't all there.
    const unsigned char* bytesOf(const DatabaseValue& value, std::uint64_t offset, std::uint64_t count) const {
        if (offset + count > value.size) [[unlikely]] {
            fail(ErrorCode::ConversionFailed);
        }
        return value.data + offset;
    }
    template <class Number>
    Number read(const DatabaseValue& value, std::uint32_t offset = 0) const {
        return zemtc::impl::loadLittleEndian<Number>(bytesOf(value, offset, sizeof(Number)));
    }

    // ---- Writing. Each sets the indicator, and returns the result of the conversion.

    /// Returns the host's buffer, to write `count` bytes into.
    unsigned char* buffer(long long count) const {
        if (m_host.data == nullptr && count > 0) [[unlikely]] {
            failForColumn(ErrorCode::NullParameterPointer);
        }
        return static_cast<unsigned char*>(m_host.data);
    }

    Corvane_Retcode writeNull() const noexcept {
        indicator() = CORVANE_NULL_DATA;
        return CORVANE_OK;
    }

    /// For a host of the value's size.
    template <class Value>
    Corvane_Retcode store(const Value& value) const {
        std::memcpy(buffer(sizeof value), &value, sizeof value);
        indicator() = sizeof value;
        return CORVANE_OK;
    }
    /// The same for a structure without gaps, field by field: to copy one that has just been filled stalls the
    /// processor.
    template <class... Fields>
    Corvane_Retcode storeFields(Fields... fields) const {
        constexpr long long SIZE = (sizeof(Fields) + ...);
        unsigned char* target = buffer(SIZE);
        ((std::memcpy(target, &fields, sizeof fields), target += sizeof fields), ...);
        indicator() = SIZE;
        return CORVANE_OK;
    }

    /// Writes as much of the text as fits, a unit for each character. With `zeroIfRoom` a zero unit follows it even
    /// without the option `terminate`.
    Corvane_Retcode writeText(std::initializer_list<TextRun> text, bool zeroIfRoom = false) const;
    Corvane_Retcode writeText(std::string_view text, bool zeroIfRoom = false) const;
    /// The same for a text of `length` characters, at most `MaxLength`, that `print(char* end)` writes backwards. It
    /// goes straight into a buffer of single bytes that holds it.
    template <std::size_t MaxLength, class Print>
    Corvane_Retcode writePrinted(std::size_t length, Print print, bool zeroIfRoom = false) const {
        const auto size = static_cast<long long>(length);
        if (!HostTypes::NARROW_TEXT.contains(hostType()) || size >= m_host.length) {
            return writeCopyOfPrinted<MaxLength>(*this, length, print, zeroIfRoom);
        }
        char* const end = reinterpret_cast<char*>(buffer(1)) + length;
        print(end);
        if (m_options.terminate || zeroIfRoom) {
            *end = '\0';
        }
        indicator() = size;
        return CORVANE_OK;
    }
    /// Writes a character as the unit with this index, for which the caller has made sure of the room.
    void putUnit(long long index, char character) const;

    /// Returns false, and writes nothing, when the integer host can't hold the number.
    bool tryInteger(bool negative, std::uint64_t magnitude) const {
        if (magnitude > (negative ? lowestMagnitude() : highest())) {
            return false;
        }
        storeInteger(negative ? 0 - magnitude : magnitude);
        return true;
    }
    /// A number beyond the host's range overflows, or with the option `clampIntegers` becomes the nearest in it.
    Corvane_Retcode writeInteger(std::int64_t value) const {
        const auto lowest = static_cast<std::int64_t>(0 - lowestMagnitude());
        const bool fits = value >= lowest && value <= static_cast<std::int64_t>(highest() & INT64_MAX);
        return fits ? storeInteger(static_cast<std::uint64_t>(value)) : writeOutOfRange(value);
    }
    // The range of an integer host.
    std::uint64_t highest() const noexcept {
        return UINT64_MAX >> (64 - 8 * m_info.size + (kind() == HostKind::Signed ? 1 : 0));
    }
    std::uint64_t lowestMagnitude() const noexcept { return kind() == HostKind::Signed ? highest() + 1 : 0; }

    /// Finds the shape of a DECIMAL host in its length or else in its indicator. The PACKED hosts have a shape of their
    /// own; with `checksPackedLength` their buffer must hold it, and a shape in their length overrides it.
    PackedTarget checkIndicatorAndLength(bool checksPackedLength) const;
    /// Writes a packed decimal. Digits after the scale are cut, which is reported unless `ignoresDroppedDigits`.
    Corvane_Retcode translateDecimalOutputData(const Digits& digits, const PackedTarget& target,
                                               bool ignoresDroppedDigits = false) const;

    /// Whether a decimal float host has 8 bytes, or 16 and more.
    bool hasDecimalFloatLength() const noexcept { return m_host.length == 8 || m_host.length >= 16; }
    /// Fails for any other length. Returns false, and writes nothing, when the number is too large for 8 bytes.
    bool tryDecimalFloat(const Decimal& decimal) const;
    /// The same, where such a number overflows with its own text.
    Corvane_Retcode writeDecimalFloat(const Decimal& decimal) const;

    // ---- Failing

    /// With the arguments of one of the exception's constructors.
    template <class... Arguments>
    [[noreturn, gnu::always_inline]] void raise(ErrorCode code, Arguments... arguments) const {
        raiseWith(m_options, code, arguments...);
    }
    /// For a message that names the two types.
    [[noreturn, gnu::always_inline]] void fail(ErrorCode code) const { raise(code, false); }
    /// For one that names only the column.
    [[noreturn, gnu::always_inline]] void failForColumn(ErrorCode code) const { raise(code, true); }
    [[noreturn]] void overflow(std::string_view valueText) const;
    [[noreturn]] void overflow(const Decimal& decimal) const;
    [[noreturn]] void overflow(const Digits& digits, const PackedTarget& target) const;

private:
    // These two are static, so that a converter which only may come here keeps its object in registers.
    template <class... Arguments>
    [[noreturn, gnu::cold, gnu::noinline]] static void raiseWith(const ConversionOptions& options, ErrorCode code,
                                                                 Arguments... arguments) {
        zemtc::tThrow(OutputConversionException(__FILE__, __LINE__, code, options, arguments...));
    }
    template <std::size_t MaxLength, class Print>
    [[gnu::noinline]] static Corvane_Retcode writeCopyOfPrinted(GenericOutputConverter out, std::size_t length,
                                                                Print print, bool zeroIfRoom) {
        char text[MaxLength];
        print(text + length);
        return out.writeText({text, length}, zeroIfRoom);
    }

    /// Stores as many low bits as the integer host has.
    Corvane_Retcode storeInteger(std::uint64_t bits) const {
        switch (m_info.size) {
        case 1: return store(static_cast<std::uint8_t>(bits));
        case 2: return store(static_cast<std::uint16_t>(bits));
        case 4: return store(static_cast<std::uint32_t>(bits));
        default: return store(bits);
        }
    }
    Corvane_Retcode writeOutOfRange(std::int64_t value) const;

    const HostTypeInfo& m_info;
    HostValue& m_host;
    const ConversionOptions& m_options;
};

/// The decimal text of an integer.
class IntegerText {
public:
    explicit IntegerText(std::int64_t value) noexcept;

    /// Lives as long as this object.
    std::string_view view() const noexcept { return {m_text, m_length}; }

private:
    char m_text[sizeof "-9223372036854775808"];
    std::size_t m_length;
};

}  // namespace Corvane::Conversion
