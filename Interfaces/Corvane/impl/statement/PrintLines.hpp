#pragma once

#include <cstddef>
#include <cstdint>

#include "include/Corvane.h"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class Statement;
struct ReplyContents;

/// The lines that procedures have printed during one execution, and how far the application has read them.
class PrintLines {
public:
    explicit PrintLines(zemtc::allocator& allocator) noexcept : m_lines(allocator) {}

    /// Appends the lines of a reply. Throws `zemtc::bad_alloc`.
    void take(const ReplyContents& reply);
    void clear() noexcept;

    /// Converts the next line, or after CORVANE_DATA_TRUNC the rest of the same. Returns CORVANE_NO_DATA_FOUND after
    /// the last.
    Corvane_Retcode read(Statement& statement, Corvane_HostType type, void* buffer, long long* lengthIndicator,
                         long long size, bool terminate);

private:
    zemtc::vector<zemtc::string> m_lines;  ///< In CESU-8.
    std::size_t m_next = 0;                ///< The line to be read.
    std::int64_t m_position = 1;           ///< In that line, as the converters count.
};

}  // namespace Corvane
