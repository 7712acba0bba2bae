#include "Interfaces/Corvane/Text/Legacy/Converter.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Text/Legacy/UcsRoutines.hpp"
#include "Interfaces/Corvane/Text/Legacy/Utf8Routines.hpp"

namespace support::legacy {
namespace {

using enum ConversionResult;
using CodePage = const tsp81_CodePage*;

constexpr std::endian BE = std::endian::big;
constexpr std::endian LE = std::endian::little;

/// Copies, and moves a cut back to the end of a character of `Encoding`.
template <const tsp77encoding& Encoding>
Conversion same(Target target, Source source, CodePage /*codePage*/) noexcept {
    const bool fits = source.size() <= target.size();
    std::size_t count = source.size();
    if (!fits) {
        Encoding.stringComplete(source.data(), target.size(), count);
    }
    std::copy_n(source.data(), count, target.data());
    return {fits ? Ok : TargetExhausted, count, count};
}

/// A converter that has no use for a code page, with its further arguments.
template <auto Convert, auto... Arguments>
Conversion by(Target target, Source source, CodePage /*codePage*/) noexcept {
    return Convert(target, source, Arguments...);
}

template <auto Widen, std::size_t UnitSize, std::endian Order>
Conversion widened(Target target, Source source, CodePage codePage) noexcept {
    const std::size_t units = Widen(target, source, Order, codePage);
    return {units < source.size() ? TargetExhausted : Ok, units, units * UnitSize};
}

template <std::endian Order>
Conversion ucs2ToAscii(Target target, Source source, CodePage codePage) noexcept {
    return sp81AnyUCS2toASCII(target, source, Order, codePage);
}

template <auto Convert>
Conversion replacing(Target target, Source source, CodePage codePage) noexcept {
    std::size_t replaced = 0;
    return Convert(target, source, '?', replaced, codePage);
}

template <ConversionResult Reason>
Conversion refused(Target /*target*/, Source /*source*/, CodePage /*codePage*/) noexcept {
    return {Reason};
}

/// The type numbers of the descriptors, in the order of rows and columns.
constexpr std::uint32_t TYPE_NUMBERS[] = {0, 20, 19, 22, 23, 24, 25};
constexpr std::size_t ENCODING_COUNT = std::size(TYPE_NUMBERS);

// A row for each source. In each row the targets are: ASCII; UCS-2 BE, LE; UTF-8; UCS-4 BE, LE; CESU-8.
// clang-format off
constexpr sp78Converter MATRIX[ENCODING_COUNT][ENCODING_COUNT] = {
    {   // ASCII
        same<encodingAscii>,
        widened<sp81AnyASCIItoUCS2, 2, BE>, widened<sp81AnyASCIItoUCS2, 2, LE>,
        by<sp83UTF8ConvertFromASCII>,
        widened<sp81AnyASCIItoUCS4, 4, BE>, widened<sp81AnyASCIItoUCS4, 4, LE>,
        by<sp83UTF8ConvertFromASCII>,
    }, { // UCS-2 BE
        ucs2ToAscii<BE>,
        same<encodingUCS2>, by<sp81UCS2Swap>,
        by<sp83UTF8ConvertFromUCS2, BE>,
        by<sp81UCS2toUCS4, BE>, refused<TargetNotUsable>,
        by<sp83CESU8ConvertFromUCS2, BE>,
    }, { // UCS-2 LE
        ucs2ToAscii<LE>,
        by<sp81UCS2Swap>, same<encodingUCS2Swapped>,
        by<sp83UTF8ConvertFromUCS2, LE>,
        refused<TargetNotUsable>, by<sp81UCS2toUCS4, LE>,
        by<sp83CESU8ConvertFromUCS2, LE>,
    }, { // UTF-8
        replacing<sp83UTF8toASCII>,
        by<sp83UTF8ConvertToUCS2, BE>, by<sp83UTF8ConvertToUCS2, LE>,
        same<encodingUTF8>,
        by<sp83UTF8ConvertToUCS4, BE>, by<sp83UTF8ConvertToUCS4, LE>,
        by<sp83UTF8ConvertToCESU8>,
    }, { // UCS-4 BE
        refused<SourceNotConvertible>,
        by<sp81UCS4toUCS2, BE>, refused<TargetNotUsable>,
        by<sp83UTF8ConvertFromUCS4, BE>,
        refused<SourceNotConvertible>, refused<SourceNotConvertible>,
        by<sp83CESU8ConvertFromUCS4, BE>,
    }, { // UCS-4 LE
        refused<SourceNotConvertible>,
        refused<TargetNotUsable>, by<sp81UCS4toUCS2, LE>,
        by<sp83UTF8ConvertFromUCS4, LE>,
        refused<SourceNotConvertible>, refused<SourceNotConvertible>,
        by<sp83CESU8ConvertFromUCS4, LE>,
    }, { // CESU-8
        replacing<sp83CESU8toASCII>,
        by<sp83CESU8ConvertToUCS2, BE>, by<sp83CESU8ConvertToUCS2, LE>,
        by<sp83CESU8ConvertToUTF8>,
        by<sp83CESU8ConvertToUCS4, BE>, by<sp83CESU8ConvertToUCS4, LE>,
        same<encodingCESU8>,
    },
};
// clang-format on

bool endsWith(Source text, const t_sp77charConst& character) noexcept {
    return text.size() >= character.byteCount &&
           sp77charIsEqual(character, text.last(character.byteCount).data(), character.byteCount);
}

}  // namespace

int sp78getConvertFuncIndex(const tsp77encoding* encoding) noexcept {
    const std::uint32_t* const found = std::find(TYPE_NUMBERS, std::end(TYPE_NUMBERS), encoding->typeNumber);
    return found != std::end(TYPE_NUMBERS) ? static_cast<int>(found - TYPE_NUMBERS) : -1;
}

ConversionResult sp78convertStringCp(const tsp77encoding* targetEncoding, void* target, std::size_t targetSize,
                                     std::size_t* targetLength, bool terminate, const tsp77encoding* sourceEncoding,
                                     const void* source, std::size_t sourceLength, std::size_t* sourceConsumed,
                                     const tsp81_CodePage* codePage) noexcept {
    for (std::size_t* const length : {targetLength, sourceConsumed}) {
        if (length != nullptr) {
            *length = 0;
        }
    }
    if (targetEncoding == nullptr || sourceEncoding == nullptr || (source == nullptr && sourceLength != 0) ||
        targetLength == nullptr || sourceConsumed == nullptr || target == nullptr) {
        return BadParameter;
    }
    if (targetSize == 0) {
        return TargetExhausted;
    }
    const int row = sp78getConvertFuncIndex(sourceEncoding);
    const int column = sp78getConvertFuncIndex(targetEncoding);
    if (row < 0 || column < 0) {
        return row < 0 ? SourceNotConvertible : TargetNotUsable;
    }
    const t_sp77charConst& terminator = targetEncoding->characters->terminator;
    if (sourceLength == 0) {
        return !terminate || sp77charMove(target, targetSize, terminator) != 0 ? Ok : NoRoomForTerminator;
    }

    std::size_t completeLength = 0;
    const bool endsInCharacter = sourceEncoding->stringComplete(source, sourceLength, completeLength);
    const Target output(static_cast<std::uint8_t*>(target), targetSize);
    const Conversion done =
        MATRIX[row][column](output, {static_cast<const std::uint8_t*>(source), completeLength}, codePage);
    *targetLength = done.written;
    *sourceConsumed = done.consumed;
    if (done.result != Ok) {
        return done.result;
    }
    if (terminate && !endsWith(output.first(done.written), terminator)) {
        if (sp77charMove(output.data() + done.written, targetSize - done.written, terminator) == 0) {
            return NoRoomForTerminator;
        }
        *targetLength += terminator.byteCount;
    }
    return endsInCharacter ? SourceExhausted : Ok;
}

}  // namespace support::legacy
