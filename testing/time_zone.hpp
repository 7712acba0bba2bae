#pragma once

#include <cstdlib>
#include <ctime>
#include <optional>
#include <string>

#include "testing/environment.hpp"
#include "testing/skip.hpp"

namespace testing {

/// Puts the process into a time zone for a scope. The rule is in the POSIX form, which needs no zone files and counts
/// hours to the west: "XXX-1" is one hour ahead of UTC.
class TimeZone {
public:
    explicit TimeZone(const char* rule) {
        skipOnWindows("a process has no time zone of its own");
        if (const char* const previous = std::getenv("TZ")) {
            m_previous = previous;
        }
        setVariable("TZ", rule);
        ::tzset();
    }

    TimeZone(const TimeZone&) = delete;
    TimeZone& operator=(const TimeZone&) = delete;

    ~TimeZone() {
        setVariable("TZ", m_previous ? m_previous->c_str() : nullptr);
        ::tzset();
    }

private:
    std::optional<std::string> m_previous;
};

}  // namespace testing
