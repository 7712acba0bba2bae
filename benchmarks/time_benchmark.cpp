#include <ctime>

#include "benchmarks/comparison.hpp"
#include "zemt/ext/time.hpp"

void bench::run() {
    constexpr const char* layout = "%Y-%m-%d %H:%M:%S";
    char text[32] = "2020-03-15 12:34:56";
    std::time_t seconds = 1584275696;
    keep(seconds);

    compare(
        {"time stamp to text", "gmtime_r and strftime"},
        [&] { keep(zemtc::time_stamp(static_cast<std::uint64_t>(seconds)).c_str(text, sizeof(text))); },
        [&] {
            std::tm fields{};
            keep(std::strftime(text, sizeof(text), layout, gmtime_r(&seconds, &fields)));
        });
    compare(
        {"text to time stamp", "strptime and timegm"}, [&] { keep(zemtc::time_stamp(text)); },
        [&] {
            std::tm fields{};
            strptime(text, layout, &fields);
            keep(timegm(&fields));
        });
}
