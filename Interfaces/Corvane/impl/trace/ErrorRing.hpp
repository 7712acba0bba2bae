#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Interfaces/Corvane/impl/trace/TraceText.hpp"
#include "zemt/map.hpp"
#include "zemt/memory.hpp"

namespace Corvane {

/// Holds the trace back until one of certain errors occurs, and then writes an error section: the text that led up to
/// the error, a marker, and at most one ring of the text that follows. It has no lock.
class ErrorRing {
public:
    static constexpr std::int32_t UNLIMITED = -1;

    /// The sections go to `sink`.
    ErrorRing(TraceSink& sink, zemtc::allocator& allocator)
        : m_sink(sink), m_allocator(allocator), m_occurrences(allocator) {}

    /// Starts the count of every code at 0. Another size discards the text. Throws `zemtc::bad_alloc`, and then keeps
    /// the ring that it had.
    void configure(std::span<const std::int32_t> codes, std::int32_t maximumOccurrences, std::size_t size);
    /// Forgets the codes, the text and an open section.
    void clear() noexcept;

    /// The chunk that fills the ring while a section is open ends that section, and is dropped.
    void add(std::string_view text);

    /// Starts a section if the code is one of those configured and hasn't reached the maximum.
    void noteError(std::int32_t code);
    /// Does nothing unless a section is open.
    void endSection();

private:
    void store(std::string_view text) noexcept;
    void writeContent(bool fromWholeLine);
    void writeOccurrence(TraceText& text) const noexcept;
    void empty() noexcept;

    TraceSink& m_sink;
    zemtc::allocator& m_allocator;
    zemtc::map<std::int32_t, std::int64_t> m_occurrences;  ///< The sections written for each code.
    std::int32_t m_maximumOccurrences = UNLIMITED;

    zemtc::auto_ptr<char> m_ring;
    std::size_t m_size = 0;
    std::size_t m_fill = 0;            ///< Where the next byte goes.
    bool m_wrapped = false;            ///< Older text is from `m_fill` to the end.
    std::uint64_t m_skippedLines = 0;  ///< The line ends that were overwritten.

    bool m_dumping = false;  ///< A section is open, for this code and occurrence:
    std::int32_t m_sectionCode = 0;
    std::int64_t m_sectionOccurrence = 0;
};

}  // namespace Corvane
