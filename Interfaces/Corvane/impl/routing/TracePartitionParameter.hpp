#pragma once

#include <array>
#include <string_view>

#include "protocol/PartitionInformationPart.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

/// Writes the parameter's index, its column's type and the comparison, as in "2: YEAR(DATE) EQ".
inline zemtc::ostream& operator<<(zemtc::ostream& stream, const Communication::Protocol::PartitionParameterInfo& info) {
    using Function = Communication::Protocol::PartitionParameterFunctionEnum;
    constexpr std::array COMPARISONS{" GT", " GE", " EQ", " NE", " LE", " LT"};

    const bool hasFunction = info.function == Function::YEAR || info.function == Function::MONTH;
    stream << info.parameterIndex << ": ";
    if (hasFunction) {
        stream << (info.function == Function::YEAR ? "YEAR(" : "MONTH(");
    }
    if (const std::string_view type = traceNameOf(info.typeCode); type != "UNKNOWN") {
        stream << type;
    } else {
        stream << "INVALID(" << static_cast<int>(info.typeCode) << ')';
    }
    const auto comparison = static_cast<std::size_t>(info.comparison);
    return stream << (hasFunction ? ")" : "") << (comparison < COMPARISONS.size() ? COMPARISONS[comparison] : "");
}

}  // namespace Corvane
