// One error or warning, from the server or from the client itself.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/impl/errors/ErrorCode.hpp"
#include "Interfaces/Corvane/impl/errors/ErrorMessage.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class ConnectionItem;

/// A plain value. Building or copying one may throw `zemtc::bad_alloc`.
struct ErrorDetails {
    /// The error levels of the wire protocol, and what is read where there is no record.
    enum Severity : std::int32_t { Warning = 0, Failure = 1, Fatal = 2, NoRecord = 3 };

    static constexpr std::size_t SQL_STATE_LENGTH = 5;
    /// What a downgrade to a warning takes off the code.
    static constexpr std::int32_t DOWNGRADE_OFFSET = 10000000;

    /// A record without field and row. `state` may be null and needs no terminator after its five characters.
    ErrorDetails(std::int32_t code, std::int32_t level, std::int32_t errorPosition, const char* state,
                 std::string_view text, zemtc::allocator& allocator);

    /// A client error without field and row.
    ErrorDetails(ErrorCode code, MessageArguments arguments, zemtc::allocator& allocator);
    template <IsMessageArgument... Arguments>
    ErrorDetails(ConnectionItem& item, ErrorCode code, const Arguments&... arguments)
        : ErrorDetails(code, {arguments...}, allocatorOf(item)) {}

    ErrorDetails(const ErrorDetails& other, zemtc::allocator& allocator);

    bool isWarning() const noexcept { return severity == Warning; }

    /// Turns an error that a reconnect or another route has made good into a warning. False for every other record.
    bool downgradeToWarning() noexcept;

    std::int32_t errorCode;  ///< The SQL code.
    std::int32_t severity;
    std::int32_t position;  ///< As the server sent it; 1 for a client error.
    std::int32_t fieldIndex = -1;
    std::int64_t rowIndex = -1;
    char sqlState[SQL_STATE_LENGTH + 1] = {};  ///< Empty when there is none.
    zemtc::string errorText;

private:
    static zemtc::allocator& allocatorOf(ConnectionItem& item) noexcept;
};

using ErrorCollection = zemtc::vector<ErrorDetails>;

/// Appends copies of `records`, which is another collection than `dest`, and returns their number. With
/// `onlyDowngradable` it takes only those that can be downgraded, as warnings. An absent `dest` is made on `allocator`.
std::size_t concat(zemtc::smart_ptr<ErrorCollection>& dest, const ErrorCollection& records, zemtc::allocator& allocator,
                   bool onlyDowngradable);

}  // namespace Corvane
