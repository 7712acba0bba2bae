// Which partition of a range node a row belongs to. Values and bounds are the texts of `PartitionValue::normalize`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Interfaces/Corvane/impl/routing/PartitionValue.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class Tracer;

/// The values of one partition.
struct RangeStep {
    using Type = Communication::Protocol::PartitionTypeEnum;

    enum class Kind : std::uint8_t {
        SingleValue,
        MultiValue,  ///< A range.
        Rest,        ///< What no other step holds, NULL included.
    };

    // Each returns whether the step holds some x for which `x op value` is true.
    bool contains_lt(std::string_view value, Type type) const noexcept;
    bool contains_le(std::string_view value, Type type) const noexcept;
    bool contains_eq(std::string_view value, Type type) const noexcept;
    bool contains_ge(std::string_view value, Type type) const noexcept;
    /// The parameter's scale or function says which value is the next one.
    bool contains_gt(std::string_view value, const PartitionParam& param) const noexcept;

    Kind kind;
    zemtc::string lowerBound;  ///< Inclusive; or the single value.
    zemtc::string upperBound;  ///< Exclusive.
};

/// The ballot of one search. Its array is kept from row to row.
class VoteCenter {
public:
    explicit VoteCenter(zemtc::allocator& allocator) noexcept : m_votes(allocator) {}

    /// Makes room for a ballot among `steps`. Throws `zemtc::bad_alloc`.
    void reserve(std::size_t steps);
    /// Begins a ballot for which there is room.
    void open(std::size_t steps) noexcept;
    void vote(std::size_t step) noexcept;

    /// The step that was the first to reach the highest count; 0 without votes.
    std::size_t leader() const noexcept { return m_leader; }
    /// Whether there is no vote, or a tie.
    bool isAmbiguous() const noexcept { return m_ambiguous; }

private:
    zemtc::vector<std::uint32_t> m_votes;
    std::uint32_t m_maxVotes = 0;
    std::size_t m_leader = 0;
    bool m_ambiguous = true;
};

/// Lets each parameter of a row vote for the steps that may hold rows which match it. The steps are taken to ascend,
/// with the rest at the end; that is not checked.
class RangeSearch {
public:
    /// Opens a ballot in `votes`. There is at least one step. The tracer may be null.
    RangeSearch(std::span<const RangeStep> steps, VoteCenter& votes, Tracer* tracer) noexcept;

    /// Returns false when the parameter's value is not computable.
    bool voteFor(const PartitionParam& param, const BoundRow& row, PartitionValue& renderer);

private:
    void search(const PartitionParam& param, std::string_view value);
    void searchNotEqual(const PartitionParam& param, std::string_view value);
    /// Votes for the steps from `first` to before `end`.
    void vote(std::size_t first, std::size_t end);
    void voteForRest();

    std::span<const RangeStep> m_steps;
    VoteCenter& m_votes;
    Tracer* m_tracer;
};

}  // namespace Corvane
