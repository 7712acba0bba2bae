#include "protocol/VarDataPart.hpp"

namespace Communication::Protocol {
namespace {

constexpr std::uint32_t ROW_HEADER_SIZE = 2;
constexpr std::uint8_t NULL_FIELD = 254;
constexpr std::uint8_t LONG_FIELD = 255;

}  // namespace

PI_Retcode VarDataPart::nextRow() noexcept {
    if (!isValid()) {
        return PI_NOT_OK;
    }
    while (m_fieldsRead < m_fieldCount) {
        char* field = nullptr;
        std::uint32_t length = 0;
        if (nextField(field, length) != PI_OK) {
            return PI_NOT_OK;
        }
    }
    if (!holds(m_cursor, ROW_HEADER_SIZE)) {
        return PI_NO_DATA_FOUND;
    }
    m_fieldCount = static_cast<std::uint16_t>(getInt2(m_cursor));
    m_fieldsRead = 0;
    m_cursor += ROW_HEADER_SIZE;
    return PI_OK;
}

PI_Retcode VarDataPart::nextField(char*& field, std::uint32_t& length) noexcept {
    const std::uint8_t first = getInt1(m_cursor);
    std::uint32_t start = m_cursor + 1;
    std::uint32_t size = first == NULL_FIELD ? 0 : first;
    if (first == LONG_FIELD) {
        size = static_cast<std::uint16_t>(getInt2(start));
        start += 2;
    }
    if (m_cursor == 0 || !holds(start, size)) {
        return PI_NOT_OK;
    }
    field = reinterpret_cast<char*>(data() + start);
    length = first == NULL_FIELD ? NULL_LENGTH : size;
    m_cursor = start + size;
    ++m_fieldsRead;
    return PI_OK;
}

}  // namespace Communication::Protocol
