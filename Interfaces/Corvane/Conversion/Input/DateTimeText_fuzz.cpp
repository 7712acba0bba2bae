// Any text into a date or time parameter. Nothing may be read outside the text, and all seven encodings must agree.
//
//     column, text
#include <cstdlib>
#include <string>

#include "Interfaces/Corvane/Conversion/TranslatorBench.hpp"

namespace {

using namespace Corvane::Conversion;
using Type = Translator::TypeCode;

constexpr Type COLUMNS[] = {Type::DATE,       Type::TIME,       Type::TIMESTAMP, Type::DAYDATE,
                            Type::SECONDTIME, Type::SECONDDATE, Type::LONGDATE};

/// Each byte becomes a unit, in a buffer of exactly their size.
std::vector<char> encode(std::string_view text, Corvane_HostType type) {
    const std::size_t width = support::UC::terminatorSize(hostTypeInfo(type).encoding);
    const bool isBig = type == CORVANE_HOSTTYPE_UCS2_BE || type == CORVANE_HOSTTYPE_UCS4_BE;
    std::vector<char> units(text.size() * width);
    for (std::size_t i = 0; i < text.size(); ++i) {
        units[i * width + (isBig ? width - 1 : 0)] = text[i];
    }
    return units;
}

/// Returns the field that was written; nothing for a refusal.
std::string outcomeOf(testing::TranslatorBench& bench, const Translator& translator, std::string_view text,
                      Corvane_HostType type) {
    std::vector<char> units = encode(text, type);
    auto length = static_cast<long long>(units.size());
    Corvane::Parameter binding;
    binding.hostType = type;
    binding.address = units.data();
    binding.indicators = &length;
    binding.length = length;
    bench.reset();
    const bool isAccepted = translator.translateInput(bench.part, binding, bench.item, 0, 0, NO_SCALE) == CORVANE_OK;
    if (isAccepted == bench.written().empty() || isAccepted == (bench.item.error().recordCount() != 0)) {
        std::abort();
    }
    return std::string(bench.written());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    testing::TranslatorBench bench;
    const Translator::Pointer translator = bench.translatorFor({COLUMNS[data[0] % std::size(COLUMNS)]});
    const std::string_view text(reinterpret_cast<const char*>(data + 1), size - 1);
    const std::string expected = outcomeOf(bench, *translator, text, CORVANE_HOSTTYPE_ASCII);
    const bool hasZero = text.find('\0') != std::string_view::npos;  // which ends a wide text
    for (const Corvane_HostType type : {CORVANE_HOSTTYPE_UTF8, CORVANE_HOSTTYPE_CESU8, CORVANE_HOSTTYPE_UCS2_BE,
                                        CORVANE_HOSTTYPE_UCS2_LE, CORVANE_HOSTTYPE_UCS4_BE, CORVANE_HOSTTYPE_UCS4_LE}) {
        if (outcomeOf(bench, *translator, text, type) != expected && !hasZero) {
            std::abort();
        }
    }
    return 0;
}
