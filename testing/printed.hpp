#pragma once

#include <string>

#include "testing/scripted_streambuf.hpp"
#include "zemt/ostream.hpp"

namespace testing {

/// What a stream of the template library makes of the values.
template <class... Values>
std::string printed(Values&&... values) {
    Sink sink;
    zemtc::ostream stream(&sink);
    (stream << ... << values);
    return sink.text;
}

}  // namespace testing
