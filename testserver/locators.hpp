// The LOBs that a session's client may read.
#pragma once

#include <map>

#include "testserver/ids.hpp"
#include "testserver/result.hpp"
#include "testserver/work.hpp"

namespace testserver {

class Locators {
public:
    /// What a locator ends with.
    struct Owner {
        enum class Kind { Transaction, Cursor, Statement };

        Kind kind = Kind::Transaction;
        std::uint64_t id = 0;

        bool operator<(const Owner& other) const { return std::pair(kind, id) < std::pair(other.kind, other.id); }
    };

    /// Where values come from, and whose their locators are under the commit flag.
    struct Source {
        std::shared_ptr<const void> memory;
        Owner owner;
    };

    explicit Locators(Ids& ids) : m_ids(ids) {}

    /// Appends the value's descriptor with its first bytes, and keeps the value unless it is NULL.
    void appendDescriptor(Bytes& row, const Value& value, TypeCode code, const Source& source, const Work& work);

    Reply read(const Work& work);
    Reply find(const Work& work);

    void endAllOf(Owner owner);

private:
    /// A place in a LOB: the units and the bytes in front of it.
    struct Place {
        std::uint64_t units = 0;
        std::uint64_t bytes = 0;
    };

    struct Lob {
        std::shared_ptr<const void> memory;
        ByteView data;  ///< As it travels; empty when it is generated.
        Place end;
        Place latest;  ///< Where the last READLOB began.

        /// The place after so many units, or the end.
        Place placeOf(std::uint64_t units, Place from) const;
        Excerpt piece(std::uint64_t offset, std::size_t size) const;
        std::uint8_t optionsOf(std::uint64_t offset, std::size_t size) const;
    };

    Lob& lobOf(std::uint64_t id, const RequestPart& part, Findings& findings);

    Ids& m_ids;
    std::map<std::uint64_t, Lob> m_lobs;
    std::map<Owner, std::vector<std::uint64_t>> m_owned;
};

}  // namespace testserver
