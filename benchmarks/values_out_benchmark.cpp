// Links: talvo_client
//
// One value of a reply into the application's variable, through the dispatcher.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

#include "Interfaces/Corvane/Conversion/DataConversion.hpp"
#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "benchmarks/comparison.hpp"

namespace {

using bench::keep;
using namespace Corvane::Conversion;
using Type = Communication::Protocol::DataTypeCodeEnum;

constexpr long long CENTS = 1'234'199'956;
constexpr std::time_t SECONDS_SINCE_1970 = 1'709'214'330;
constexpr std::int64_t DAYS_BEFORE_1970 = 719'164;
constexpr std::int64_t TICKS = (DAYS_BEFORE_1970 * 86400 + SECONDS_SINCE_1970) * 10'000'000 + 1'234'568;
constexpr ColumnInfo PRICE{18, 2};

alignas(64) char target[4096];

template <class Value>
std::string bytesOf(Value value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

template <class Value>
std::string present(Value value) {
    return '\1' + bytesOf(value);
}

std::string withHeader(const std::string& text) {
    return text.size() <= 245 ? static_cast<char>(text.size()) + text
                              : '\xF6' + bytesOf(static_cast<std::uint16_t>(text.size())) + text;
}

/// Converts the same value again and again.
struct Conversion {
    void operator()() const {
        long long indicator = 0;
        HostValue host{target, sizeof target, &indicator};
        const DatabaseValue value{reinterpret_cast<const unsigned char*>(wire.data()),
                                  static_cast<std::uint32_t>(wire.size())};
        DataConversion::convertDatabaseToHostValue(type, value, hostType, host, options);
        keep(target);
    }

    Type type;
    std::string wire;
    Corvane_HostType hostType;
    ConversionOptions options{.columnInfo = &PRICE};
};

void compareNumbers() {
    long long cents = CENTS;
    const auto print = [&cents] {
        keep(cents);
        std::snprintf(target, 24, "%lld.%02lld", cents / 100, cents % 100);
        keep(target);
    };
    bench::compare({"FIXED8 to ASCII", "snprintf", 2}, Conversion{Type::FIXED8, present(CENTS), CORVANE_HOSTTYPE_ASCII},
                   print);
    bench::compare(
        {"DECIMAL(18,2) to ASCII", "snprintf", 2},
        Conversion{Type::DECIMAL, bytesOf(Corvane::Decimal::fromParts(false, CENTS, -2)), CORVANE_HOSTTYPE_ASCII},
        print);
    bench::compare({"BIGINT to ASCII", "snprintf"}, Conversion{Type::BIGINT, present(CENTS), CORVANE_HOSTTYPE_ASCII},
                   [] {
                       std::snprintf(target, 24, "%lld", CENTS);
                       keep(target);
                   });
    bench::compare({"DOUBLE to ASCII", "snprintf"}, Conversion{Type::DOUBLE, bytesOf(19.99), CORVANE_HOSTTYPE_ASCII},
                   [] {
                       std::snprintf(target, 32, "%.17g", 19.99);
                       keep(target);
                   });
    bench::compare(
        {"DECIMAL(18,2) to DOUBLE", "strtod"},
        Conversion{Type::DECIMAL, bytesOf(Corvane::Decimal::fromParts(false, CENTS, -2)), CORVANE_HOSTTYPE_DOUBLE},
        [] { keep(std::strtod("1234199956e-2", nullptr)); });
}

void compareTimestamps() {
    const auto split = [] {
        std::tm fields{};
        ::gmtime_r(&SECONDS_SINCE_1970, &fields);
        return fields;
    };
    bench::compare({"LONGDATE to ASCII", "gmtime_r and strftime", 2},
                   Conversion{Type::LONGDATE, bytesOf(TICKS), CORVANE_HOSTTYPE_ASCII}, [&split] {
                       const std::tm fields = split();
                       std::strftime(target, 32, "%Y-%m-%d %H:%M:%S", &fields);
                       keep(target);
                   });
    bench::compare({"LONGDATE to TIMESTAMP", "gmtime_r"},
                   Conversion{Type::LONGDATE, bytesOf(TICKS), CORVANE_HOSTTYPE_TIMESTAMP}, [&split] { keep(split()); });
}

void compareText(const char* work, double ratio, const std::string& text, Corvane_HostType hostType) {
    bench::compare({work, "memcpy", ratio}, Conversion{Type::NVARCHAR, withHeader(text), hostType}, [&text] {
        std::memcpy(target, text.c_str(), text.size() + 1);
        keep(target);
    });
}

}  // namespace

void bench::run() {
    compareNumbers();
    compareTimestamps();

    std::string french;
    while (french.size() < 1000) {
        french += "d\u00E9j\u00E0 vu \u00E0 la f\u00EAte, ";
    }
    compareText("NVARCHAR of 1,000 ASCII characters to UTF8", 0.15, std::string(1000, 'x'), CORVANE_HOSTTYPE_UTF8);
    compareText("NVARCHAR of 20 ASCII characters to UTF8", 0, std::string(20, 'x'), CORVANE_HOSTTYPE_UTF8);
    compareText("NVARCHAR of 1,000 bytes of French to UTF8", 0, french, CORVANE_HOSTTYPE_UTF8);
    compareText("NVARCHAR of 1,000 bytes of French to UCS-2", 0, french, CORVANE_HOSTTYPE_UCS2_LE);
}
