// Character and binary values. Both can be read in pieces, each from the position at which the last has ended.
#include <array>

#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/HostUnits.hpp"
#include "Interfaces/Corvane/Conversion/impl/StringTypeCodeTraits.hpp"
#include "Interfaces/Corvane/Conversion/impl/UsualPair.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {
namespace {

using PaddedDigits = std::array<unsigned char, 128>;

/// An ALPHANUM value begins with a byte whose top bit says that digits follow, to be padded to the width in its others.
ByteSpan alphanumText(ByteSpan value, PaddedDigits& padded) noexcept {
    if (value.empty()) {
        return value;
    }
    const ByteSpan text = value.subspan(1);
    const std::size_t width = value[0] >= 0x80 ? value[0] & 0x7FU : 0;
    if (width <= text.size()) {
        return text;
    }
    std::copy(text.begin(), text.end(), std::fill_n(padded.begin(), width - text.size(), '0'));
    return {padded.data(), width};
}

/// Copies a text of one to two `Block`s as its first and its last, unless it has more than ASCII characters.
template <class Block>
bool copyEndsIfSevenBit(ByteSpan text, unsigned char* target) noexcept {
    const std::size_t lastStart = text.size() - sizeof(Block);
    const auto first = zemtc::impl::loadLittleEndian<Block>(text.data());
    const auto last = zemtc::impl::loadLittleEndian<Block>(text.data() + lastStart);
    if (((first | last) & static_cast<Block>(Magnitude{TOP_BITS} << 64U | TOP_BITS)) != 0) {
        return false;
    }
    zemtc::impl::storeLittleEndian(target, first);
    zemtc::impl::storeLittleEndian(target + lastStart, last);
    return true;
}

/// Most texts are short, and for those a call of `memcpy` costs more than the copy. The text is not empty.
bool copyIfSevenBit(ByteSpan text, unsigned char* target) noexcept {
    if (text.size() > 32) {
        return isSevenBit(text.data(), text.size()) && std::memcpy(target, text.data(), text.size()) != nullptr;
    }
    if (text.size() >= 8) {
        return text.size() > 16 ? copyEndsIfSevenBit<Magnitude>(text, target)
                                : copyEndsIfSevenBit<std::uint64_t>(text, target);
    }
    if (text.size() >= 4) {
        return copyEndsIfSevenBit<std::uint32_t>(text, target);
    }
    return text.size() >= 2 ? copyEndsIfSevenBit<std::uint16_t>(text, target)
                            : copyEndsIfSevenBit<std::uint8_t>(text, target);
}

/// The usual text is ASCII and fits, and all hosts of single bytes take it as it is. Returns false, and writes nothing,
/// for any other.
bool tryPlainCopy(const GenericOutputConverter& out, ByteSpan text) {
    const bool terminate = out.options().terminate;
    const long long size = std::ssize(text);
    if (!HostTypes::NARROW_TEXT.contains(out.hostType()) || size == 0 ||
        size + (terminate ? 1 : 0) > out.host().length) {
        return false;
    }
    unsigned char* const target = out.buffer(size);
    if (!copyIfSevenBit(text, target)) {
        return false;
    }
    if (terminate) {
        target[size] = 0;
    }
    out.indicator() = size;
    if (out.hostType() != CORVANE_HOSTTYPE_ASCII) {
        out.host().sourceConsumed = size;
    }
    return true;
}

Corvane_Retcode writeWhole(const GenericOutputConverter& out, ByteSpan text) {
    return tryPlainCopy(out, text) ? CORVANE_OK : writeCharacters(out, text);
}

/// The rest of a text, from the position that the options ask for.
Corvane_Retcode writeRest(const GenericOutputConverter& out, ByteSpan text) {
    long long position = out.options().startPosition;
    text = advanceStringValueToPosition(out, text, position);
    if (out.options().chopBlanks) {
        text = withoutTrailingBlanks(text);
    }
    if (text.empty()) {
        return CORVANE_NO_DATA_FOUND;
    }
    const Corvane_Retcode result = writeWhole(out, text);
    if (long long& consumed = out.host().sourceConsumed; consumed >= 0) {
        consumed += position - out.options().startPosition;
    }
    return result;
}

Corvane_Retcode writeString(const GenericOutputConverter& out, ByteSpan text) {
    if (out.kind() != HostKind::Text && out.kind() != HostKind::Binary) {
        return writeParsed(out, {reinterpret_cast<const char*>(text.data()), text.size()});
    }
    if (out.options().startPosition > 1) {
        return writeRest(out, text);
    }
    return writeWhole(out, out.options().chopBlanks ? withoutTrailingBlanks(text) : text);
}

/// Only whole pairs of digits are written.
Corvane_Retcode writeHexadecimal(const GenericOutputConverter& out, ByteSpan bytes) {
    return withUnitOf(out.info().encoding, [&]<class Unit>(Unit) {
        constexpr auto UNIT = static_cast<long long>(Unit::size);
        const bool terminate = out.options().terminate;
        const long long room = out.bufferLength() - (terminate ? UNIT : 0);
        const long long count = std::clamp<long long>(room / (2 * UNIT), 0, std::ssize(bytes));
        out.indicator() = 2 * UNIT * std::ssize(bytes);
        out.host().sourceConsumed = count;
        if (room < 0) {
            return CORVANE_DATA_TRUNC;
        }

        const char* const digits = zemtc::impl::hexCharTable(true);
        unsigned char* target = out.buffer(count + (terminate ? 1 : 0));
        for (const unsigned char byte : bytes.first(static_cast<std::size_t>(count))) {
            Unit::store(target, static_cast<unsigned char>(digits[byte >> 4U]));
            Unit::store(target + UNIT, static_cast<unsigned char>(digits[byte & 0xFU]));
            target += 2 * UNIT;
        }
        if (terminate) {
            Unit::store(target, 0);
        }
        return count < std::ssize(bytes) ? CORVANE_DATA_TRUNC : CORVANE_OK;
    });
}

}  // namespace

Corvane_Retcode convertString(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                              const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    const std::optional<ByteSpan> bytes = readVariableValue(out, value);
    if (!bytes) {
        return out.writeNull();
    }
    if (type != TypeCode::ALPHANUM) {
        return writeString(out, *bytes);
    }

    PaddedDigits padded{};
    const ByteSpan text = alphanumText(*bytes, padded);
    const bool isAscii = HostTypes::NARROW_TEXT.contains(hostType) && isSevenBit(text.data(), text.size());
    return writeString(isAscii ? GenericOutputConverter(CORVANE_HOSTTYPE_ASCII, host, options) : out, text);
}

Corvane_Retcode convertBinary(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                              const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    std::optional<ByteSpan> bytes = readVariableValue(out, value);
    if (!bytes) {
        return out.writeNull();
    }
    // A structure that is read as UCS-2 is text in that encoding already.
    const bool isWideText = type == TypeCode::TAVECSTRUCT && HostTypes::WIDE_TEXT.contains(hostType);
    const bool endsInData =
        isWideText || out.column().isShape || type == TypeCode::REAL_VECTOR || type == TypeCode::HALF_VECTOR;
    if (options.chopBlanks && !endsInData) {
        bytes = withoutTrailingBlanks(*bytes);
    }
    if (options.startPosition > 1) {
        if (options.startPosition > std::ssize(*bytes)) {
            return CORVANE_NO_DATA_FOUND;
        }
        bytes = bytes->subspan(static_cast<std::size_t>(options.startPosition - 1));
    }

    if (out.kind() == HostKind::Text && !isWideText) {
        return writeHexadecimal(out, *bytes);
    }
    const std::size_t copied = copyRaw(out, *bytes);
    host.sourceConsumed = static_cast<long long>(copied);
    return copied < bytes->size() ? CORVANE_DATA_TRUNC : CORVANE_OK;
}

template ConverterFunction convertPair<convertString, TypeCode::NVARCHAR, CORVANE_HOSTTYPE_UTF8>;

}  // namespace Corvane::Conversion
