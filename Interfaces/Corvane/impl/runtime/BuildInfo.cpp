#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"

#include <algorithm>
#include <array>
#include <string_view>

namespace Corvane::BuildInfo {
namespace {

constexpr auto NAME_AND_VERSION = [] {
    constexpr std::string_view NAME = "libCorvane ";
    std::array<char, NAME.size() + sizeof SIMPLE_VERSION> text{};
    std::ranges::copy(SIMPLE_VERSION, std::ranges::copy(NAME, text.begin()).out);
    return text;
}();

/// The compiler writes the date as "Mar  5 2024".
constexpr auto DATE_AND_TIME = [] {
    constexpr std::string_view DATE = __DATE__;
    constexpr auto MONTH = std::string_view("JanFebMarAprMayJunJulAugSepOctNovDec").find(DATE.substr(0, 3)) / 3 + 1;
    auto text = std::to_array("YYYY-MM-DD " __TIME__);
    std::ranges::copy(DATE.substr(7), text.begin());
    text[5] = static_cast<char>('0' + MONTH / 10);
    text[6] = static_cast<char>('0' + MONTH % 10);
    text[8] = DATE[4] == ' ' ? '0' : DATE[4];
    text[9] = DATE[5];
    return text;
}();

}  // namespace

const char* const LIBRARY_VERSION = NAME_AND_VERSION.data();
const char* const BUILD_DATETIME = DATE_AND_TIME.data();
const char* const BRANCH = "unknown";

#ifdef _WIN32
const char* const BUILD_SYSTEM = "Windows";
#else
const char* const BUILD_SYSTEM = "Linux";
#endif

#ifdef __aarch64__
const char* const BUILD_MACHINE = "AARCH64";
#else
const char* const BUILD_MACHINE = "X86_64";
#endif

#ifdef __OPTIMIZE__
const char* const BUILD_MODE = "rel";
#else
const char* const BUILD_MODE = "dbg";
#endif

}  // namespace Corvane::BuildInfo
