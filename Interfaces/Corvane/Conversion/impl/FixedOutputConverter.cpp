// FIXED8, FIXED12 and FIXED16: integers that hold a number times ten to the power of the column's scale.
#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "Interfaces/Corvane/Conversion/impl/UsualPair.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {

Corvane_Retcode writeFixedPoint(const GenericOutputConverter& out, std::int64_t unscaled, std::size_t scale) {
    const std::size_t digits = std::max(zemtc::impl::countDecimalDigits(zemtc::impl::magnitudeOf(unscaled)), scale + 1);
    const auto print = [unscaled, scale](char* end) {
        std::uint64_t rest = zemtc::impl::magnitudeOf(unscaled);
        for (std::size_t place = 0; place < scale; ++place, rest /= 10) {
            *--end = static_cast<char>('0' + rest % 10);
        }
        if (scale > 0) {
            *--end = '.';
        }
        end = zemtc::impl::writeDecimalBackward(end, rest);
        if (unscaled < 0) {
            end[-1] = '-';
        }
    };
    return out.writePrinted<Fixed16::STRING_SIZE>((unscaled < 0 ? 1 : 0) + digits + (scale > 0 ? 1 : 0), print,
                                                  /*zeroIfRoom=*/true);
}

namespace {

constexpr int MAX_FIXED8_SCALE = 18;

class FixedValue {
public:
    FixedValue(const GenericOutputConverter& out, TypeCode type, const DatabaseValue& value, std::uint32_t offset)
        : m_out(out), m_scale(out.column().fraction == NO_SCALE ? 0 : out.column().fraction) {
        if (type == TypeCode::FIXED8) {
            m_value.fromFixed8({out.read<std::int64_t>(value, offset)});
            m_precision = MAX_FIXED8_SCALE;
        } else if (type == TypeCode::FIXED12) {
            Fixed12 narrow;
            std::memcpy(narrow.bytes.data(), out.bytesOf(value, offset, sizeof narrow), sizeof narrow);
            m_value.fromFixed12(narrow);
            m_precision = 28;
        } else {
            m_value = Fixed16(static_cast<Fixed16::Integer>(out.read<Magnitude>(value, offset)));
        }
    }

    Corvane_Retcode write() const {
        switch (m_out.kind()) {
        case HostKind::Text: return writeText();
        case HostKind::Signed:
        case HostKind::Unsigned: return isFixed8() ? writeQuotient() : writeInteger();
        case HostKind::Floating:
            return m_out.hostType() == CORVANE_HOSTTYPE_DOUBLE ? writeFloating<double>() : writeFloating<float>();
        default: break;
        }
        if (m_out.hostType() == CORVANE_HOSTTYPE_NUMERIC) {
            return writeNumeric();
        }
        return HostTypes::DECIMAL_FLOAT.contains(m_out.hostType()) ? writeDecimalFloat() : writePacked();
    }

private:
    bool isFixed8() const noexcept { return m_precision == MAX_FIXED8_SCALE; }
    std::int64_t narrowValue() const noexcept { return static_cast<std::int64_t>(m_value.unscaled()); }

    /// Returns ten to the power of a FIXED8's scale. The indicator gets the host's size, even if the conversion fails.
    std::int64_t startDivision() const {
        m_out.indicator() = m_out.info().size;
        require(m_scale >= 0 && m_scale <= MAX_FIXED8_SCALE);
        return static_cast<std::int64_t>(POWERS_OF_TEN[static_cast<std::size_t>(m_scale)]);
    }

    void require(bool condition) const {
        if (!condition) {
            m_out.fail(ErrorCode::ConversionFailed);
        }
    }

    [[noreturn]] void throwOverflow() const {
        std::array<char, 41> text{};
        require(m_value.toString(text, nullptr, /*terminate=*/true, m_scale) == CORVANE_OK);
        m_out.overflow(std::string_view(text.data()));
    }

    Corvane_Retcode writeText() const {
        require(Fixed16::isValidScale(m_scale));
        if (isFixed8() || m_value.fitsWidth(sizeof(std::int64_t))) {
            return writeFixedPoint(m_out, narrowValue(), static_cast<std::size_t>(m_scale));
        }
        std::array<char, Fixed16::STRING_SIZE> text;  // NOLINT(*-member-init): filled next
        std::int64_t length = 0;
        m_value.toString(text, &length, /*terminate=*/false, m_scale);
        return m_out.writeText({text.data(), static_cast<std::size_t>(length)}, /*zeroIfRoom=*/true);
    }

    /// A negative fraction passes into an unsigned host, as 0.
    Corvane_Retcode writeQuotient() const {
        const std::int64_t divisor = startDivision();
        if (!m_out.tryInteger(m_value.isNegative(), zemtc::impl::magnitudeOf(narrowValue() / divisor))) {
            throwOverflow();
        }
        return narrowValue() % divisor == 0 ? CORVANE_OK : CORVANE_DATA_TRUNC;
    }

    Corvane_Retcode writeInteger() const {
        const bool hasWrongSign = m_value.isNegative() && m_out.kind() == HostKind::Unsigned;
        const std::optional<Magnitude> whole =
            scaleByPowerOfTen(m_value.magnitude(), -std::int64_t{m_scale}, Magnitude{1} << 64U);
        if (hasWrongSign || !whole || !m_out.tryInteger(m_value.isNegative(), static_cast<std::uint64_t>(*whole))) {
            throwOverflow();
        }
        const bool isExact = m_scale <= 0 || scaleByPowerOfTen(*whole, m_scale, ~Magnitude{0}) == m_value.magnitude();
        return isExact ? CORVANE_OK : CORVANE_DATA_TRUNC;
    }

    template <class Float>
    Corvane_Retcode writeFloating() const {
        if (isFixed8()) {
            return m_out.store(static_cast<Float>(narrowValue()) / static_cast<Float>(startDivision()));
        }
        require(Fixed16::isValidScale(m_scale));
        Float number = 0;
        if (m_value.to(number, m_scale) != CORVANE_OK) {
            throwOverflow();
        }
        return m_out.store(number);
    }

    Corvane_Retcode writeNumeric() const {
        const bool isAsked = PackedDescriptor::isCode(m_out.indicator());
        const int scale = isAsked ? static_cast<std::int8_t>(PackedDescriptor::of(m_out.indicator()).scale) : m_scale;
        m_out.indicator() = sizeof(SQL_NUMERIC_STRUCT);
        require(scale >= INT8_MIN && scale <= INT8_MAX);
        const std::optional<Magnitude> magnitude = scaleByPowerOfTen(m_value.magnitude(), std::int64_t{scale} - m_scale,
                                                                     scale > m_scale ? SIGNED_LIMIT : ~Magnitude{0});
        if (!magnitude) {
            throwOverflow();
        }
        SQL_NUMERIC_STRUCT numeric{
            .precision = m_precision, .scale = static_cast<std::int8_t>(scale), .sign = 0, .val = {}};
        SQLNumeric::store(numeric, m_value.isNegative(), *magnitude);
        return m_out.store(numeric);
    }

    Corvane_Retcode writeDecimalFloat() const {
        Decimal decimal;
        require(m_out.hasDecimalFloatLength() && m_value.to(decimal, m_scale) == CORVANE_OK);
        if (!m_out.tryDecimalFloat(decimal)) {
            throwOverflow();
        }
        return CORVANE_OK;
    }

    Corvane_Retcode writePacked() const {
        const DigitText all(m_value.magnitude());
        Digits digits{m_value.isNegative(), all.view(), std::ssize(all.view()) - m_scale};
        while (digits.point > 0 && std::ssize(digits.text) > digits.point && digits.text.back() == '0') {
            digits.text.remove_suffix(1);
        }
        return m_out.translateDecimalOutputData(digits, m_out.checkIndicatorAndLength(/*checksPackedLength=*/true));
    }

    const GenericOutputConverter& m_out;
    const int m_scale;
    Fixed16 m_value;
    std::uint8_t m_precision = MAX_PRECISION;
};

}  // namespace

Corvane_Retcode convertFixed(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                             const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    if (options.hasWireHeader && out.read<std::uint8_t>(value) == MARKER_NullValue) {
        return out.writeNull();
    }
    return FixedValue(out, type, value, options.hasWireHeader ? 1 : 0).write();
}

template ConverterFunction convertPair<convertFixed, TypeCode::FIXED8, CORVANE_HOSTTYPE_ASCII>;

}  // namespace Corvane::Conversion
