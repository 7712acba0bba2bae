#include "Interfaces/node/src_napi/connection_string.hpp"

#include <gtest/gtest.h>

#include <utility>

#include "Interfaces/node/src_napi/connection_settings.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using Pairs = std::vector<std::pair<std::string, std::string>>;

Pairs readAll(std::string_view text) {
    Pairs pairs;
    ErrorInfo error;
    for (Attribute attribute; searchAttribute(text, attribute, error);) {
        pairs.emplace_back(attribute.key, attribute.value);
    }
    if (error.failed()) {
        pairs.emplace_back("error", std::to_string(error.code));
    }
    return pairs;
}

TEST(ConnectionString, ReadsPairsAndRefusesAMalformedText) {
    const Pairs refused = {{"K", "1"}, {"error", "-20040"}};
    const std::pair<std::string_view, Pairs> cases[] = {
        {" a = 1 ; b=x=y", {{"a", "1"}, {"b", "x=y"}}},
        {"K={a;b} ;L=' c;\" ';M=\"{d}\"", {{"K", "a;b"}, {"L", "c;\""}, {"M", "d"}}},
        {"K=a{b;c};L={ d }", {{"K", "a{b;c}"}, {"L", " d "}}},
        {"K=;L=1;M= ", {{"K", ""}, {"L", "1"}}},
        {"K=1;;L=2", {{"K", "1"}, {";L", "2"}}},
        {"K=1; ;; ", {{"K", "1"}}},
        {"K={", {{"K", ""}}},
        {"K=1;L", refused},
        {"K=1;L='2;M=3", refused},
        {"K=1;L={2;M=3", refused},
        {"K=1;L='2'x;M=3", refused},
        {"K=1;L={2}x;M=3", refused},
    };
    for (const auto& [text, pairs] : cases) {
        EXPECT_EQ(readAll(text), pairs) << text;
    }
}

TEST(ConnectionString, SplitsOnlyOutsideQuotesAndBraces) {
    using Pieces = std::vector<std::string_view>;
    EXPECT_EQ(splitPairs(""), Pieces{""});
    EXPECT_EQ(splitPairs("a=1;; b ;c={;} ;d=';';"), (Pieces{"a=1", "", " b ", "c={;} ", "d=';'", ""}));
    EXPECT_EQ(splitPairs("a=1;b='x;c=3"), (Pieces{"a=1", "b='x;c=3"}));
}

/// Every text of up to five characters that mean something to the parser.
std::vector<std::string> troublesomeTexts() {
    std::vector<std::string> texts{""};
    for (std::size_t index = 0; texts[index].size() < 5; ++index) {
        for (const char character : std::string_view("a;={}'\" ")) {
            texts.push_back(texts[index] + character);
        }
    }
    return texts;
}

TEST(ConnectionString, NoValueOfAnObjectAddsOrSwallowsAPair) {
    for (const std::string& value : troublesomeTexts()) {
        ConnectionStringWriter writer;
        writer.addProperty("K", value);
        writer.addProperty("L", "1");
        const Pairs pairs = readAll(writer.text());
        ASSERT_EQ(pairs.size(), 2) << writer.text();
        ASSERT_EQ(urlDecode(pairs[0].second), value) << writer.text();
        ASSERT_EQ(splitPairs(writer.text()).size(), 2) << writer.text();
    }
}

TEST(ConnectionString, PairsOfATextReadTheSameOnceTheyAreWrittenBack) {
    for (const std::string& value : troublesomeTexts()) {
        const std::string text = "K=" + value + ";L=1";
        ConnectionStringWriter writer;
        std::string_view rest = text;
        ErrorInfo error;
        for (Attribute attribute; searchAttribute(rest, attribute, error);) {
            writer.addAttribute(attribute);
        }
        ASSERT_TRUE(error.failed() || readAll(writer.text() + ";") == readAll(text)) << text;
    }
}

TEST(ConnectionString, WritesOrdinaryValuesAsTheyAreAndEncodesPasswords) {
    ConnectionStringWriter writer;
    for (const auto& [key, value] :
         Pairs{{"host", "h:1 %"}, {"Password", "a;=% -._~\xC3\xA4"}, {"passwd", "u;v"}, {"k;=", "{}"}}) {
        writer.addProperty(key, value);
    }
    EXPECT_EQ(writer.text(), "host=h:1 %;Password=a%3b%3d%25%20-._~%c3%a4;passwd={u;v};k%3b%3d={%7b%7d}");
    EXPECT_EQ(urlDecode("a%20b+%zz%4"), std::string("a b+\0%4", 7));
}

TEST(ConnectionString, TakesOutTheCredentials) {
    struct Case {
        std::string_view text, rest, uid, pwd;
    };
    for (const Case& row : {
             Case{"host=h:1;UID=u; Pwd = a%20b ; c=S", "host=h:1; c=S", "u", "a b"},
             Case{"uid=first;uid={u;pwd=x};PWD='p;q';password=z;", "password=z;", "u;pwd=x", "p;q"},
             Case{"k={a;UID=v};uid", "k={a;UID=v};uid", "-", "-"},
             Case{"UID=u", "UID=u", "-", "-"},
         }) {
        std::string uid = "-";
        std::string pwd = "-";
        EXPECT_EQ(removeUidPwdFromConnString(row.text, uid, pwd), row.rest);
        EXPECT_EQ(uid, row.uid) << row.text;
        EXPECT_EQ(pwd, row.pwd) << row.text;
    }
}

TEST(ConnectionSettings, ReadsNumbersByTheirPrefixAndClampsTheLimits) {
    using Settings = ConnectionSettings;
    struct Case {
        std::string key, value;
        std::int32_t Settings::*field;
        std::int32_t expected;
    };
    for (Case row : {
             Case{"maxpoolsize", " +12abc", &Settings::_max_pool_size, 12},
             Case{"resultSetRowSetSize", "many", &Settings::_result_set_row_set_size, 0},
             Case{"resultSetRowSetLimitKB", "20000", &Settings::_result_set_row_set_limit, 16777216},
             Case{"resultSetRowSetLimitKB", "-5", &Settings::_result_set_row_set_limit, 0},
             Case{"resultSetArrayLimitMB", "2047", &Settings::_result_set_array_limit, 2146435072},
             Case{"resultSetArrayLimitMB", "2048", &Settings::_result_set_array_limit, 2147483647},
             Case{"ISOLATIONLEVEL", "read uncommitted", &Settings::_isolation_level, 0},
             Case{"ISOLATIONLEVEL", "Repeatable Read", &Settings::_isolation_level, 2},
             Case{"ISOLATIONLEVEL", "serializable", &Settings::_isolation_level, 3},
         }) {
        Settings settings;
        EXPECT_FALSE(settings.checkProperty(row.key, row.value)) << row.key;
        EXPECT_EQ(settings.*row.field, row.expected) << row.key << '=' << row.value;
    }
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20
