#pragma once

#include <cstdlib>
#include <ctime>
#include <optional>
#include <string>

namespace testing {

/// Puts the process into a time zone for a scope. The rule is in the POSIX form, which needs no zone files and counts
/// hours to the west: "XXX-1" is one hour ahead of UTC.
class TimeZone {
public:
    explicit TimeZone(char const* rule) {
        if (char const* const previous = std::getenv("TZ")) {
            m_previous = previous;
        }
        ::setenv("TZ", rule, 1);
        ::tzset();
    }

    TimeZone(TimeZone const&) = delete;
    TimeZone& operator=(TimeZone const&) = delete;

    ~TimeZone() {
        m_previous ? ::setenv("TZ", m_previous->c_str(), 1) : ::unsetenv("TZ");
        ::tzset();
    }

private:
    std::optional<std::string> m_previous;
};

}  // namespace testing
