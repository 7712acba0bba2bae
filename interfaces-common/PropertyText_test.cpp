#include "interfaces-common/PropertyText.hpp"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "interfaces-common/MemoryBuffer.hpp"
#include "interfaces-common/TracePrinters.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/printed.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "zemt/stdexcept.hpp"

namespace InterfacesCommon {
namespace {

using testing::printed;

/// "key|value|consumed" of every pair, each followed by a blank. Keys and values may have seven characters.
std::string pairsOf(const char* text) {
    std::string pairs;
    char key[8];
    char value[8];
    bool keyTooLong = true;
    for (std::size_t consumed = 0; getNextKeyValuePair(text, consumed, key, 8, value, 8, &keyTooLong);
         text += consumed) {
        pairs += std::string(key) + '|' + value + '|' + std::to_string(consumed) + ' ';
    }
    return keyTooLong ? pairs + "key too long" : pairs;
}

TEST(PropertyText, SplitsPairs) {
    for (const auto& [text, pairs] : std::initializer_list<std::pair<const char*, const char*>>{
             {"", ""},
             {"word", ""},
             {"  ;;a = 1 ;b=2", "a|1|11 b|2|3 "},
             {"=x", "|x|2 "},
             {"x=  ", ""},
             {"x=;y=1", "x||3 y|1|3 "},
             {"x=\ta\t", "x|\ta\t|5 "},
             {"x={a;b};y=2", "x|a;b|8 y|2|3 "},
             {"x={a;=} ", "x|a;=|8 "},
             {"x= { a } ", "x| a |9 "},
             {"x=a;y={b}", "x|a|4 y|b|5 "},
             {"x=a{;};y=1", "x|a{;}|7 y|1|3 "},
             {"x={ab", "x|a|5 "},
             {"x={", "x||3 "},
             {"x={a;b", ""},
             {"x={a}z;y=1", ""},
             {"1234567=1234567", "1234567|1234567|15 "},
             {"x=12345678", ""},
             {"12345678=1", "key too long"},
         }) {
        EXPECT_EQ(pairsOf(text), pairs) << text;
    }
    EXPECT_EQ(pairsOf(nullptr), "");
}

TEST(PropertyText, ReadsBooleanWords) {
    struct Case {
        const char* text;
        bool valid;
        bool value;
    };
    for (const Case& expected : std::initializer_list<Case>{{"1", true, true},
                                                            {"true", true, true},
                                                            {"Yes", true, true},
                                                            {"ON", true, true},
                                                            {"0", true, false},
                                                            {"False", true, false},
                                                            {"no", true, false},
                                                            {"oFF", true, false},
                                                            {"2", false, false},
                                                            {"on ", false, false},
                                                            {"", false, false},
                                                            {nullptr, false, false}}) {
        bool valid = !expected.valid;
        EXPECT_EQ(validateAndGetBoolPropertyValue(expected.text, valid), expected.value) << expected.text;
        EXPECT_EQ(valid, expected.valid) << expected.text;
        EXPECT_EQ(getBoolPropertyValue(expected.text, true), expected.value || expected.text == nullptr);
    }
}

TEST(PropertyText, MasksWhatIsOrMayBeASecret) {
    const std::set<std::string> notSensitive = {"Password", "PROXY_USERID", "proxyusername", "WEBSOCKETURL"};
    testing::WipeCheckingAllocator allocator;
    for (const std::string name :
         {"PWD", "Key", "CLIENTSIDE_ENCRYPTION_KEYSTORE_PASSWORD", "csekeystorepassword", "PROXY_PASSWORD",
          "proxypassword", "sslkeystorepassword", "SSLKEYSTORE", "sslinternalkeystore", "ssltruststore",
          "sslinternaltruststore", "sslusedefaulttruststore", "authenticationx509", "authenticationx509password",
          "Password", "PROXY_USERID", "proxyusername", "WEBSOCKETURL"}) {
        EXPECT_EQ(isSensitiveProperty(name.c_str()), !notSensitive.contains(name)) << name;
        EXPECT_EQ(printed(traceProperty(name.c_str(), "secret")), name + "=***");
        EXPECT_EQ(printed(tracePropertyString((name + "=secret").c_str(), allocator)), name + "=***");
    }
    EXPECT_FALSE(allocator.holds("secret"));
    EXPECT_EQ(printed(traceProperty("pwd2", "plain")), "pwd2=plain");
}

TEST(PropertyText, NeverTracesASecretOfAPropertyString) {
    testing::FailingAllocator allocator;
    for (const auto& [text, traced] : std::initializer_list<std::pair<const char*, const char*>>{
             {"user=abc; x= {a;b} ", "user=abc;x=a;b"},
             {"pwd={sec;ret}; password = secret;a=1", "pwd=***;password=***;a=1"},
             {"verbose; pwd=secret", "verbose; pwd=***"},
             {"\"proxy-Password\"=secret", "\"proxy-Password\"=***"},
             {"a=1;b={c}d;pwd=secret", "a=1"},
         }) {
        EXPECT_EQ(printed(tracePropertyString(text, allocator)), traced);
    }
    allocator.failAt(2);
    EXPECT_EQ(printed(tracePropertyString("pwd=secret", allocator)), "");
}

TEST(MemoryBuffer, WipesWhatItLetsGoOfOnlyWhenSecure) {
    for (const bool secure : {false, true}) {
        testing::WipeCheckingAllocator allocator;
        {
            MemoryBuffer buffer(allocator, secure);
            buffer.clear();
            buffer.resize(4);
            std::strcpy(buffer.data(), "abc");
            buffer.resize(100);
            EXPECT_STREQ(buffer.data(), "abc");
            buffer.clear();
            EXPECT_EQ(std::string(buffer.data(), 3), std::string(secure ? "\0\0\0" : "\0bc", 3));
            std::strcpy(buffer.data(), "def");
        }
        EXPECT_EQ(allocator.holds("abc"), !secure);
        EXPECT_EQ(allocator.holds("def"), !secure);
    }
}

TEST(MemoryBuffer, NeitherShrinksNorSuffersFromAFailedGrowth) {
    testing::FailingAllocator allocator;
    MemoryBuffer buffer(allocator, true);
    buffer.resize(4);
    std::strcpy(buffer.data(), "abc");
    allocator.failFrom(1);
    buffer.resize(2);
    EXPECT_THROW(buffer.resize(5), zemtc::bad_alloc);
    EXPECT_STREQ(buffer.data(), "abc");
    EXPECT_EQ(buffer.size(), 4U);
}

}  // namespace
}  // namespace InterfacesCommon
