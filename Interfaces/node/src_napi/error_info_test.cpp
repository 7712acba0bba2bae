#include "Interfaces/node/src_napi/error_info.hpp"

#include <gtest/gtest.h>

#include <cstring>
#include <tuple>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using Fields = std::tuple<std::int32_t, std::string, std::string>;

Fields fieldsOf(const ErrorInfo& error) {
    return {error.code, error.message, error.sqlState};
}

/// Puts a library into the table whose last error is -7 with this text. It fills all the room it is given, and writes
/// no NUL of its own.
void setLibraryError(std::string_view text) {
    static std::string_view current;
    current = text;
    g_api.vexel_error_length = [](dqapi_connection*) { return current.size(); };
    g_api.vexel_error = [](dqapi_connection*, char* buffer, std::size_t size) -> std::int32_t {
        current.copy(buffer, size);
        return -7;
    };
    g_api.vexel_sqlstate = [](dqapi_connection*, char* buffer, std::size_t size) {
        std::memset(buffer, 'S', size);
        return size;
    };
}

TEST(ErrorInfo, KeepsACodeThatHasNoText) {
    ErrorInfo error;
    getErrorMsg(AddonError{-20010}, error);
    EXPECT_EQ(fieldsOf(error), Fields(-20010, "Unknown Error", "HY000"));
}

TEST(ErrorInfo, ReadsTheLibrarysTextWithOrWithoutItsNul) {
    for (const std::string_view text : {std::string_view("full"), std::string_view("full", 5)}) {
        setLibraryError(text);
        ErrorInfo error;
        getErrorMsg(nullptr, error);
        EXPECT_EQ(fieldsOf(error), Fields(-7, "full", "SSSSSS"));
    }
}

TEST(ErrorInfo, TakesNoTextForNoErrorUnlessTheCallHasFailed) {
    for (const std::string_view text : {std::string_view(), std::string_view("", 1)}) {
        setLibraryError(text);
        ErrorInfo error;
        getErrorMsg(nullptr, error);
        EXPECT_FALSE(error.failed());
        getFailureMsg(nullptr, error);
        EXPECT_EQ(fieldsOf(error), Fields(-20008, "An error occurred", "HY000"));
    }
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20
