// The random sources. This program replaces `open` and `getrandom`, to take the system's entropy away.
#include <gmock/gmock.h>

#include <cerrno>
#include <cstdarg>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/EntropyPool.hpp"
#include "Crypto/Shared/Primitive/SysRNG.hpp"
#include "testing/expect_error.hpp"
#include "testing/printed.hpp"
#include "testing/process_end.hpp"
#include "testing/recorded_topics.hpp"
#include "zemt/stdexcept.hpp"

#ifndef _WIN32
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

bool g_devicesMissing = false;
bool g_getrandomMissing = false;

}  // namespace

extern "C" int open(const char* path, int flags, ...) {
    if (g_devicesMissing) {
        errno = EMFILE;
        return -1;
    }
    std::va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = (flags & O_CREAT) != 0 ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    return static_cast<int>(::syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

extern "C" ssize_t getrandom(void* out, size_t count, unsigned int flags) {
    if (g_getrandomMissing) {
        errno = ENOSYS;
        return -1;
    }
    return ::syscall(SYS_getrandom, out, count, flags);
}
#endif

namespace Crypto::Primitive {
namespace {

/// In hexadecimal, or "failed".
std::string draw(auto&& source, std::size_t count = 16) {
    std::string bytes(count, '\0');
    return source.read(bytes.data(), count) ? testing::printed(ReferenceBuffer(bytes.data(), count)) : "failed";
}

#ifndef _WIN32
/// Runs the expectations in a child. This process has not used the pool yet, so the child finds it unseeded.
void withFreshPool(void (*expectations)()) {
    const testing::ProcessEnd end = testing::runInChildProcess([=] {
        expectations();
        std::fflush(nullptr);
        ::_exit(testing::Test::HasFailure() ? 1 : 0);
    });
    EXPECT_TRUE(end.signal == 0 && end.exitCode == 0) << end.output;
}
#endif

TEST(Sha1Prng, GivesTheBytesWorkedOutApart) {
    SHA1PRNG generator;
    EXPECT_TRUE(generator.setSeed("discarded", 9));
    EXPECT_TRUE(generator.setSeed("seed", 4));
    EXPECT_EQ(draw(generator, 25), "92291413876e71622345e0595353660cea2bc9baf29c6cac7c");
    EXPECT_EQ(draw(generator, 0), "");
    EXPECT_EQ(draw(generator, 8), "51384e7beac0707a");
    generator.addEntropy(nullptr, 0);
    EXPECT_EQ(draw(generator, 8), "231fd098bc699d50");
}

#ifndef _WIN32
TEST(SysRng, OpensTheDeviceWhenItCan) {
    SysRNG source;
    EXPECT_FALSE(source.setSeed("seed", 4));
    g_devicesMissing = true;
    EXPECT_EQ(draw(source), "failed");
    g_devicesMissing = false;
    EXPECT_EQ(draw(source, 0), "");
    EXPECT_NE(draw(source), draw(source));
}

TEST(RandomBytes, NeedNoFreeDescriptor) {
    withFreshPool([] {
        g_devicesMissing = true;
        testing::RecordedTopics trace{&TRACE_CRYPTO};
        DynamicBuffer first(32);
        DynamicBuffer second(32);
        first.randomFill();
        EXPECT_EQ(trace.take(), "Crypto::Primitive::SysRNG.read failed, trying SHA1PRNG\n");
        second.randomFill();
        EXPECT_FALSE(first.equals(second));
    });
}

TEST(RandomBytes, AreRefusedRatherThanGuessable) {
    withFreshPool([] {
        g_devicesMissing = true;
        g_getrandomMissing = true;
        SHA1PRNG generator;
        EXPECT_FALSE(EntropyPool::getInstance().initialize());
        EXPECT_EQ(draw(EntropyPool::getInstance()), "failed");
        EXPECT_EQ(draw(generator), "failed");
        EXPECT_EQ(testing::messageOf<zemtc::runtime_error>([] { DynamicBuffer(32).randomFill(); }),
                  "Crypto::Primitive::SHA1PRNG.read failed");

        g_devicesMissing = false;
        EXPECT_NE(draw(generator), "failed");
    });
}

TEST(EntropyPool, AForkedChildGetsOtherBytes) {
    withFreshPool([] {
        EntropyPool& pool = EntropyPool::getInstance();
        const std::string ofChild = testing::runInChildProcess([&] { std::fputs(draw(pool).c_str(), stderr); }).output;
        EXPECT_EQ(ofChild.size(), 32U);
        EXPECT_NE(draw(pool), ofChild);
    });
}
#endif

// The last test: it seeds the pool of this process.
TEST(EntropyPool, ConcurrentReadersGetDifferentBytes) {
    std::vector<std::string> drawn[4];
    {
        std::vector<std::jthread> threads;
        for (auto& own : drawn) {
            threads.emplace_back([&own] {
                while (own.size() < 200) {
                    own.push_back(draw(EntropyPool::getInstance()));
                }
            });
        }
    }
    std::set<std::string> distinct;
    for (const auto& own : drawn) {
        distinct.insert(own.begin(), own.end());
    }
    EXPECT_EQ(distinct.size(), 800U);
}

}  // namespace
}  // namespace Crypto::Primitive
