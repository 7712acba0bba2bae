#include "zemt/ext/buffered_ostream_wrapper.hpp"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace zemtc {
namespace {

using Wrapper = buffered_ostream_wrapper<std::ostream>;

TEST(OstreamWrapper, DeliversInLoadsOf128AndTheRestAtItsEnd) {
    std::string text;
    for (int i = 0; i < 300; ++i) {
        text += static_cast<char>(i % 255 + 1);
    }
    std::ostringstream target;
    {
        Wrapper wrapper(target);
        wrapper << text.c_str();
        EXPECT_EQ(target.str(), text.substr(0, 256));
    }
    EXPECT_EQ(target.str(), text);
}

TEST(OstreamWrapper, ObeysTheTargetsWidthAndStopsAtAZero) {
    std::ostringstream target;
    target.width(3);
    Wrapper wrapper(target);
    wrapper.write("a\0b", 3).flush();
    EXPECT_EQ(target.str(), "  a");
}

TEST(OstreamWrapper, SurvivesATargetThatThrowsAtItsEnd) {
    std::stringbuf unwritable(std::ios::in);
    std::ostream target(&unwritable);
    target.exceptions(std::ios::badbit);
    {
        Wrapper wrapper(target);
        wrapper << "text";
    }
    EXPECT_TRUE(target.bad());
}

}  // namespace
}  // namespace zemtc
