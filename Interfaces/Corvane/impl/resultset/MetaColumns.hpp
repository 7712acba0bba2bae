// The meta columns: negative column numbers through which an application reads properties of a result set itself.
#pragma once

#include <cstdint>

#include "include/Corvane.h"

namespace Corvane {

struct MetaColumn {
    enum Number : std::int32_t {
        SERVER_MEMORY_USAGE = -12,
        SERVER_CPU_TIME = -11,
        FETCH_SIZE = -10,
        CACHED_VIEW_REFRESH_TIMESTAMP = -2,
        CACHED_VIEW_MAXIMUM_AGE = -1,
    };

    Number number;
    const char* name;
    Corvane_HostType hostType;  ///< The only one that it can be read into.
    Corvane_SQLType sqlType;
};

inline constexpr MetaColumn META_COLUMNS[] = {
    {MetaColumn::SERVER_MEMORY_USAGE, "server memory usage", CORVANE_HOSTTYPE_INT8, CORVANE_SQLTYPE_BIGINT},
    {MetaColumn::SERVER_CPU_TIME, "server CPU time", CORVANE_HOSTTYPE_INT8, CORVANE_SQLTYPE_BIGINT},
    {MetaColumn::FETCH_SIZE, "resultset fetch size", CORVANE_HOSTTYPE_INT4, CORVANE_SQLTYPE_INT},
    {MetaColumn::CACHED_VIEW_REFRESH_TIMESTAMP, "cached view refresh timestamp", CORVANE_HOSTTYPE_UINT8,
     CORVANE_SQLTYPE_LONGDATE},
    {MetaColumn::CACHED_VIEW_MAXIMUM_AGE, "cached view maximum age", CORVANE_HOSTTYPE_UINT4, CORVANE_SQLTYPE_INT},
};

/// Returns null when the number is none of theirs.
constexpr const MetaColumn* findMetaColumn(std::int32_t number) noexcept {
    for (const MetaColumn& column : META_COLUMNS) {
        if (column.number == number) {
            return &column;
        }
    }
    return nullptr;
}

}  // namespace Corvane
