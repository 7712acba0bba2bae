// Reads the data of a request's part, and never beyond it.
#pragma once

#include <stdexcept>

#include "testserver/request.hpp"

namespace testserver {

/// Thrown for a request that can't be decoded: it gets a complaint and an error reply.
struct Malformed : std::runtime_error {
    Malformed(std::size_t offset, const std::string& subject, std::string found, std::string expected)
        : std::runtime_error(subject), offset(offset), found(std::move(found)), expected(std::move(expected)) {}

    std::size_t offset;
    std::string found;
    std::string expected;
};

/// The first part of this kind. Throws `Malformed` when there is none.
inline const RequestPart& requiredPart(const Request& request, PartKind kind) {
    const RequestPart* const part = request.find(kind);
    if (part == nullptr) {
        throw Malformed(at::firstPart, "the list of parts", listed(request.kinds()),
                        "one with " + std::to_string(static_cast<int>(kind)));
    }
    return *part;
}

/// Every operation throws `Malformed` when the data isn't there.
class Reader {
public:
    explicit Reader(const RequestPart& part) : m_data(part.data), m_start(part.dataOffset()) {}

    /// How far it has come in the part's data, and in the request.
    std::size_t position() const { return m_position; }
    std::size_t offset() const { return m_start + m_position; }
    std::size_t rest() const { return m_data.size() - m_position; }

    ByteView bytes(std::size_t size) {
        if (size > rest()) {
            throw Malformed(offset(), "the rest of the part", std::to_string(rest()),
                            "at least " + std::to_string(size));
        }
        m_position += size;
        return m_data.substr(m_position - size, size);
    }

    template <class Number>
    Number number() {
        return load<Number>(bytes(sizeof(Number)), 0);
    }

    template <class Number>
    Number numberFrom(Number least, const char* subject) {
        const auto found = number<Number>();
        if (found < least) {
            throw Malformed(offset() - sizeof found, subject, std::to_string(found),
                            "at least " + std::to_string(least));
        }
        return found;
    }

    template <class Number>
    void expectNumber(Number expected, const char* subject) {
        if (const auto found = number<Number>(); found != expected) {
            throw Malformed(offset() - sizeof found, subject, std::to_string(found), std::to_string(expected));
        }
    }

    /// What `appendWithLength` has written, in any of its forms.
    ByteView bytesWithLength() {
        const auto first = number<std::uint8_t>();
        if (first > 247) {
            throw Malformed(offset() - 1, "a length byte", std::to_string(first), "at most 247");
        }
        return bytes(first == 247 ? number<std::uint32_t>() : first == 246 ? number<std::uint16_t>() : first);
    }

    /// Passes over the next byte if it is this one, and says so.
    bool skipIf(std::uint8_t byte) {
        const bool matches = rest() > 0 && load<std::uint8_t>(m_data, m_position) == byte;
        m_position += matches ? 1 : 0;
        return matches;
    }

    void expectEnd() const {
        if (rest() > 0) {
            throw Malformed(offset(), "the rest of the part", std::to_string(rest()), "0");
        }
    }

private:
    ByteView m_data;
    std::size_t m_start;
    std::size_t m_position = 0;
};

/// The 8-byte ids that fill a part, one an argument. Throws `Malformed`.
inline std::vector<std::uint64_t> idsIn(const RequestPart& part) {
    Reader reader(part);
    std::vector<std::uint64_t> ids;
    while (std::ssize(ids) < part.arguments) {
        ids.push_back(reader.number<std::uint64_t>());
    }
    reader.expectEnd();
    return ids;
}

inline std::uint64_t onlyIdIn(const RequestPart& part) {
    if (part.arguments != 1) {
        throw Malformed(part.offset + inPart::argumentCount, "argument count", std::to_string(part.arguments), "1");
    }
    return idsIn(part).front();
}

/// The argument count of a part with rows. Throws `Malformed` when no request could hold so many.
inline std::size_t rowCountOf(const RequestPart& part) {
    if (part.arguments < 0 || part.arguments > std::int64_t{kLargestVarpart}) {
        throw Malformed(part.offset + inPart::argumentCount, "the number of rows", std::to_string(part.arguments),
                        "a possible one");
    }
    return part.arguments;
}

/// Throws `Malformed` unless a client may send these options of a LOB.
inline void expectLobOptions(std::uint8_t options, bool hasData, std::size_t offset) {
    if ((options & ~(lobOption::hasData | lobOption::isLast)) != 0 ||
        (hasData && (options & lobOption::hasData) == 0)) {
        throw Malformed(offset, "a LOB's options byte", std::to_string(options), hasData ? "2 or 6" : "0, 2, 4 or 6");
    }
}

}  // namespace testserver
