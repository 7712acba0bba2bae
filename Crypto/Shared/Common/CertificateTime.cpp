#include <algorithm>

#include "BasisClient/Timer.hpp"
#include "Crypto/Shared/Common/Allocator.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Exception.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/raise.hpp"

namespace Crypto::CryptoUtil {
namespace {

using std::string_view;

constexpr const char* INVALID_TIME = "Invalid time value from certificate: $time$";
constexpr const char* INVALID_VALIDITY = "Invalid time value from certificate validity: $time$";
constexpr const char* INVALID_YEAR = "Invalid time value from certificate validity: $in$";

struct TimeForm {
    std::size_t length;
    std::size_t zone;  ///< Where "Z" or the sign of the offset stands.
    bool hasOffset;
    bool hasCentury;
    const char* refusal;  ///< For a text of this length that fits no form.
};

// clang-format off
constexpr TimeForm TIME_FORMS[] = {
    {11, 10, false, false, INVALID_TIME},      // YYMMDDhhmmZ
    {13, 12, false, false, INVALID_VALIDITY},  // YYMMDDhhmmssZ
    {15, 10, true,  false, INVALID_VALIDITY},  // YYMMDDhhmm+hhmm
    {15, 14, false, true,  INVALID_VALIDITY},  // YYYYMMDDhhmmssZ
    {17, 12, true,  false, INVALID_TIME},      // YYMMDDhhmmss+hhmm
    {19, 14, true,  true,  INVALID_TIME},      // YYYYMMDDhhmmss+hhmm
};
// clang-format on

[[noreturn]] void refuse(const char* message, const char* argument, string_view time) {
    const zemtc::string text(time, getAllocator());
    zemtc::raise<CertificateDefinitionInvalidException>(message, zemtc::msgarg_text(argument, text.c_str()));
}

const TimeForm& formOf(string_view time) {
    const char* refusal = INVALID_TIME;
    for (const TimeForm& form : TIME_FORMS) {
        if (form.length == time.size()) {
            const char zone = time[form.zone];
            if (form.hasOffset ? zone == '+' || zone == '-' : zone == 'Z') {
                return form;
            }
            refusal = form.refusal;
        }
    }
    refuse(refusal, "time", time);
}

/// Returns the number with which the first `digits` characters begin.
int yearOf(string_view in, std::size_t digits) noexcept {
    int year = 0;
    for (std::size_t i = 0; i < std::min(digits, in.size()) && zemtc::ascii::isDigit(in[i]); ++i) {
        year = year * 10 + (in[i] - '0');
    }
    return year;
}

/// Appends `pattern` with the next character of `in` for each "#". A zero byte, which would end the text in front of
/// the parser's eyes, and a missing character become one that it refuses.
void appendFilled(zemtc::string& out, string_view pattern, string_view in) {
    std::size_t next = 0;
    for (char character : pattern) {
        if (character == '#') {
            character = next < in.size() && in[next] != '\0' ? in[next] : '?';
            ++next;
        }
        out.push_back(character);
    }
}

}  // namespace

void convertYYMMDDhhmm(string_view in, zemtc::string& out) {
    const int year = yearOf(in, 2);
    if (year >= 50 && year < 70) {
        refuse(INVALID_YEAR, "in", in);
    }
    out = year >= 70 ? "19" : "20";
    appendFilled(out, "##-##-## ##:##", in);
}

void convertYYYYMMDDhhmmss(string_view in, zemtc::string& out) {
    if (yearOf(in, 4) < 1970) {
        refuse(INVALID_YEAR, "in", in);
    }
    out.clear();
    appendFilled(out, "####-##-## ##:##:##", in);
}

std::uint64_t calculateDelta(const zemtc::string& text, std::size_t position, string_view in) {
    const std::uint64_t base = BasisClient::Timer::parseTimestamp(text.c_str());
    zemtc::string offsetText(getAllocator());
    appendFilled(offsetText, "1970-01-01 ##:##:00", in.substr(std::min(position + 1, in.size())));
    const std::uint64_t offset = BasisClient::Timer::parseTimestamp(offsetText.c_str());
    if (base < offset) {
        refuse("Invalid time value from certificate (delta > base): $time$", "time", in);
    }
    return in[position] == '+' ? base - offset : base + offset;
}

std::uint64_t convertGeneralizedTime(string_view time) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "time:" << time << ", length: " << time.size();
    const TimeForm& form = formOf(time);
    zemtc::string text(getAllocator());
    if (form.hasCentury) {
        convertYYYYMMDDhhmmss(time, text);
    } else {
        convertYYMMDDhhmm(time, text);
        appendFilled(text, form.zone > 10 ? ":##" : ":00", time.substr(10));
    }
    const std::uint64_t value =
        form.hasOffset ? calculateDelta(text, form.zone, time) : BasisClient::Timer::parseTimestamp(text.c_str());
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "time converted:" << text;
    return value;
}

}  // namespace Crypto::CryptoUtil
