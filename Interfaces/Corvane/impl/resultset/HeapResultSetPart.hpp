// The client's own copy of the rows of a reply, or of its output parameters, which outlives the reply packet.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/TranslatorValues.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultDataIterator.hpp"
#include "zemt/memory.hpp"

namespace Corvane {

/// Holds the data of a RESULTSET or OUTPUT PARAMETERS part, and the walker over it. Needs no result set.
class HeapResultSetPart final : public Conversion::ColumnSource {
public:
    /// Copies the data of `part`, which must be valid, and is on its first row. The buffer is used again when it is
    /// large enough: values that were handed out are stale afterwards. `columnTypes` must live as long as the copy.
    /// Throws `zemtc::bad_alloc`, and has changed nothing then.
    void set(std::int32_t connectionID, const Communication::Protocol::Part& part, std::int32_t dataFormatVersion,
             zemtc::allocator& allocator, ResultDataIterator::ColumnTypes columnTypes);
    /// The same for the current row of `source` alone. Errors in its data go to `item`.
    void setRow(HeapResultSetPart& source, zemtc::allocator& allocator, ConnectionItem& item);
    /// Frees the copy.
    void release() noexcept;

    /// Whether there is a copy.
    bool isValid() const noexcept { return static_cast<bool>(m_buffer); }
    /// The bytes of data.
    std::uint32_t getBufferLength() const noexcept { return m_length; }
    /// The physical connection whose reply has brought the part.
    std::int32_t getConnectionID() const noexcept override { return m_connectionID; }

    ResultDataIterator& iterator() noexcept { return m_iterator; }
    /// See `ResultDataIterator`. Without a copy there are no columns.
    Conversion::DatabaseValue getColumnData(std::uint32_t position, ConnectionItem& item) override {
        const ResultDataIterator::Bytes value = m_iterator.getColumnData(static_cast<std::int32_t>(position), item);
        return {value.data(), static_cast<std::uint32_t>(value.size())};
    }

private:
    ResultDataIterator::Bytes copy(ResultDataIterator::Bytes data, std::int32_t connectionID,
                                   zemtc::allocator& allocator);

    ResultDataIterator m_iterator;
    zemtc::auto_ptr<unsigned char> m_buffer;
    std::uint32_t m_capacity = 0;
    std::uint32_t m_length = 0;
    std::int32_t m_connectionID = 0;
};

}  // namespace Corvane
