#include "zemt/ext/buffered_ostream_wrapper.hpp"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "testing/recording_hooks.hpp"
#include "testing/threads.hpp"
#include "zemt/stdexcept.hpp"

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

/// A target that calls a function for every character and lets its exceptions through.
struct ActingTarget : std::streambuf {
    explicit ActingTarget(void (*action)()) : act(action) { stream.exceptions(std::ios::badbit); }

    int overflow(int c) override {
        act();
        return c;
    }

    void (*act)();
    std::ostream stream{this};
};

TEST(OstreamWrapper, SurvivesATargetThatThrowsAtItsEnd) {
    testing::RecordingHooks hooks;
    void (*const failures[])() = {
        [] { throw std::bad_alloc(); },
        [] { tThrow(null_pointer(__FILE__, __LINE__)); },
        [] { throw 5; },
    };
    for (const auto failure : failures) {
        ActingTarget target(failure);
        Wrapper(target.stream).put('a');
        EXPECT_TRUE(target.stream.bad());
    }
    EXPECT_EQ(hooks.caughtErrors.size(), 1U);
}

TEST(OstreamWrapper, LetsACancelledThreadEndBehindItsLastText) {
    if (testing::cancellationUpsetsSanitizer) {
        GTEST_SKIP();
    }
    ActingTarget target(pthread_testcancel);
    EXPECT_TRUE(testing::endsByCancellation([&] {
        Wrapper(target.stream).put('a');
        pthread_testcancel();
    }));
    EXPECT_TRUE(target.stream.good());
}

}  // namespace
}  // namespace zemtc
