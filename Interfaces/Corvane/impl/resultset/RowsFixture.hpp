// A rows part that needs no server, for the tests and the fuzz target of chunk and walker.
#pragma once

#include <span>
#include <vector>

#include "protocol/Part.hpp"

namespace Corvane {

/// Owns its memory, which ends with the data.
class RowsFixture {
public:
    using Kind = Communication::Protocol::PartKindEnum;

    RowsFixture(std::span<const std::uint8_t> data, std::int32_t rows, Kind kind = Kind::RESULTSET)
        : m_memory(Communication::Protocol::PART_HEADER_SIZE + data.size()),
          m_part(reinterpret_cast<Communication::Protocol::RawPart*>(m_memory.data())) {
        m_part.Init(kind, 0, static_cast<std::uint32_t>(m_memory.size()));
        m_part.AddData(data.data(), data.size());
        m_part.storeArgumentCount(rows, true);
    }
    RowsFixture(const RowsFixture&) = delete;
    RowsFixture& operator=(const RowsFixture&) = delete;

    Communication::Protocol::Part& part() noexcept { return m_part; }

private:
    std::vector<unsigned char> m_memory;
    Communication::Protocol::Part m_part;
};

}  // namespace Corvane
