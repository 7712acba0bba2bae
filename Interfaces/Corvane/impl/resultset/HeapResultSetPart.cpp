#include "Interfaces/Corvane/impl/resultset/HeapResultSetPart.hpp"

#include <algorithm>
#include <cstring>

namespace Corvane {

void HeapResultSetPart::set(std::int32_t connectionID, const Communication::Protocol::Part& part,
                            std::int32_t dataFormatVersion, zemtc::allocator& allocator,
                            ResultDataIterator::ColumnTypes columnTypes) {
    const ResultDataIterator::Bytes data(part.getReadData(), part.getBufferLength());
    m_iterator = ResultDataIterator(copy(data, connectionID, allocator), part.getArgumentCount(), columnTypes,
                                    dataFormatVersion);
}

void HeapResultSetPart::setRow(HeapResultSetPart& source, zemtc::allocator& allocator, ConnectionItem& item) {
    const ResultDataIterator::Bytes row = source.m_iterator.getRow(item);
    m_iterator = source.m_iterator.overCopyOfRow(copy(row, source.m_connectionID, allocator));
}

ResultDataIterator::Bytes HeapResultSetPart::copy(ResultDataIterator::Bytes data, std::int32_t connectionID,
                                                  zemtc::allocator& allocator) {
    const auto length = static_cast<std::uint32_t>(data.size());
    if (!m_buffer || length > m_capacity) {
        m_buffer = zemtc::make_buffer<unsigned char>(allocator, std::max<std::uint32_t>(length, 1));
        m_capacity = length;
    }
    std::memcpy(m_buffer.get(), data.data(), length);
    m_length = length;
    m_connectionID = connectionID;
    return {m_buffer.get(), length};
}

void HeapResultSetPart::release() noexcept {
    m_iterator = ResultDataIterator();
    m_buffer.reset();
    m_capacity = 0;
    m_length = 0;
}

}  // namespace Corvane
