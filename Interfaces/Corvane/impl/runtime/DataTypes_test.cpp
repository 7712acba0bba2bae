#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"

#include <gtest/gtest.h>

namespace {

TEST(DataTypes, HaveTheirOwnNamesOrAreUnknown) {
    const struct {
        int number;
        const char* sqlType;
        const char* hostType;
    } cases[] = {
        {-1, "UNKNOWN", "UNKNOWN"},      {0, "NULL", "*** NOT SET ***"},     {3, "INT", "UNKNOWN"},
        {8, "UNKNOWN", "INT2"},          {20, "TIMESTAMP_LTZ", "UCS2 (BE)"}, {33, "BSTRING", "UNKNOWN"},
        {44, "UNKNOWN", "Tavec ITAB"},   {74, "ST_GEOMETRY", "UNKNOWN"},     {97, "HALF_VECTOR", "UNKNOWN"},
        {100, "UNKNOWN", "USERDEFINED"}, {129, "UNKNOWN", "UNKNOWN"},
    };
    for (const auto& row : cases) {
        EXPECT_STREQ(Corvane::sqltype_tostr(static_cast<Corvane_SQLType>(row.number)), row.sqlType);
        EXPECT_STREQ(Corvane::hosttype_tostr(static_cast<Corvane_HostType>(row.number)), row.hostType);
    }
}

}  // namespace
