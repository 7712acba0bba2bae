#include "Interfaces/Corvane/impl/errors/ErrorTable.hpp"

#include <algorithm>
#include <array>
#include <cstddef>

namespace Corvane::internal {
namespace {

constexpr ErrorTableEntry ROWS[] = {
#define CORVANE_ERROR(code, Name, sqlCode, sqlState, format) {ErrorCode::Name, sqlCode, sqlState, format},
#include "Interfaces/Corvane/impl/errors/ErrorTable.inc"
#undef CORVANE_ERROR
};

constexpr std::size_t CODE_COUNT = [] {
    std::size_t count = 0;
    for (const ErrorTableEntry& row : ROWS) {
        count = std::max(count, static_cast<std::size_t>(row.code) + 1);
    }
    return count;
}();

static_assert(ROWS[0].code == ErrorCode::Unknown, "a code without a row is left with the index 0");

constexpr auto ROW_INDEX_BY_CODE = [] {
    std::array<std::uint16_t, CODE_COUNT> indexes{};
    for (std::size_t index = 0; index < std::size(ROWS); ++index) {
        indexes[static_cast<std::size_t>(ROWS[index].code)] = static_cast<std::uint16_t>(index);
    }
    return indexes;
}();

}  // namespace

constinit const std::span<const ErrorTableEntry> errordata = ROWS;

const ErrorTableEntry& findErrorTableEntry(ErrorCode code) noexcept {
    const auto number = static_cast<std::size_t>(code);
    return ROWS[number < CODE_COUNT ? ROW_INDEX_BY_CODE[number] : 0];
}

}  // namespace Corvane::internal
