// The enumerations of the exported client interface that the base libraries need as well. Depends on nothing.
#pragma once

#include <cstdint>

/// The result of every exported operation that reports success or failure.
enum Corvane_Retcode : std::int32_t {
    CORVANE_OK = 0,
    CORVANE_NOT_OK = 1,               ///< The reason is in the handle's error list.
    CORVANE_DATA_TRUNC = 2,           ///< A value did not fit the application's buffer.
    CORVANE_OVERFLOW = 3,             ///< Numeric overflow in a conversion.
    CORVANE_SUCCESS_WITH_INFO = 4,    ///< Success with warnings.
    CORVANE_BUFFER_FULL = 5,          ///< An output buffer is full.
    CORVANE_NEED_DATA = 99,           ///< The application must supply data at execute.
    CORVANE_NO_DATA_FOUND = 100,      ///< No (further) row, entry or data.
    CORVANE_INVALID_OBJECT = -10909,  ///< The object is not usable.
};

/// The level of a trace statement. It is written when the level of its category is at least this high.
enum Corvane_TraceLevel : std::int32_t {
    CORVANE_TRACE_NONE = 0,
    CORVANE_TRACE_FATAL = 1,
    CORVANE_TRACE_ERROR = 2,
    CORVANE_TRACE_WARNING = 3,
    CORVANE_TRACE_INFO = 4,
    CORVANE_TRACE_DEBUG = 15,
};

/// The scope of the character encodings.
struct Corvane_StringEncodingType {
    enum Encoding : std::int32_t {
        Ascii = 1,        ///< One byte a character, U+0000 to U+00FF.
        UCS2 = 2,         ///< Most significant byte first.
        UCS2Swapped = 3,  ///< Least significant byte first.
        UTF8 = 4,
        CESU8 = 5,        ///< The encoding of the wire protocol.
        UCS4 = 8,         ///< Most significant byte first.
        UCS4Swapped = 9,  ///< Least significant byte first.
    };
};
