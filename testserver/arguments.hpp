// The parameter rows of a request.
#pragma once

#include <span>

#include "testserver/description.hpp"
#include "testserver/request.hpp"

namespace testserver {

/// One field, which points into its request.
struct Argument {
    std::uint8_t typeCode = 0;
    std::uint8_t lengthSize = 0;
    bool isUnfinished = false;  ///< A LOB whose last data is still to come.
    ByteView bytes = {};
    ByteView lob = {};

    // Of a LOB that went into a sink.
    std::uint64_t lobSize = 0;
    std::uint64_t lobChecksum = 0;

    bool isNull() const { return typeCode >= 128; }
    bool isLob() const;
};

using ArgumentRow = std::span<const Argument>;

/// A copy that can be kept.
std::vector<Field> fieldsOf(ArgumentRow row);

/// Rows of equal width.
class Arguments {
public:
    /// Rows without fields.
    explicit Arguments(std::size_t rows = 0) : m_rows(rows) {}

    /// Reads the part from `start` on. Throws `Malformed` unless it is filled exactly with such rows and their LOB
    /// data.
    Arguments(const RequestPart& part, std::span<const Parameter> parameters, std::size_t start = 0);

    std::size_t rows() const { return m_rows; }
    ArgumentRow row(std::size_t index) const { return ArgumentRow(m_fields).subspan(index * m_width, m_width); }
    std::span<Argument> all() { return m_fields; }

private:
    void findLobData(const RequestPart& part, std::size_t endOfRows);

    std::size_t m_rows = 0;
    std::size_t m_width = 0;
    std::vector<Argument> m_fields;
};

}  // namespace testserver
