#include "Interfaces/Corvane/impl/routing/RangeSearch.hpp"

#include <algorithm>
#include <charconv>

#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using Comparison = Communication::Protocol::PartitionComparisonEnum;
using Function = Communication::Protocol::PartitionParameterFunctionEnum;
using Type = RangeStep::Type;

bool isNumeric(Type type) noexcept {
    return type == Type::FIXED || type == Type::FLOAT || type == Type::INT || type == Type::SDFLOAT ||
           type == Type::DECIMAL_FLOAT || type == Type::DOUBLE;
}

/// Of two numbers the shorter is the smaller.
bool compare_lt(std::string_view left, std::string_view right, Type type) noexcept {
    return left.size() != right.size() && isNumeric(type) ? left.size() < right.size() : left < right;
}

bool compare_gt(std::string_view first, std::string_view second, Type type) noexcept {
    return compare_lt(second, first, type);
}

bool compare_le(std::string_view left, std::string_view right, Type type) noexcept {
    return !compare_gt(left, right, type);
}

/// Returns the 32-bit number that is nearest to the one at the front of `text`; 0 without one.
std::int64_t leadingInteger(std::string_view text) noexcept {
    text.remove_prefix(text.starts_with('+') ? 1 : 0);
    std::int32_t number = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc::result_out_of_range) {
        return text.front() == '-' ? INT32_MIN : INT32_MAX;
    }
    return number;
}

/// For a date as YYYYMMDD: there a month is 100, and from one December to the next January it is 8900.
std::int64_t nextDay(std::int64_t date) noexcept {
    const std::int64_t day = date % 100;
    const std::int64_t year = date / 10000;
    if (day <= 27) {
        return date + 1;
    }
    switch (date / 100 % 100) {
    case 1:
    case 3:
    case 5:
    case 7:
    case 8:
    case 10: return date + (day <= 30 ? 1 : 101 - 31);
    case 12: return date + (day <= 30 ? 1 : 8901 - 31);
    case 4:
    case 6:
    case 9:
    case 11: return date + (day <= 29 ? 1 : 101 - 30);
    case 2:
        if (year % 4 == 0 && (year % 100 != 0 || year % 400 == 0)) {
            return date + (day == 28 ? 1 : 101 - 29);
        }
        return date + 101 - 28;
    default: return date;
    }
}

std::int64_t nextDate(std::int64_t date, Function function) noexcept {
    switch (function) {
    case Function::NONE: return nextDay(date);
    case Function::YEAR: return date + 1;
    case Function::MONTH: return date + (date % 100 > 11 ? 89 : 1);
    }
    return date;
}

/// Returns whether the next value of the column after `value` is below `bound`.
bool isSuccessorBelow(std::string_view value, std::string_view bound, const PartitionParam& param) noexcept {
    switch (param.info.typeCode) {
    case Type::INT: return leadingInteger(value) + 1 < leadingInteger(bound);
    case Type::LONGDATE:
    case Type::DATE:
    case Type::SECONDDATE: return nextDate(leadingInteger(value), param.info.function) < leadingInteger(bound);
    case Type::FIXED: {
        const int scale = param.column.scale != Conversion::NO_SCALE ? param.column.scale : 0;
        Fixed16 number;
        Fixed16 limit;
        if (number.fromString(value, scale) == CORVANE_OK && limit.fromString(bound, scale) == CORVANE_OK) {
            return number.unscaled() + 1 < limit.unscaled();
        }
        break;
    }
    default: break;
    }
    return compare_gt(bound, value, param.info.typeCode);
}

}  // namespace

// ---- One step

bool RangeStep::contains_lt(std::string_view value, Type type) const noexcept {
    return kind == Kind::Rest || compare_lt(lowerBound, value, type);
}

bool RangeStep::contains_le(std::string_view value, Type type) const noexcept {
    return kind == Kind::Rest || compare_le(lowerBound, value, type);
}

bool RangeStep::contains_eq(std::string_view value, Type type) const noexcept {
    return kind == Kind::SingleValue ? lowerBound == value : contains_le(value, type) && contains_ge(value, type);
}

bool RangeStep::contains_ge(std::string_view value, Type type) const noexcept {
    return kind == Kind::SingleValue ? compare_le(value, lowerBound, type)
                                     : kind == Kind::Rest || compare_lt(value, upperBound, type);
}

bool RangeStep::contains_gt(std::string_view value, const PartitionParam& param) const noexcept {
    if (value.empty() || kind == Kind::Rest) {
        return true;
    }
    return kind == Kind::SingleValue ? compare_gt(lowerBound, value, param.info.typeCode)
                                     : isSuccessorBelow(value, upperBound, param);
}

// ---- The ballot

void VoteCenter::reserve(std::size_t steps) {
    if (steps > m_votes.size()) {
        m_votes.resize(steps);
    }
}

void VoteCenter::open(std::size_t steps) noexcept {
    std::fill_n(m_votes.data(), steps, 0U);
    m_maxVotes = 0;
    m_leader = 0;
    m_ambiguous = true;
}

void VoteCenter::vote(std::size_t step) noexcept {
    const std::uint32_t count = ++m_votes[step];
    if (count > m_maxVotes) {
        m_maxVotes = count;
        m_leader = step;
        m_ambiguous = false;
    } else if (count == m_maxVotes) {
        m_ambiguous = true;
    }
}

// ---- The search

RangeSearch::RangeSearch(std::span<const RangeStep> steps, VoteCenter& votes, Tracer* tracer) noexcept
    : m_steps(steps), m_votes(votes), m_tracer(tracer) {
    m_votes.open(steps.size());
}

bool RangeSearch::voteFor(const PartitionParam& param, const BoundRow& row, PartitionValue& renderer) {
    const std::optional<std::string_view> value = renderer.normalize(param, row);
    if (!value) {
        return false;
    }
    if (row.find(param.info.parameterIndex)->indicator(row.row, row.rowSize) == CORVANE_NULL_DATA) {
        voteForRest();
    } else {
        TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "NORMALIZED PARAMETER VALUE FOR RANGE SEARCHING:\"" << *value << '"');
        search(param, *value);
    }
    return true;
}

void RangeSearch::search(const PartitionParam& param, std::string_view value) {
    const Type type = param.info.typeCode;
    const std::size_t count = m_steps.size();
    const auto firstWith = [this](const auto& holds) {
        return static_cast<std::size_t>(std::find_if(m_steps.begin(), m_steps.end(), holds) - m_steps.begin());
    };
    const auto voteUpTo = [&](std::size_t end) {
        vote(0, end);
        if (end < count) {
            voteForRest();
        }
    };
    switch (param.info.comparison) {
    case Comparison::EQ: {
        const std::size_t found = firstWith([&](const RangeStep& step) { return step.contains_eq(value, type); });
        vote(found, std::min(found + 1, count));
        break;
    }
    case Comparison::GE: vote(firstWith([&](auto& step) { return step.contains_ge(value, type); }), count); break;
    case Comparison::GT: vote(firstWith([&](auto& step) { return step.contains_gt(value, param); }), count); break;
    case Comparison::LE: voteUpTo(firstWith([&](auto& step) { return !step.contains_le(value, type); })); break;
    case Comparison::LT: voteUpTo(firstWith([&](auto& step) { return !step.contains_lt(value, type); })); break;
    case Comparison::NE: searchNotEqual(param, value); break;
    default: break;
    }
}

// After the step of the value itself, all hold others.
void RangeSearch::searchNotEqual(const PartitionParam& param, std::string_view value) {
    const Type type = param.info.typeCode;
    for (std::size_t index = 0; index < m_steps.size(); ++index) {
        const RangeStep& step = m_steps[index];
        const bool holdsOthers = step.contains_lt(value, type) || step.contains_gt(value, param);
        if (!holdsOthers || step.contains_eq(value, type)) {
            vote(holdsOthers ? index : index + 1, m_steps.size());
            return;
        }
        vote(index, index + 1);
    }
}

void RangeSearch::vote(std::size_t first, std::size_t end) {
    for (; first < end; ++first) {
        TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "VOTING RANGE[" << first + 1 << ']');
        m_votes.vote(first);
    }
}

void RangeSearch::voteForRest() {
    if (m_steps.back().kind == RangeStep::Kind::Rest) {
        vote(m_steps.size() - 1, m_steps.size());
    }
}

}  // namespace Corvane
