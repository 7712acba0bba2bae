#include "Interfaces/Corvane/impl/errors/ErrorDetails.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/errors/ErrorTable.hpp"

namespace Corvane {
namespace {

constexpr std::int32_t CLIENT_ERROR_POSITION = 1;

constexpr bool isBetween(std::int32_t code, std::int32_t lowest, std::int32_t highest) noexcept {
    return code >= lowest && code <= highest;
}

constexpr std::int32_t severityOf(std::int32_t sqlCode) noexcept {
    const bool downgraded = !isBetween(sqlCode, -ErrorDetails::DOWNGRADE_OFFSET, ErrorDetails::DOWNGRADE_OFFSET);
    return downgraded || isBetween(sqlCode, -11099, -11000) ? ErrorDetails::Warning : ErrorDetails::Failure;
}

/// The SQL codes of a reconnected session, of a result set lost by that, of a failed connect and of failed routing.
constexpr bool isDowngradable(std::int32_t sqlCode) noexcept {
    return sqlCode == -10108 || sqlCode == -10516 || isBetween(sqlCode, -10712, -10709) ||
           isBetween(sqlCode, -10731, -10729);
}

ErrorDetails makeClientError(const ErrorTableEntry& row, MessageArguments arguments, zemtc::allocator& allocator) {
    const ErrorMessage message(row.message, arguments);
    return {row.sqlCode, severityOf(row.sqlCode), CLIENT_ERROR_POSITION, row.sqlState, message.view(), allocator};
}

}  // namespace

ErrorDetails::ErrorDetails(std::int32_t code, std::int32_t level, std::int32_t errorPosition, const char* state,
                           std::string_view text, zemtc::allocator& allocator)
    : errorCode(code), severity(level), position(errorPosition), errorText(text, allocator) {
    for (std::size_t i = 0; state != nullptr && i < SQL_STATE_LENGTH && state[i] != '\0'; ++i) {
        sqlState[i] = state[i];
    }
}

ErrorDetails::ErrorDetails(ErrorCode code, MessageArguments arguments, zemtc::allocator& allocator)
    : ErrorDetails(makeClientError(internal::findErrorTableEntry(code), arguments, allocator)) {}

ErrorDetails::ErrorDetails(const ErrorDetails& other, zemtc::allocator& allocator)
    : errorCode(other.errorCode),
      severity(other.severity),
      position(other.position),
      fieldIndex(other.fieldIndex),
      rowIndex(other.rowIndex),
      errorText(other.errorText, allocator) {
    std::ranges::copy(other.sqlState, sqlState);
}

zemtc::allocator& ErrorDetails::allocatorOf(ConnectionItem& item) noexcept {
    return item.getAllocator();
}

bool ErrorDetails::downgradeToWarning() noexcept {
    if (!isDowngradable(errorCode)) {
        return false;
    }
    errorCode -= DOWNGRADE_OFFSET;
    severity = Warning;
    return true;
}

std::size_t concat(zemtc::smart_ptr<ErrorCollection>& dest, const ErrorCollection& records, zemtc::allocator& allocator,
                   bool onlyDowngradable) {
    if (!dest) {
        dest = zemtc::make_smart<ErrorCollection>(allocator, allocator);
    }
    const std::size_t oldSize = dest->size();
    for (const ErrorDetails& record : records) {
        if (!onlyDowngradable) {
            dest->push_back(record);
        } else if (isDowngradable(record.errorCode)) {
            dest->emplace_back(record).downgradeToWarning();
        }
    }
    return dest->size() - oldSize;
}

}  // namespace Corvane
