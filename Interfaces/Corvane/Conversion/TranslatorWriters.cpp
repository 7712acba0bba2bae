// Putting values into the PARAMETERS part. A value that comes in pieces has the long header from the start, so that
// its length can grow in place:
//
//     | type code | F7 | length (4) | data so far |
#include <algorithm>

#include "Interfaces/Corvane/Conversion/ConversionContext.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace Corvane::Conversion {
namespace {

using Communication::Protocol::LengthIndicator;

constexpr std::uint32_t LONG_HEADER_SIZE = 6;

void setLongLength(unsigned char* field, std::uint32_t length) noexcept {
    LengthIndicator::write(field + 1, LONG_HEADER_SIZE - 1, length);
}

/// Returns the start of the field that was begun by a piece and is still the last of the row, or null.
unsigned char* continuableField(const Translator::ParametersPart& part) noexcept {
    const std::uint64_t size = std::uint64_t{LONG_HEADER_SIZE} + part.getLastFieldLength();
    if (part.getHeaderLength() != 0 || part.getLastFieldOffset() + size != part.getRowOffset()) {
        return nullptr;
    }
    unsigned char* const field = part.writePosition() - size;
    return field[1] == LengthIndicator::FOUR_BYTES ? field : nullptr;
}

// The value in the message of `catchBug189280`.
constexpr std::size_t SHOWN_BYTES = 200;

zemtc::string quotedStart(std::string_view value, zemtc::allocator& allocator) {
    const bool isCut = value.size() > SHOWN_BYTES;
    zemtc::string text("\"", allocator);
    // Half a character would make the formatter drop the whole text.
    text.append(value.data(), isCut ? support::UC::startOfCharacter(value, SHOWN_BYTES - 1) : value.size());
    text.append(isCut ? "\"..." : "\"");
    return text;
}

zemtc::string hexadecimalStart(std::string_view value, zemtc::allocator& allocator) {
    constexpr std::size_t BYTES_PER_LINE = 16;
    constexpr const char* DIGITS = zemtc::impl::hexCharTableLO();
    zemtc::string text(allocator);
    for (std::size_t i = 0; i < std::min(value.size(), SHOWN_BYTES); ++i) {
        const auto byte = static_cast<unsigned char>(value[i]);
        const char digits[] = {'\n', DIGITS[byte >> 4U], DIGITS[byte & 0xFU], '\0'};
        text.append(i % BYTES_PER_LINE == 0 ? digits : digits + 1);
    }
    text.append(value.size() > SHOWN_BYTES ? "..." : "");
    return text;
}

}  // namespace

Corvane_Retcode Translator::refusedByPart(const InputValue& input, Communication::Protocol::PI_Retcode result) const {
    if (result == Communication::Protocol::PI_BUFFER_FULL) {
        return CORVANE_BUFFER_FULL;
    }
    return m_family.openValueError == ErrorCode::ConversionToTypeFailed
               ? fieldError(input.item, ErrorCode::ConversionToTypeFailed, hosttype_tostr(input.hostType))
               : setUnknownConversionError(input.item, input.hostType);
}

bool Translator::reserve(InterfacesCommon::MemoryBuffer& buffer, std::size_t size, ConnectionItem& item) {
    try {
        buffer.resize(std::max<std::size_t>(size, 1));
        return true;
    } catch (const zemtc::bad_alloc& error) {
        error.mark_processed();
        item.error().addMemoryAllocationFailed();
        return false;
    }
}

Corvane_Retcode Translator::addBytes(const InputValue& input, TypeCode type, const void* bytes,
                                     std::size_t length) const {
    if (mustEncryptData()) [[unlikely]] {
        return addEncrypted(input, bytes, length);
    }
    return addBytesFrom(input, type, length, [bytes, length](unsigned char* target) {
        std::copy_n(static_cast<const unsigned char*>(bytes), length, target);
    });
}

Corvane_Retcode Translator::addNull(const InputValue& input, TypeCode type) const {
    return mustEncryptData() ? putEncryptedNullValue(input)
                             : addTypeCode(input, Communication::Protocol::nullFormOf(type));
}

/// Writes a value that is only its code, in clear.
Corvane_Retcode Translator::addTypeCode(const InputValue& input, TypeCode code) const {
    switch (input.part.addParameter(code, 0)) {
    case Communication::Protocol::PI_OK: input.part.closeValue(); return CORVANE_OK;
    case Communication::Protocol::PI_BUFFER_FULL: return CORVANE_BUFFER_FULL;
    default: return setUnknownConversionError(input.item, input.hostType);
    }
}

[[gnu::always_inline]] inline Corvane_Retcode Translator::placeText(const InputValue& input, const Cesu8Text& text,
                                                                    const Placement& placement) const {
    ParametersPart& part = input.part;
    if (mustEncryptData() || part.getHeaderLength() != 0) [[unlikely]] {
        return setUnknownConversionError(input.item, input.hostType);
    }
    if (text.size() > MAX_VALUE_LENGTH) [[unlikely]] {
        return fieldError(input.item, ErrorCode::PacketExhausted);
    }
    if (placement.continues) {
        return continueField(input, text, placement.choppedBlanks);
    }

    const bool standsIn = placement.standInBlank && text.size() == 0;
    const std::size_t length = standsIn ? 1 : text.size();
    if (const Corvane_Retcode result = openField(input, TypeCode::STRING, length, placement.piece);
        result != CORVANE_OK) {
        return result;
    }
    unsigned char* const target = part.valuePosition();
    if (standsIn) {
        *target = BLANK;
    } else {
        text.writeTo(target);
    }

    if (placement.piece) {
        part.setLastFieldOffset(part.getRowOffset());
        part.setLastFieldLength(static_cast<std::uint32_t>(length));
        part.setHeldBackBlanks(placement.choppedBlanks);
        part.setHoldsStandInBlank(standsIn);
    } else if (placement.checkTrailingBlank && text.size() != 0 && target[length - 1] == BLANK &&
               catchBug189280(input.item, {reinterpret_cast<const char*>(target), length}, text.isSevenBit())) {
        return CORVANE_NOT_OK;
    }
    part.closeValue();
    return CORVANE_OK;
}

Corvane_Retcode Translator::addCharacterData(const InputValue& input, const HostText& text,
                                             const Placement& placement) const {
    const TranslatorCall call(input.item, "GenericTranslator::addCharacterData");
    if (!text.isWide() && isSevenBit(text.data, text.length)) {
        return call.returns(placeText(input, Cesu8Text::unchanged(text, true), placement));
    }
    const std::optional<Cesu8Text> measured = Cesu8Text::measure(text);
    if (!measured || (placement.piece && text.endsInsideUnit())) [[unlikely]] {
        return call.returns(setUnknownConversionError(input.item, input.hostType));
    }
    return call.returns(placeText(input, *measured, placement));
}

Corvane_Retcode Translator::fastAddCharacterData(const InputValue& input, const HostText& text,
                                                 const Placement& placement) const {
    const TranslatorCall call(input.item, "Translator::fastAddCharacterData");
    return call.returns(placeText(input, Cesu8Text::unchanged(text), placement));
}

Corvane_Retcode Translator::fastAdd7BitData(const InputValue& input, const HostText& text,
                                            const Placement& placement) const {
    const TranslatorCall call(input.item, "Translator::fastAdd7BitData");
    return call.returns(fastAddCharacterData(input, text, placement));
}

Corvane_Retcode Translator::fastAddCESU8Data(const InputValue& input, const HostText& text,
                                             const Placement& placement) const {
    const TranslatorCall call(input.item, "Translator::fastAddCESU8Data");
    return call.returns(fastAddCharacterData(input, text, placement));
}

/// The blanks that earlier pieces ended in are due only now that more text follows, which also replaces a stand-in.
Corvane_Retcode Translator::continueField(const InputValue& input, const Cesu8Text& text,
                                          std::size_t choppedBlanks) const {
    ParametersPart& part = input.part;
    unsigned char* const field = continuableField(part);
    if (field == nullptr) {
        return setUnknownConversionError(input.item, input.hostType);
    }
    const std::uint64_t blanks = part.getHeldBackBlanks();
    if (text.size() == 0) {
        part.setHeldBackBlanks(blanks + choppedBlanks);
        return CORVANE_OK;
    }

    const std::uint32_t kept = part.holdsStandInBlank() ? 0 : part.getLastFieldLength();
    const std::uint32_t dataOffset = part.getLastFieldOffset() + LONG_HEADER_SIZE;
    const std::uint64_t length = kept + blanks + text.size();
    if (!part.hasRoom(dataOffset, length)) {
        return fieldError(input.item, ErrorCode::ConversionToTypeFailed, hosttype_tostr(input.hostType));
    }
    text.writeTo(std::fill_n(field + LONG_HEADER_SIZE + kept, blanks, BLANK));
    setLongLength(field, static_cast<std::uint32_t>(length));
    part.setLastFieldLength(static_cast<std::uint32_t>(length));
    part.setRowOffset(dataOffset + static_cast<std::uint32_t>(length));
    part.setHeldBackBlanks(choppedBlanks);
    part.setHoldsStandInBlank(false);
    return CORVANE_OK;
}

Corvane_Retcode Translator::addBinaryPiece(const InputValue& input, TypeCode type, const HostText& piece) const {
    ParametersPart& part = input.part;
    if (mustEncryptData()) {
        return setUnknownConversionError(input.item, input.hostType);
    }
    const std::uint32_t kept = part.getDataLength();
    if (part.getHeaderLength() == 0) {
        if (const Corvane_Retcode result = openField(input, type, piece.length, true); result != CORVANE_OK) {
            return result;
        }
    } else if (part.getHeaderLength() == LONG_HEADER_SIZE &&
               part.hasRoom(std::uint64_t{part.getRowOffset()} + LONG_HEADER_SIZE + kept, piece.length)) {
        part.setDataLength(kept + static_cast<std::uint32_t>(piece.length));
        setLongLength(part.writePosition(), part.getDataLength());
    } else {
        return fieldError(input.item, ErrorCode::ConversionToTypeFailed, hosttype_tostr(input.hostType));
    }
    std::copy_n(piece.data, piece.length, part.valuePosition() + kept);
    return CORVANE_OK;
}

/// For a value that ends in a blank. That must not happen where blanks are chopped, and is then reported with all that
/// may explain it. Returns whether it was.
bool Translator::catchBug189280(ConnectionItem& item, std::string_view written, bool sevenBit) const {
    const ConnectionSettings& connection = settings();
    if (!connection.zulmPropertiesSet && !connection.chopBlanksInput && !getChopBlanksOnInput()) {
        return false;
    }
    const ConnectionTimes times = m_context.connectionTimes();
    const auto timeText = [](const InterfacesCommon::trace_ts& time) {
        return time.valid ? time.text() : decltype(time.text()){};
    };
    const auto property = [this](const char* key) {
        const char* const value = m_context.connectProperties().getProperty(key, nullptr, false);
        return value != nullptr ? value : "null";
    };
    item.error().setRuntimeError(
        item, ErrorCode::TrailingBlankNotChopped, connection.zulmPropertiesSet, nameOf(connection.sqlMode),
        connection.setSQLModeCount, connection.chopBlanksInput, getChopBlanksOnInput(), connection.initCount,
        timeText(times.initialConnect).data(), timeText(times.lastConnect).data(), timeText(times.disconnect).data(),
        timeText(times.lastCommunicationError).data(), connection.dataFormatVersion, property("dataFormatSupport"),
        property("sqlMode"), property("chopBlanksInput"), sevenBit, m_index, written.size(),
        quotedStart(written, item.getAllocator()).c_str(), hexadecimalStart(written, item.getAllocator()).c_str());
    return true;
}

}  // namespace Corvane::Conversion
