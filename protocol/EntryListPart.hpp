// The base of the parts whose arguments are entries of one fixed size.
#pragma once

#include <cstddef>
#include <cstdint>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

/// The view has a current entry, at first the first one. Adding an entry moves it on by one.
template <std::size_t EntrySize>
class EntryListPart : public TypedPart {
public:
    using TypedPart::TypedPart;

    /// Goes to the next entry; `PI_NO_DATA_FOUND` when the part counts or holds no further one.
    PI_Retcode next() noexcept {
        if (!hasEntry(m_index + 1)) {
            return PI_NO_DATA_FOUND;
        }
        ++m_index;
        return PI_OK;
    }

protected:
    using Entry = unsigned char[EntrySize];

    /// `PI_BUFFER_FULL` for a null view or without room.
    PI_Retcode addEntry(const Entry& entry) noexcept {
        const PI_Retcode result = AddArgument(entry, EntrySize);
        m_index += result == PI_OK ? 1 : 0;
        return result;
    }

    /// `PI_NOT_OK` for a null view, `PI_NO_DATA_FOUND` when the part doesn't count or hold the current entry.
    PI_Retcode getEntry(Entry& entry) const noexcept {
        if (!isValid()) {
            return PI_NOT_OK;
        }
        return hasEntry(m_index) ? getData(entry, m_index * EntrySize, EntrySize) : PI_NO_DATA_FOUND;
    }

private:
    bool hasEntry(std::int64_t index) const noexcept {
        return index < getArgumentCount() && holds(index * EntrySize, EntrySize);
    }

    std::int64_t m_index = 0;
};

}  // namespace Communication::Protocol
