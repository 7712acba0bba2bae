#include "Interfaces/Corvane/impl/resultset/HeapResultSetPart.hpp"

#include <algorithm>
#include <cstring>

namespace Corvane {

void HeapResultSetPart::set(std::int32_t connectionID, const Communication::Protocol::Part& part,
                            std::int32_t dataFormatVersion, zemtc::allocator& allocator,
                            ResultDataIterator::ColumnTypes columnTypes) {
    const std::uint32_t length = part.getBufferLength();
    if (!m_buffer || length > m_capacity) {
        m_buffer = zemtc::make_buffer<unsigned char>(allocator, std::max<std::uint32_t>(length, 1));
        m_capacity = length;
    }
    std::memcpy(m_buffer.get(), part.getReadData(), length);
    m_length = length;
    m_connectionID = connectionID;
    m_iterator = ResultDataIterator({m_buffer.get(), length}, part.getArgumentCount(), columnTypes, dataFormatVersion);
}

void HeapResultSetPart::release() noexcept {
    m_iterator = ResultDataIterator();
    m_buffer.reset();
    m_capacity = 0;
    m_length = 0;
}

}  // namespace Corvane
