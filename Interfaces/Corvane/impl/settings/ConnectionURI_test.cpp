#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"

#include <gtest/gtest.h>

#include <string>

#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"

namespace Corvane {
namespace {

class ConnectionURITest : public testing::Test {
protected:
    ConnectionURI withArguments(const std::string& list) { return {("znvq:remote://h:1/" + list).c_str(), allocator}; }

    testing::FailingAllocator allocator;
};

TEST_F(ConnectionURITest, SplitsOffTheHostPart) {
    for (const std::string host : {"h:1234", "", "[fe80::1]:30015", "[a/b]:1", "[::1]"}) {
        const std::string text = "znvq:remote://" + host + "/a=1/2";
        const ConnectionURI uri(text.c_str(), allocator);
        EXPECT_STREQ(uri.getProtocol().c_str(), ConnectionURI::ZNVQ_SCHEME);
        EXPECT_STREQ(uri.getChannel().c_str(), "remote");
        EXPECT_EQ(uri.getHostPart().c_str(), host);
        EXPECT_STREQ(uri.getArgument("a"), "1/2");
        EXPECT_EQ(uri.getFullText(), text);
    }
}

TEST_F(ConnectionURITest, RefusesAMalformedTextWithoutShowingItsValues) {
    const std::pair<const char*, std::string> cases[] = {
        {nullptr, "(null pointer)"},
        {"", ""},
        {"znvq-remote://h/", "znvq-remote://h/"},
        {"znvq:remote:/h/", "znvq:remote:/h/"},
        {"znvq:remote:", "znvq:remote:"},
        {"znvq:remote://h:1234", "znvq:remote://h:1234"},
        {"znvq:remote://[h/PWD=secret&KEY=secret", "znvq:remote://[h/PWD=***"},
    };
    for (const auto& [text, shown] : cases) {
        const auto parse = [&, text = text] { ConnectionURI(text, allocator); };
        EXPECT_EQ(testing::messageOf<zemtc::exception>(parse), "Invalid communication URI: " + shown);
    }
    EXPECT_STREQ(zemtc::error_code::error_no_to_text(200100), "Invalid communication URI: $uri$");
    EXPECT_STREQ(CORVANE__ERR_CORVANE_INVALID_COMMUNICATIONURI().name(), "ERR_CORVANE_INVALID_COMMUNICATIONURI");
}

TEST_F(ConnectionURITest, ReadsTheArgumentList) {
    const struct {
        const char* list;
        const char* name;
        const char* value;
    } cases[] = {
        {"", "a", nullptr},           {"encrypt=TRUE&Encrypt=false", "ENCRYPT", "false"},
        {"a=b=c", "a", "b=c"},        {"flag&a=1", "Flag", ""},
        {"a=1&&b=2", "", ""},         {"a=1&&b=2", "b", "2"},
        {"=x", nullptr, "x"},         {"a=1&", "", nullptr},
        {"a_=1&ab=2&a=3", "A_", "1"}, {"\xE4=\xFF\xC3", "\xE4", "\xFF\xC3"},
        {"\xE4=1", "\xC4", nullptr},
    };
    for (const auto& [list, name, value] : cases) {
        EXPECT_STREQ(withArguments(list).getArgument(name), value) << list;
    }
}

TEST_F(ConnectionURITest, ReadsBooleansAsConnectPropertiesDo) {
    const struct {
        const char* value;
        bool isTrue;
        bool isExplicitlyFalse;
    } cases[] = {{"1", true, false}, {"true", true, false},  {"Yes", true, false}, {"on", true, false},
                 {"0", false, true}, {"False", false, true}, {"no", false, true},  {"off", false, true},
                 {"", false, false}, {"2", false, false}};
    for (const auto& [value, isTrue, isExplicitlyFalse] : cases) {
        const ConnectionURI uri = withArguments(std::string("x=") + value);
        EXPECT_EQ(uri.getBooleanArgument("x", !isTrue), isTrue) << value;
        EXPECT_EQ(uri.getExplicitlyFalseBooleanArgument("x"), isExplicitlyFalse) << value;
    }
    const ConnectionURI uri = withArguments("=0");
    EXPECT_TRUE(uri.getBooleanArgument("x", true));
    EXPECT_FALSE(uri.getExplicitlyFalseBooleanArgument("x"));
    EXPECT_FALSE(uri.getExplicitlyFalseBooleanArgument(nullptr));
}

TEST_F(ConnectionURITest, ClampsNumbers) {
    const std::pair<std::string, std::uint32_t> cases[] = {
        {"y=1", 7},
        {"x= +42abc", 42},
        {"x=-1", 7},
        {"x=abc", 7},
        {"x=", 7},
        {"x=0x10", 0},
        {"x=010", 10},
        {"x=4294967296", 4294967295},
        {"x=99999999999999999999", 4294967295},
        {"x=-99999999999999999999", 7},
    };
    for (const auto& [list, number] : cases) {
        EXPECT_EQ(withArguments(list).getUIntArgument("x", 7), number) << list;
    }
}

TEST_F(ConnectionURITest, AnArgumentThatIsSetChangesNoOther) {
    ConnectionURI uri = withArguments("databaseName=old&sslValidateCertificate=true");
    uri.setArgument("DatabaseName", "x&sslValidateCertificate=false");
    allocator.failFrom(1);  // reading needs no memory
    EXPECT_STREQ(uri.getArgument("databaseName"), "x&sslValidateCertificate=false");
    EXPECT_TRUE(uri.getBooleanArgument("sslValidateCertificate", false));
    EXPECT_EQ(uri.getArgument(std::string(100, 'n').c_str()), nullptr);
}

TEST_F(ConnectionURITest, ACopyOutlivesItsSourceAndLeaksNothingWithoutMemory) {
    const std::string name(60, 'n');
    testing::failEachAllocation([&](zemtc::allocator& failing) {
        const ConnectionURI copy(ConnectionURI(("a:b://" + name + "/" + name + "=1&b=2").c_str(), failing), allocator);
        EXPECT_EQ(static_cast<testing::FailingAllocator&>(failing).liveBlocks(), 0U);
        EXPECT_EQ(copy.getHostPart().c_str(), name);
        EXPECT_STREQ(copy.getArgument(name.c_str()), "1");
    });
}

}  // namespace
}  // namespace Corvane
