// Links: talvo_client
//
// The whole way of a timestamp into a LONGDATE field of a PARAMETERS part.
#include <cstdlib>
#include <ctime>

#include "Interfaces/Corvane/Conversion/TranslatorBench.hpp"
#include "benchmarks/comparison.hpp"

namespace {

/// Returns a function that translates `value` once.
template <class Value>
auto translation(testing::TranslatorBench& context, const Corvane::Conversion::Translator& translator,
                 Corvane_HostType hostType, Value& value, std::size_t length) {
    Corvane::Parameter binding;
    binding.hostType = hostType;
    binding.address = &value;
    binding.length = static_cast<long long>(length);
    return [&context, &translator, binding] {
        context.part.discardRow();
        if (translator.translateInput(context.part, binding, context.item, 0, 0, binding.scale) != CORVANE_OK) {
            std::abort();
        }
    };
}

}  // namespace

void bench::run() {
    testing::TranslatorBench context;
    const auto translator = context.translatorFor({Communication::Protocol::DataTypeCodeEnum::LONGDATE});
    char narrow[] = "2024-03-15 12:34:56";
    char16_t wide[] = u"2024-03-15 12:34:56";
    Corvane::tagSQL_TIMESTAMP_STRUCT stamp = {2024, 3, 15, 12, 34, 56, 0};

    const auto fromAscii = translation(context, *translator, CORVANE_HOSTTYPE_ASCII, narrow, sizeof narrow - 1);
    compare({"ASCII text into LONGDATE", "strptime and timegm", 2}, fromAscii, [&] {
        std::tm fields{};
        keep(strptime(narrow, "%Y-%m-%d %H:%M:%S", &fields));
        keep(timegm(&fields));
    });
    compare({"UCS-2 text into LONGDATE", "our ASCII text", 0.6},
            translation(context, *translator, CORVANE_HOSTTYPE_UCS2_LE, wide, sizeof wide - 2), fromAscii);
    compare({"a structure into LONGDATE", "timegm", 1},
            translation(context, *translator, CORVANE_HOSTTYPE_TIMESTAMP, stamp, sizeof stamp), [&] {
                std::tm fields{};
                keep(stamp);
                fields.tm_year = stamp.year - 1900;
                fields.tm_mon = stamp.month - 1;
                fields.tm_mday = stamp.day;
                fields.tm_hour = stamp.hour;
                fields.tm_min = stamp.minute;
                fields.tm_sec = stamp.second;
                keep(timegm(&fields));
            });
}
