// The one kind of result. SQL and defined statements make it; cursors and locators only read it.
#pragma once

#include <optional>

#include "testserver/description.hpp"
#include "testserver/value.hpp"

namespace testserver {

/// What one RESULTSET part holds, when a test doesn't leave that to the server.
struct Chunk {
    std::int32_t rows = 0;
    std::optional<std::uint8_t> attributes = {};  ///< With RESULTSET_CLOSED the cursor ends.
    std::optional<Bytes> raw = {};  ///< Sent in place of the result's rows; `rows` is then only the count.
};

/// Values one after the other in one block of memory.
class Values {
public:
    Values() = default;
    Values(std::initializer_list<Row> rows) : Values(std::vector<Row>(rows)) {}
    Values(const std::vector<Row>& rows);

    void add(const Value& value);

    /// Returns the value at `position`, and moves that on to the next one. The first is at 0.
    Value read(std::size_t& position) const;

    std::size_t count() const { return m_count; }
    std::size_t bytes() const { return m_block.size(); }

private:
    Bytes m_block;
    std::size_t m_count = 0;
};

/// `Result{{{"ID", TypeCode::Int}, {"NAME", TypeCode::NVarChar, 20}}, {{1, "one"}, {2, nullptr}}}`.
struct Result {
    std::vector<Column> columns;
    Values rows = {};

    /// The first chunks, from the execution's reply on. The end isn't reached before the last of them.
    std::vector<Chunk> chunks = {};

    /// Off: the execution's reply has only the id, and all rows are fetched.
    bool sendsFirstRows = true;

    /// For benchmarks: the rows are encoded once, and sent round and round until there are so many.
    std::optional<std::size_t> repeatedTo = {};

    std::size_t storedRows() const { return columns.empty() ? 0 : rows.count() / columns.size(); }
};

}  // namespace testserver
