#include "Interfaces/Corvane/Text/Legacy/Encoding.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Text/Legacy/UcsRoutines.hpp"
#include "Interfaces/Corvane/Text/Legacy/Utf8Routines.hpp"
#include "zemt/impl/code_unit.hpp"

namespace support::legacy {
namespace {

using namespace zemtc::UC::impl;

template <class Unit>
constexpr t_sp77charConst character(std::uint32_t value) {
    t_sp77charConst result{Unit::size, {}};
    for (std::size_t i = 0; i < Unit::size; ++i, value >>= 8) {
        result.bytes[Unit::order == std::endian::little ? i : Unit::size - 1 - i] = static_cast<std::uint8_t>(value);
    }
    return result;
}

template <class Unit>
constexpr CharacterTable characterTable(t_sp77charConst byteOrderMark = character<Unit>(0xFEFF)) {
    return {byteOrderMark,         character<Unit>(0),   character<Unit>('\n'),
            character<Unit>('\r'), character<Unit>(' '), character<Unit>(0x1A)};
}

constexpr CharacterTable charTableAscii = characterTable<Byte>({0, {}});
constexpr CharacterTable charTableUTF8 = characterTable<Byte>({3, {0xEF, 0xBB, 0xBF}});
constexpr CharacterTable charTableUCS2 = characterTable<Big16>();
constexpr CharacterTable charTableUCS2Swapped = characterTable<Little16>();
constexpr CharacterTable charTableUCS4 = characterTable<Big32>();
constexpr CharacterTable charTableUCS4Swapped = characterTable<Little32>();

template <class Unit>
bool copyUnits(std::uint8_t*& position, std::size_t& room, const char* text, std::size_t length) noexcept {
    const std::size_t count = std::min(length, room / Unit::size);
    for (std::size_t i = 0; i < count; ++i) {
        Unit::store(position + i * Unit::size, static_cast<unsigned char>(text[i]));
    }
    position += count * Unit::size;
    room -= count * Unit::size;
    return count == 0 && length != 0;
}

template <std::size_t UnitSize>
bool wholeUnits(const void* /*text*/, std::size_t length, std::size_t& completeLength) noexcept {
    completeLength = length - length % UnitSize;
    return completeLength != length;
}

void fillBytes(std::uint8_t*& position, std::size_t& room, std::size_t count, char byte) noexcept {
    count = std::min(count, room);
    position = std::fill_n(position, count, static_cast<std::uint8_t>(byte));
    room -= count;
}

template <auto Fill, std::endian Order>
void fillUnits(std::uint8_t*& position, std::size_t& room, std::size_t count, char byte) noexcept {
    Fill(position, room, count, byte, Order);
}

bool sp77_AsciiStringInfo(const void* text, std::size_t length, bool /*lengthInBytes*/, UC::StringInfo& info) noexcept {
    info = {};
    if (text != nullptr) {
        info.bytes = info.characters = bytesBeforeZero(text, length);
        info.terminated = info.bytes < length;
    }
    return false;
}

using enum std::endian;

}  // namespace

const EncodingClass sp77EncodingClass = {"sp77_Encoding"};

// clang-format off
const tsp77encoding encodingAscii = {
    &sp77EncodingClass, "encodingAscii", 0,
    copyUnits<Byte>, sp77_AsciiStringInfo, wholeUnits<1>, fillBytes,
    1, 1, &charTableAscii};
const tsp77encoding encodingUCS2 = {
    &sp77EncodingClass, "encodingUCS2", 20,
    copyUnits<Big16>, sp81UCS2StringInfo, wholeUnits<2>, fillUnits<sp81UCS2FillString, big>,
    2, 2, &charTableUCS2};
const tsp77encoding encodingUCS2Swapped = {
    &sp77EncodingClass, "encodingUCS2Swapped", 19,
    copyUnits<Little16>, sp81UCS2StringInfo, wholeUnits<2>, fillUnits<sp81UCS2FillString, little>,
    2, 2, &charTableUCS2Swapped};
const tsp77encoding encodingUTF8 = {
    &sp77EncodingClass, "encodingUTF8", 22,
    sp83UTF8fromASCII, sp83UTF8StringInfo, sp83UTF8StringComplete, fillBytes,
    0, 1, &charTableUTF8};
const tsp77encoding encodingUCS4 = {
    &sp77EncodingClass, "encodingUCS4", 23,
    copyUnits<Big32>, sp81UCS4StringInfo, wholeUnits<4>, fillUnits<sp81UCS4FillString, big>,
    4, 4, &charTableUCS4};
const tsp77encoding encodingUCS4Swapped = {
    &sp77EncodingClass, "encodingUCS4Swapped", 24,
    copyUnits<Little32>, sp81UCS4StringInfo, wholeUnits<4>, fillUnits<sp81UCS4FillString, little>,
    4, 4, &charTableUCS4Swapped};
const tsp77encoding encodingCESU8 = {
    &sp77EncodingClass, "encodingCESU8", 25,
    sp83UTF8fromASCII, sp83CESU8StringInfo, sp83UTF8StringComplete, fillBytes,
    0, 1, &charTableUTF8};
// clang-format on

const tsp77encoding* get_legacy_encoding(UC::char_encoding encoding) noexcept {
    switch (encoding) {
    case UC::Ascii: return sp77encodingAscii;
    case UC::UCS2: return sp77encodingUCS2;
    case UC::UCS2Swapped: return sp77encodingUCS2Swapped;
    case UC::UTF8: return sp77encodingUTF8;
    case UC::CESU8: return sp77encodingCESU8;
    case UC::UCS4: return sp77encodingUCS4;
    case UC::UCS4Swapped: return sp77encodingUCS4Swapped;
    }
    return nullptr;
}

bool sp77charIsEqual(const t_sp77charConst& character, const void* data, std::size_t length) noexcept {
    return length >= character.byteCount &&
           std::equal(character.bytes, character.bytes + character.byteCount, static_cast<const std::uint8_t*>(data));
}

std::size_t sp77charMove(void* destination, std::size_t length, const t_sp77charConst& character) noexcept {
    if (character.byteCount > length) {
        return 0;
    }
    std::copy_n(character.bytes, character.byteCount, static_cast<std::uint8_t*>(destination));
    return character.byteCount;
}

}  // namespace support::legacy
