// The environment, unique ids and file mapping.

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstring>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/MemoryMapping.hpp"
#include "BasisClient/System/UniqueId.hpp"
#include "BasisClient/System/impl/HardwareAddress.hpp"
#include "testing/environment.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_end.hpp"
#include "testing/process_resources.hpp"
#include "testing/skip.hpp"
#include "testing/temporary_directory.hpp"

namespace SystemClient {
namespace {

TEST(Environment, TellsEmptyFromUnset) {
    testing::setVariable("DIR_GLOBAL", nullptr);
    testing::setVariable("ORVIK_DIR_GLOBAL", nullptr);
    EXPECT_STREQ(Environment::getenv("DIR_GLOBAL", "default"), "default");
    EXPECT_EQ(Environment::getGlobalDir(), nullptr);

    EXPECT_TRUE(Environment::setenv("DIR_GLOBAL", "", true));
    EXPECT_TRUE(Environment::setenv("ORVIK_DIR_GLOBAL", "second", true));
    EXPECT_STREQ(Environment::getenv("DIR_GLOBAL", "default"), "");
    EXPECT_STREQ(Environment::getGlobalDir(), "second");
    EXPECT_TRUE(Environment::setenv("DIR_GLOBAL", "first", true));
    EXPECT_STREQ(Environment::getGlobalDir(), "first");
}

#ifndef _WIN32
TEST(Environment, NamesTheProgramWithoutItsArguments) {
    EXPECT_STREQ(Environment::getExecutable(true), program_invocation_short_name);
    EXPECT_STREQ(Environment::getExecutable(false), program_invocation_name);
}
#endif

using testing::onWindows;

/// One raw CRC-32C step, bit by bit.
std::uint64_t crc32c(std::uint32_t crc, std::uint32_t word) {
    crc ^= word;
    for (int bit = 0; bit < 32; ++bit) {
        crc = (crc >> 1) ^ ((crc & 1) != 0 ? 0x82F63B78 : 0);
    }
    return crc;
}

TEST(UniqueId, MixesAddressProcessAndTimeIntoTheNodeWord) {
    const std::uint64_t time = 0x18D5F000000;
    EXPECT_EQ(impl::makeNodeWord(impl::HardwareAddress{0xF1, 2, 3, 4, 0x85, 0xE6}, 4711, time),
              crc32c(4711, 0x85040302) << 32 | 0xF1E60018);
    EXPECT_EQ(impl::makeNodeWord(std::nullopt, 4711, time), crc32c(4711, 0x5FFF05A1) << 32 | 0x00800018);
}

TEST(UniqueId, ConcurrentCallersGetConsecutiveIdsOfOneNode) {
    std::vector<std::pair<std::uint64_t, std::uint64_t>> ids(4000);
    std::vector<std::jthread> threads;
    for (std::size_t first = 0; first < 4; ++first) {
        threads.emplace_back([&ids, first] {
            for (std::size_t index = first; index < ids.size(); index += 4) {
                BasisClient::generateGuid(ids[index].second, ids[index].first);
            }
        });
    }
    threads.clear();
    const std::set distinct(ids.begin(), ids.end());
    EXPECT_EQ(distinct.size(), ids.size());
    EXPECT_EQ(distinct.begin()->first, distinct.rbegin()->first);
    EXPECT_EQ(distinct.rbegin()->second - distinct.begin()->second, ids.size() - 1);
}

struct Mapping : testing::Test {
    static constexpr std::uint64_t ALL = MemoryMapping::TO_END_OF_FILE;

    auto open(std::uint64_t size, std::uint64_t offset, int flags) {
        return MemoryMapping::open(allocator, path.c_str(), size, offset, flags);
    }

    bool isMapped() const {
        std::ostringstream maps;
        maps << std::ifstream("/proc/self/maps").rdbuf();
        return maps.str().find(path) != std::string::npos;
    }

    testing::FailingAllocator allocator;
    testing::TemporaryDirectory directory;
    const std::uint64_t offset = getSystemPageSize() + 904;
    const std::string path = directory.write("file", std::string(offset, '.') + "tail");
};

TEST_F(Mapping, StartsAtAnyOffsetAndLastsUntilTheLastRelease) {
    auto mapping = open(ALL, offset, 0);
    EXPECT_EQ(mapping->getOffsetInPage(), onWindows ? offset : 904U);
    EXPECT_EQ(std::string(static_cast<char*>(mapping->getData()), mapping->getSize()), "tail");
    mapping->addReference();
    mapping->release();
    EXPECT_TRUE(onWindows || isMapped());
    mapping.reset();
    EXPECT_FALSE(isMapped());
}

TEST_F(Mapping, ChangesTheFileUnlessPrivate) {
    const auto shared = open(4, offset, MemoryMapping::WRITABLE);
    const auto isolated = open(4, offset, MemoryMapping::WRITABLE | MemoryMapping::PRIVATE);
    static_cast<char*>(isolated->getData())[1] = 'o';
    static_cast<char*>(shared->getData())[0] = 'm';
    shared->flushMapping();
    EXPECT_EQ(directory.read("file").substr(offset), "mail");
}

TEST_F(Mapping, LeavesNothingBehindWhenItFails) {
    const auto failure = [&](std::uint64_t size, std::uint64_t from) {
        return testing::messageOf<zemtc::exception>([&] { open(size, from, 0); });
    };
    const auto openError = [&](int error) {
        return testing::StartsWith("Error open memory mapping " + path + ", rc=" + std::to_string(error));
    };
    const std::ptrdiff_t descriptors = testing::countDescriptors();

    EXPECT_THAT(failure(ALL, offset + 14), openError(onWindows ? 87 : EINVAL));
    EXPECT_THAT(failure(ALL - 10, offset), openError(onWindows ? 87 : EOVERFLOW));
    EXPECT_THAT(failure(0, 0), openError(onWindows ? 87 : EINVAL));
    allocator.failAt(1);
    EXPECT_THROW(open(ALL, 0, 0), std::bad_alloc);
    EXPECT_FALSE(isMapped());
    ::unlink(path.c_str());
    EXPECT_THAT(failure(1, 0), openError(ENOENT));
    EXPECT_EQ(testing::countDescriptors(), descriptors);
}

TEST_F(Mapping, EndsTheProcessWhenItCannotBeFlushed) {
    testing::expectProcessEnds({
        {"read-only", "2050033", [&] { open(4, 0, 0)->flushMapping(); }},
        {"private", "2050033", [&] { open(4, 0, MemoryMapping::WRITABLE | MemoryMapping::PRIVATE)->flushMapping(); }},
    });
}

}  // namespace
}  // namespace SystemClient
