#include "Interfaces/Corvane/impl/trace/TraceNumeric.hpp"

#include <gtest/gtest.h>

#include "testing/printed.hpp"

namespace Corvane {
namespace {

TEST(TraceNumeric, PrintsBytesAsNumbersAndTheScaleWithItsSign) {
    EXPECT_EQ(testing::printed(SQL_NUMERIC_STRUCT{200, -2, 1, {0x39, 0xAB}}),
              "SQL_NUMERIC_STRUCT(precision=200(ignored for input), scale=-2, sign=1, "
              "val=39AB0000000000000000000000000000)");
}

}  // namespace
}  // namespace Corvane
