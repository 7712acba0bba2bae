#include "Interfaces/Corvane/impl/ErrorTable.hpp"

#include <algorithm>
#include <array>
#include <cstddef>

namespace Corvane::internal {
namespace {

constexpr ErrorTableEntry rows[] = {
#define CORVANE_ERROR(code, Name, sqlCode, sqlState, format) {ErrorCode::Name, sqlCode, sqlState, format},
#include "Interfaces/Corvane/impl/ErrorTable.inc"
#undef CORVANE_ERROR
};

constexpr std::size_t codeCount = [] {
    std::size_t count = 0;
    for (const ErrorTableEntry& row : rows) {
        count = std::max(count, static_cast<std::size_t>(row.code) + 1);
    }
    return count;
}();

static_assert(rows[0].code == ErrorCode::Unknown, "a code without a row is left with the index 0");

constexpr auto rowIndexByCode = [] {
    std::array<std::uint16_t, codeCount> indexes{};
    for (std::size_t index = 0; index < std::size(rows); ++index) {
        indexes[static_cast<std::size_t>(rows[index].code)] = static_cast<std::uint16_t>(index);
    }
    return indexes;
}();

}  // namespace

constinit const std::span<const ErrorTableEntry> errordata = rows;

const ErrorTableEntry& findErrorTableEntry(ErrorCode code) noexcept {
    const auto number = static_cast<std::size_t>(code);
    return rows[number < codeCount ? rowIndexByCode[number] : 0];
}

}  // namespace Corvane::internal
