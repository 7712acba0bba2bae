// A chunk of an internal table, between its two forms:
//
//     in memory   header area | the segments of rows, boxes and strings, wherever the header says
//     packed      header area | for each of these that isn't empty: a length (8), and so many compressed bytes
//
// The header area is the header and whatever else lies before the rows.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "include/Corvane.h"
#include "zemt/iosfwd.hpp"

namespace Corvane {

/// Why a packed chunk is refused.
struct ChunkFault {
    enum class Kind : std::uint8_t {
        Rows,      ///< Its table segment doesn't hold its rows.
        TooLarge,  ///< `bytes` is the size that it needs.
        Layout,
        Segment,  ///< `bytes` were expanded before the failure.
    };

    Kind kind;
    std::uint64_t bytes = 0;
    char text[176] = "";
};

/// Holds a copy of the header and goes only by that, since another process may change the memory at any time.
class ItabChunk {
public:
    using Header = Corvane_ItabChunkMetadata;
    using Bytes = std::span<const unsigned char>;

    static constexpr std::uint64_t HEADER_SIZE = sizeof(Header);

    ItabChunk() noexcept = default;
    /// For packing the chunk at `area`, which has at least a header.
    explicit ItabChunk(const unsigned char* area) noexcept;

    const Header& header() const noexcept { return m_header; }
    bool completesTable() const noexcept { return m_header.box_complete != 0 && m_header.string_complete != 0; }
    bool isEmpty() const noexcept {
        return m_header.row_cnt == 0 && m_header.box_seg_size == 0 && m_header.string_seg_size == 0;
    }
    bool hasWholeHeader() const noexcept { return m_header.table_seg_offset >= HEADER_SIZE; }
    /// Returns where the header area or the last segment that isn't empty ends, or UINT64_MAX.
    std::uint64_t extent() const noexcept;

    // ---- Packing, for a chunk with a whole header

    /// Returns the most that `pack` writes, or UINT64_MAX when that is no number.
    std::uint64_t packedSizeBound() const noexcept;
    /// Returns the bytes written. Their header says that the segments lie back to back.
    std::uint64_t pack(const unsigned char* area, unsigned char* target) const noexcept;

    // ---- Expanding

    /// Takes the header of `packed`, aligns its boxes and strings, and makes sure that all of it fits `areaSize` bytes
    /// without overlapping. `rowSize` is that of the table.
    std::optional<ChunkFault> checkLayout(Bytes packed, std::uint32_t rowSize, std::uint64_t areaSize) noexcept;
    /// For the same bytes, once they have passed. Writes only the header area and the segments, also when it fails.
    /// `trace` may be null.
    std::optional<ChunkFault> expand(Bytes packed, unsigned char* area, zemtc::ostream* trace) const;

    /// The header as it came, and the memory that the chunk needs; both after `checkLayout`.
    const Header& headerAsSent() const noexcept { return m_sent; }
    std::uint64_t anticipatedSize() const noexcept;

private:
    bool placeSegments() noexcept;
    std::optional<ChunkFault> checkRows(std::uint32_t rowSize) const noexcept;

    Header m_header{};
    Header m_sent{};
};

}  // namespace Corvane
