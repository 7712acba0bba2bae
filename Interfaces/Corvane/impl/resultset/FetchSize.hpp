// How many rows a FETCH asks for.
#pragma once

#include <cstdint>

namespace Corvane {

class ConnectionItem;

/// Either fixed, by the application or the connect property "fetchSize", or dynamic: then it follows the size of the
/// rows that arrive, so that a reply about fills a packet.
class FetchSize {
public:
    /// The most rows for a server that takes no 32-bit sizes, and the size before the first chunk.
    static constexpr std::int64_t MAX_SHORT = 32767;

    /// What the size depends on, at the time of a change.
    struct Inputs {
        std::int64_t setting = 0;  ///< The connect property; 0 for none.
        bool allowsLargeSizes = false;
        std::uint64_t packetSize = 0;  ///< The bytes that a reply is to have.
        std::uint64_t estimatedRowSize = 0;
        bool hasChunk = false;
        std::uint64_t averageRowSize = 0;  ///< In the current chunk.
    };

    /// `setting` is the connect property. `item` gives the trace.
    FetchSize(const ConnectionItem& item, std::int64_t setting) noexcept
        : m_item(item), m_rows(setting > 0 ? setting : MAX_SHORT), m_isDynamic(setting <= 0) {}

    std::int64_t rows() const noexcept { return m_rows; }
    bool isDynamic() const noexcept { return m_isDynamic; }

    /// Fixes the size. 0 goes back to the connect property or, without one, to the dynamic size.
    void set(std::int64_t rows, const Inputs& inputs);
    /// Takes the rows of a new chunk into account. Only for a dynamic size.
    void updateDynamicFetchSize(const Inputs& inputs);

private:
    void setFetchSizeBasedOnRowSize(std::uint64_t rowSize, const Inputs& inputs) noexcept;

    const ConnectionItem& m_item;
    std::int64_t m_rows;
    bool m_isDynamic;
    std::uint64_t m_weightedAvgRowSize = 0;
};

}  // namespace Corvane
