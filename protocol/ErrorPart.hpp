// The ERROR part: the server's errors and warnings, an entry for each argument.
//
//     offset  0  code (4)       8  text length n (4)     13  SQLSTATE (5)
//             4  position (4)  12  level (1)             18  text (n), at least one more byte, up to a multiple of 8
#pragma once

#include <cstdint>
#include <string_view>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

class ErrorPart : public TypedPart {
public:
    static constexpr std::uint32_t ENTRY_HEADER_SIZE = 18;
    static constexpr std::uint32_t SQLSTATE_SIZE = 5;

    /// The texts lie in the part and are not terminated.
    struct Entry {
        std::int32_t code;
        std::int32_t position;  ///< In the statement's text.
        ErrorLevelEnum level;
        std::string_view sqlState;
        std::string_view text;  ///< CESU-8; cut at the end of the used data.
    };

    /// Visits the counted entries whose header lies in the used data. The part's view must outlive it.
    class ConstIterator {
    public:
        ConstIterator(const ErrorPart* part, bool atStart) noexcept;

        Entry operator*() const noexcept;
        ConstIterator& operator++() noexcept;
        bool operator==(const ConstIterator& other) const noexcept { return m_entriesLeft == other.m_entriesLeft; }

    private:
        void endWithoutHeader() noexcept;

        const ErrorPart* m_part;
        std::int32_t m_entriesLeft;
        std::int64_t m_cursor = 0;
    };

    using TypedPart::TypedPart;

    ConstIterator begin() const noexcept { return {this, true}; }
    ConstIterator end() const noexcept { return {this, false}; }
    /// A part without an entry must be treated like a missing one, or the server's error would read as a success.
    bool hasEntries() const noexcept { return begin() != end(); }

    /// Appends and counts an entry; `PI_BUFFER_FULL` when it doesn't fit.
    PI_Retcode addError(std::int32_t code, std::uint32_t position, std::uint32_t textLength, ErrorLevelEnum level,
                        const char* sqlState, const void* text) noexcept;

    static constexpr std::uint64_t getErrorSize(std::uint32_t textLength) noexcept {
        return padded(std::uint64_t{ENTRY_HEADER_SIZE} + textLength + 1);
    }
};

}  // namespace Communication::Protocol
