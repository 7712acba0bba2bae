#include "Authentication/Shared/Manager/CodecParameter.hpp"

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/hex.hpp"
#include "testing/printed.hpp"
#include "testing/recorded_topics.hpp"
#include "zemt/stdexcept.hpp"

namespace Authentication {
namespace {

using testing::ElementsAre;
using testing::fromHex;
using testing::messageOf;
using testing::toHex;
using Collection = CodecParameterCollection;

struct Codec : testing::Test {
    /// The values, or "refused".
    std::vector<std::string> read(const std::vector<std::uint8_t>& bytes) {
        CodecParameters parameters(1, allocator);
        if (!CodecParameter::readParameters(bytes.data(), bytes.size(), parameters)) {
            return {"refused"};
        }
        std::vector<std::string> values;
        for (const CodecParameterReference& parameter : parameters) {
            values.emplace_back(parameter.view());
        }
        return values;
    }

    void addValues(Collection& collection, int count, std::size_t length) {
        for (int i = 0; i < count; ++i) {
            collection.addParameter(filler.data(), length);
        }
    }

    testing::FailingAllocator allocator;
    const std::string filler = std::string(65536, 'x');
};

TEST_F(Codec, WritesEmptyAndNestedParameters) {
    Collection collection(allocator);
    collection.addParameter("abc");
    collection.addParameter(static_cast<const char*>(nullptr));
    collection.addParameterCollection()->addParameter("x");
    Crypto::DynamicBuffer out(allocator, "old");
    collection.assignTo(out);
    EXPECT_EQ(toHex(out.get(), out.size_used()), "03 00 03 61 62 63 00 04 01 00 01 78");
    EXPECT_EQ(out.size_reserved(), 12U);
}

TEST_F(Codec, WritesTheHeaderThatFitsTheLength) {
    for (const auto& [length, start] :
         {std::pair{245, "01 00 F5 78 78"}, {246, "01 00 FF 00 F6"}, {65535, "01 00 FF FF FF"}}) {
        Collection plain(allocator);
        addValues(plain, 1, length);
        Crypto::DynamicBuffer out(allocator);
        plain.assignTo(out);
        EXPECT_EQ(toHex(out.get(), 5), start);
        EXPECT_EQ(out.size_used(), out.size_reserved());
        EXPECT_THAT(read({out.get(), out.get() + out.size_used()}), ElementsAre(filler.substr(0, length)));
    }

    Collection outer(allocator);
    addValues(*outer.addParameterCollection(), 255, 0);
    Crypto::DynamicBuffer out(allocator);
    outer.assignTo(out);
    EXPECT_EQ(toHex(out.get(), 8), "01 00 FF 01 01 FF 00 00");
    EXPECT_EQ(out.size_used(), out.size_reserved());
}

TEST_F(Codec, ARefusedCollectionLeavesTheBufferAlone) {
    struct Endless : CodecParameterReference {
        std::size_t calculateSizeForWriting() const override { return SIZE_MAX - 2; }
    };
    const std::pair<const char*, std::function<void(Collection&)>> rows[] = {
        {"no parameters to write", [](Collection&) {}},
        {"no parameters to write", [](Collection& c) { c.addParameterCollection(); }},
        {"empty pointer for parameter", [](Collection& c) { c.addParameter(nullptr, 1); }},
        {"size of parameter bigger then 2 Bytes", [&](Collection& c) { addValues(c, 1, 65536); }},
        {"size of parameter bigger then 2 Bytes",
         [&](Collection& c) { addValues(*c.addParameterCollection(), 1, 65531); }},
        {"too many parameters (>255) parameters to write", [&](Collection& c) { addValues(c, 256, 0); }},
        {"needed size bigger then max codec size: 1048610 > 1048576", [&](Collection& c) { addValues(c, 16, 65535); }},
        {"adding param[1] would overflow!",
         [&](Collection& c) {
             c.addEmptyParameter();
             c.addItem(zemtc::make_shared<CodecParameter, Endless>(allocator));
         }},
    };
    Crypto::DynamicBuffer out(allocator, "old");
    for (const auto& [text, fill] : rows) {
        Collection collection(allocator);
        fill(collection);
        EXPECT_EQ(messageOf<zemtc::exception>([&] { collection.assignTo(out); }), text);
        EXPECT_EQ(out.view(), "old");
    }

    Collection tooMany(allocator);
    addValues(tooMany, 256, 0);
    EXPECT_EQ(messageOf<zemtc::out_of_range>([&] { tooMany.writeTo(out); }), "too many parameters to write: 256 > 255");
}

TEST_F(Codec, ReadsMoreFormsThanItWrites) {
    EXPECT_THAT(read(fromHex("02 00 01 41 00")), ElementsAre("A", ""));
    EXPECT_THAT(read(fromHex("00 02 01 41 00")), ElementsAre("A", ""));
    for (const char* text : {"01 00 F6 03 00 61 62 63", "01 00 F7 03 00 00 00 61 62 63", "01 00 FF 00 03 61 62 63"}) {
        EXPECT_THAT(read(fromHex(text)), ElementsAre("abc")) << text;
    }
    std::vector<std::uint8_t> plainLength = fromHex("01 00 FA");
    plainLength.resize(253, 'x');
    EXPECT_THAT(read(plainLength), ElementsAre(filler.substr(0, 250)));
}

TEST_F(Codec, RefusesDamagedMessagesAndSaysWhy) {
    const std::pair<const char*, std::string> rows[] = {
        {"", "invalid buffer for reading: empty pointer"},
        {"00 00", "invalid buffer for reading: too small (actual=2 min=3)"},
        {"02 1A 00", "decodeParameterCount: paramCount > 255 (data=0x021a)"},
        {"00 00 00", "params counted >= param count in token header (counted=1 header=0)"},
        {"01 00 01 61 62", "params counted >= param count in token header (counted=2 header=1)"},
        {"01 00 FF 01", "can't extract param[0] length, rest of token to short (remaining=2)"},
        {"02 00 00 F7 01 00 00", "can't extract param[1] length, rest of token to short (remaining=4)"},
        {"01 00 03 61 62", "param[0] exceeds tokenLength (length=3 remaining=2)"},
        {"01 00 F7 FF FF FF FF", "param[0] exceeds tokenLength (length=4294967295 remaining=0)"},
        {"02 00 01 61", "params counted != param count in token header (counted=1 expected=2)"},
    };
    testing::RecordedTopics trace{&TRACE_AUTHENTICATION};
    for (const auto& [bytes, reason] : rows) {
        EXPECT_THAT(read(fromHex(bytes)), ElementsAre("refused"));
        EXPECT_EQ(trace.take(), reason + "\n");
    }
    EXPECT_THAT(read(std::vector<std::uint8_t>(1048577)), ElementsAre("refused"));
    EXPECT_EQ(trace.take(), "invalid buffer for reading: too big (actual=1048577 max=1048576)\n");
}

TEST_F(Codec, TracesNoValueButMethodNames) {
    testing::RecordedTopics trace{&TRACE_AUTHENTICATION_CODEC};
    read(fromHex("02 00 03 4A 57 54 04 4A 57 54 31"));
    EXPECT_EQ(trace.take(),
              "token length=11\n"
              "paramCount=2 (data=0x0200)\n"
              "param[0] offset=2 headerSize=1 length=3\n"
              "param[0]=0x4a5754\n"
              "param[0]=JWT\n"
              "param[1] offset=6 headerSize=1 length=4\n"
              "param[1]=***\n"
              "param[1]=***\n");
}

TEST_F(Codec, PrintsAtMostSixteenBytes) {
    EXPECT_EQ(testing::printed(CodecParameterReference("0123456789abcdefXYZ", 19)), "0123456789abcdef");
}

}  // namespace
}  // namespace Authentication
