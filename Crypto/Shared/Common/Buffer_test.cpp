#include "Crypto/Shared/Common/Buffer.hpp"

#include <gmock/gmock.h>

#include <functional>
#include <string>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "testing/expect_error.hpp"
#include "testing/printed.hpp"
#include "testing/process_end.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "zemt/stdexcept.hpp"

namespace Crypto {
namespace {

using testing::messageOf;
using namespace std::string_view_literals;

struct Refusal {
    const char* text;
    std::function<void(Buffer&)> action;
};

/// Each action is refused by a buffer of 8 bytes that holds "abcd", and leaves it so.
template <class Error>
void expectRefused(std::initializer_list<Refusal> refusals) {
    for (const Refusal& refusal : refusals) {
        FixedSizeBuffer<8> buffer("abcd", 4);
        EXPECT_EQ(messageOf<Error>([&] { refusal.action(buffer); }), refusal.text);
        EXPECT_EQ(buffer.view(), "abcd") << refusal.text;
    }
}

TEST(Buffer, RefusesWhatLiesOutside) {
    expectRefused<zemtc::out_of_range>({
        {"offset (4) >= size_used (4)", [](Buffer& b) { b.at(4); }},
        {"offset (5) >= size_used (4)", [](Buffer& b) { b[5] = 0; }},
        {"offset (4) >= size_used (4)", [](Buffer& b) { b.sub(4, 0); }},
        {"offset (0) >= size_used (0)", [](Buffer&) { DynamicBuffer().sub(0); }},
        {"offset (4) >= size_used (4)", [](Buffer& b) { b.overwriteAt("x", 1, 4); }},
        {"size (5) > size_used-offset (4-2=2)", [](Buffer& b) { b.checkRange(2, 5); }},
        {"size (18446744073709551615) > size_used-offset (4-1=3)", [](Buffer& b) { b.sub(1, SIZE_MAX); }},
        {"overwrite would write behind available buffer (3+6=9 >= 8)",
         [](Buffer& b) { b.overwriteAt("123456", 6, 3); }},
        {"outbuffer for copyTo is not big enough to hold the whole Buffer content (size_used: 4 > size: 3)",
         [](Buffer& b) { b.copyTo(std::string(3, ' ').data(), 3); }},
    });
    expectRefused<zemtc::length_error>({
        {"size (5) > size_used (4)", [](Buffer& b) { b.trimFront(5); }},
        {"size (5) > size_used (4)", [](Buffer& b) { b.trimBack(5); }},
        {"new size (9) bigger then available size (8)", [](Buffer& b) { b.size_used(9); }},
        {"Can't resize FixedSizeBuffer to size > BufSize (size: 9, BufferSize: 8)", [](Buffer& b) { b << "efghi"; }},
        {"Can't resize ReferenceBuffer to size > BufferSize (size: 9, BufferSize: 8)",
         [](Buffer& b) { ReferenceBuffer(b).append("efghi", 5); }},
    });
    expectRefused<zemtc::invalid_argument>({
        {"input_buffer is nullptr, but size > 0", [](Buffer& b) { b.append(nullptr, 1); }},
        {"input_buffer is nullptr, but size > 0", [](Buffer& b) { b.assign(nullptr, 1); }},
        {"input_buffer is nullptr", [](Buffer& b) { b.overwriteAt(nullptr, 1, 0); }},
        {"hex string size must be a multiple of 2", [](Buffer& b) { b.assignFromHex("abc", 3); }},
    });
    expectRefused<zemtc::null_pointer>({
        {"hex string is null", [](Buffer& b) { b.assignFromHex(nullptr, 0); }},
        {"can't write to readonly buffer", [](Buffer& b) { ReferenceBuffer(b).append("e", 1); }},
        {"can't write to readonly buffer", [](Buffer& b) { ReferenceBuffer(b).trimFront(1); }},
        {"can't write to readonly buffer", [](Buffer& b) { ReferenceBuffer(b).randomFill(); }},
    });
    expectRefused<zemtc::overflow_error>({{"Integer overflow", [](Buffer& b) { b.append("x", SIZE_MAX - 1); }}});
}

TEST(Buffer, EditsItsContent) {
    DynamicBuffer buffer("abc");
    buffer << "def" << static_cast<const char*>(nullptr) << buffer;
    EXPECT_EQ(buffer.view(), "abcdef");
    buffer.trimFront(1);
    buffer.trimBack(2);
    buffer.overwriteAt("XYZ", 3, 2);
    EXPECT_EQ(buffer.view(), "bcX");
    buffer.size_used(5);
    EXPECT_EQ(buffer.view(), "bcXYZ");

    buffer.assignFromHex("0aFf", 4);
    EXPECT_EQ(buffer.view(), "\x0A\xFF");
    EXPECT_EQ(messageOf<zemtc::invalid_argument>([&] { buffer.assignFromHex("00gh", 4); }),
              "Non-Hex character at position 2: g");
    EXPECT_TRUE(buffer.empty());
}

TEST(Buffer, TakesAPartOfItself) {
    DynamicBuffer buffer("abcdef");
    buffer << buffer.sub(4);
    EXPECT_EQ(buffer.view(), "abcdefef");
    buffer = buffer.sub(1, 6);
    EXPECT_EQ(buffer.view(), "bcdefe");
    testing::expectProcessEnds({{"own start", "m_SizeUsed == size", [&] { buffer = buffer.sub(0, 2); }}});
}

TEST(Buffer, ComparesAndSearches) {
    const ReferenceBuffer ab("ab");
    EXPECT_EQ(ab.compare("abc", 3), -1);
    EXPECT_EQ(ab.compare(nullptr, 0), 1);
    EXPECT_LT(ab.compare("\xFF", 1), 0);
    EXPECT_EQ(ab.compareStr("abc", 3), 0);
    EXPECT_EQ(ReferenceBuffer("a\0b", 3).compareStr("a\0c", 3), 0);
    EXPECT_EQ(ReferenceBuffer("aabab").find("ab", 2), 1);
    EXPECT_EQ(ab.find("abc", 3), -1);
    EXPECT_EQ(ab.find("", 0), -1);
    EXPECT_EQ(ReferenceBuffer("123456789").crc32(), 0xD202D277);
    EXPECT_EQ(ReferenceBuffer().crc32(), 0U);
}

TEST(Buffer, SecureEqualityNeedsTheSameLengthAndBytes) {
    const DynamicBuffer secret("secret");
    for (const std::string& other : {std::string("secret"), std::string("secreT"), std::string("Secret"),
                                     std::string("secre"), std::string(), "secret" + std::string(256, 'x')}) {
        const DynamicBuffer probe(other.data(), other.size());
        EXPECT_EQ(secret.secureEqual(probe), other == "secret") << other;
        EXPECT_EQ(secret.secureEqualLocal(probe), other == "secret") << other;
    }
}

TEST(Buffer, Prints) {
    const ReferenceBuffer bytes("\x00\x01\xAB", 3);
    const auto printedWith = [&](zemtc::ios_base::fmtflags flags) {
        testing::Sink sink;
        zemtc::ostream stream(&sink);
        stream.setf(flags);
        stream << bytes << ' ' << 10;
        return sink.text;
    };
    EXPECT_EQ(printedWith({}), "0001ab 10");
    EXPECT_EQ(printedWith(zemtc::ios_base::uppercase | zemtc::ios_base::showpoint), "00:01:AB 10");
    EXPECT_EQ(printedWith(zemtc::ios_base::boolalpha), "\x00\x01\xAB 10"sv);
    EXPECT_EQ(testing::PrintToString(DynamicBuffer("\0\1\2\3\4\5\6\7\xF8", 9)), "00 01 02 03 04 05 06 07 - F8");
}

TEST(Buffer, FillsJustTheFreeTailWithRandomBytes) {
    FixedSizeBuffer<32> first("head", 4);
    FixedSizeBuffer<32> second(first);
    first.randomFill();
    EXPECT_EQ(first.size_used(), 32U);
    EXPECT_TRUE(first.view().starts_with("head"));

    const ConfigurationHndl defaults = Configuration::getConfiguration();
    defaults->setProviderType(Provider::Type{7});
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { second.secureRandomFill(); }),
              "Crypto::Provider::Provider is invalid");
    EXPECT_EQ(second.view(), "head");
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    second.trySecureRandomFill();
    EXPECT_THAT(trace.take(), testing::HasSubstr("secureRandomFill() failed, fall back on randomFill(): "));
    EXPECT_EQ(second.size_used(), 32U);
    EXPECT_FALSE(first.equals(second));
    defaults->setProviderType(Provider::Type::OpenSSL);
}

TEST(DynamicBuffer, HasExactlyTheCapacityAskedFor) {
    DynamicBuffer buffer("abc");
    buffer << "de";
    EXPECT_EQ(buffer.size_reserved(), 5U);
    buffer.resize(2, true);
    EXPECT_EQ(buffer.size_reserved(), 5U);
    EXPECT_EQ(buffer.view(), "abcde");
    buffer.resize(2, true, true);
    EXPECT_EQ(buffer.size_reserved(), 2U);
    EXPECT_EQ(buffer.view(), "ab");
    buffer.resize(1);
    EXPECT_TRUE(buffer.empty());
    buffer.resize(0, true, true);
    EXPECT_EQ(buffer.get(), nullptr);
}

TEST(DynamicBuffer, KeepsItsContentWhenMemoryRunsOut) {
    testing::FailingAllocator allocator;
    DynamicBuffer buffer(allocator, "abc");
    allocator.failFrom(1);
    EXPECT_THROW(buffer.assign("longer", 6), zemtc::bad_alloc);
    EXPECT_EQ(buffer.view(), "abc");
}

TEST(DynamicBuffer, EveryBlockHasOneOwner) {
    testing::FailingAllocator allocator;
    DynamicBuffer first(allocator, "first");
    DynamicBuffer copy(first);
    EXPECT_EQ(&copy.getAllocator(), &getAllocator());
    copy = first;
    EXPECT_NE(copy.get(), first.get());

    DynamicBuffer second(allocator, "second");
    second.takeOwnership(first);
    second.takeOwnership(second);
    EXPECT_EQ(second.view(), "first");
    EXPECT_EQ(first.size_reserved(), 0U);
    first.takeOwnership(second.release(), 5);
    copy.swap(first);
    EXPECT_EQ(&copy.getAllocator(), &allocator);
    EXPECT_EQ(allocator.liveBlocks(), 1U);
}

TEST(SensitiveBuffers, LeaveNothingBehind) {
    testing::WipeCheckingAllocator allocator;
    {
        DynamicBuffer buffer(allocator, "the secret");
        buffer << " grows";
        buffer.trimBack(12);
        const auto fixed = zemtc::make_auto<FixedSizeBuffer<32, true>>(allocator, "the secret", 10);
        EXPECT_TRUE(allocator.holds("secret"));
    }
    EXPECT_FALSE(allocator.holds("secret"));

    FixedSizeBuffer<32, true> key("key", 3);
    key.trimFront(3);
    key.size_used(3);
    EXPECT_EQ(key.view(), "\0\0\0"sv);
}

}  // namespace
}  // namespace Crypto
