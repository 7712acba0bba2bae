// Runs the template library's conversion loop for a converter of this folder.
#pragma once

#include <bit>

#include "Interfaces/Corvane/Text/Legacy/Conversion.hpp"
#include "zemt/impl/transcoder.hpp"

namespace support::legacy {

static_assert(int{zemtc::UC::source_exhausted} == static_cast<int>(ConversionResult::SourceExhausted) &&
              int{zemtc::UC::source_corrupted} == static_cast<int>(ConversionResult::SourceCorrupted) &&
              int{zemtc::UC::target_exhausted} == static_cast<int>(ConversionResult::TargetExhausted));

/// `converter` takes a `Transcoder&` and returns a `conversion_result`.
template <class Converter>
Conversion transcode(Target target, Source source, Converter converter) noexcept {
    zemtc::UC::impl::Transcoder transcoder{source.data(), source.data() + source.size(), target.data(),
                                           target.data() + target.size()};
    const auto result = static_cast<ConversionResult>(converter(transcoder));
    return {result, source.size() - transcoder.available(), target.size() - transcoder.room()};
}

/// For a converter that is one step for each character beyond ASCII; see `Transcoder::run`.
template <class From, class To, class Step>
Conversion transcode(Target target, Source source, Step step) noexcept {
    return transcode(target, source, [&](zemtc::UC::impl::Transcoder& all) { return all.run<From, To>(step); });
}

/// Returns `use(unit)` for the `CodeUnit` of the given width and byte order.
template <class Word, class Use>
auto withUnit(std::endian order, Use use) noexcept {
    using zemtc::UC::impl::CodeUnit;
    return order == std::endian::big ? use(CodeUnit<Word, std::endian::big>{})
                                     : use(CodeUnit<Word, std::endian::little>{});
}

}  // namespace support::legacy
