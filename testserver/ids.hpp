// Statement ids, cursor ids and locators.
#pragma once

#include <atomic>

#include "testserver/reader.hpp"
#include "testserver/settings.hpp"

namespace testserver {

/// Gives out one kind of id in one session, from a range that no other has unless a test has fixed its start.
class Ids {
public:
    explicit Ids(const Settings& settings)
        : m_first(settings.fixed.firstId.value_or(++s_ranges << kRangeBits)), m_next(m_first) {}

    std::uint64_t next() { return m_next++; }

    /// Throws `Malformed` for an id, which stood at `offset`, that the session never got.
    void expectGiven(std::uint64_t id, std::size_t offset, const char* subject) const {
        if (id < m_first || id >= m_next) {
            throw Malformed(offset, subject, std::to_string(id), "one that this session has got");
        }
    }

private:
    static constexpr int kRangeBits = 36;
    static inline std::atomic<std::uint64_t> s_ranges = 0;

    const std::uint64_t m_first;
    std::uint64_t m_next;
};

/// The first id in the request's part of this kind; nothing without one.
inline std::optional<std::uint64_t> peekId(const Request& request, PartKind kind) {
    const RequestPart* const part = request.find(kind);
    return part != nullptr && part->data.size() >= 8 ? std::optional(load<std::uint64_t>(part->data, 0)) : std::nullopt;
}

}  // namespace testserver
