#include "protocol/OptionsPart.hpp"

#include <algorithm>

namespace Communication::Protocol {
namespace {

constexpr std::uint32_t LENGTH_FIELD_SIZE = 2;

bool isString(DataTypeCodeEnum type) {
    return type == DataTypeCodeEnum::STRING || type == DataTypeCodeEnum::NSTRING || type == DataTypeCodeEnum::BSTRING;
}

/// The bytes of the number after the type code, which is the value or its length; 0 for a type that no option has.
std::uint32_t numberSize(DataTypeCodeEnum type) {
    switch (type) {
    case DataTypeCodeEnum::TINYINT:
    case DataTypeCodeEnum::BOOLEAN: return 1;
    case DataTypeCodeEnum::INT: return 4;
    case DataTypeCodeEnum::BIGINT:
    case DataTypeCodeEnum::DOUBLE: return 8;
    default: return isString(type) ? LENGTH_FIELD_SIZE : 0;
    }
}

}  // namespace

const char* OptionList::getOptionStringValue(std::uint32_t& length) const noexcept {
    const std::int16_t claimed = getInt2(valueOffset());
    const std::int64_t start = valueOffset() + LENGTH_FIELD_SIZE;
    if (claimed <= 0 || !holds(start, claimed)) {
        length = 0;
        return nullptr;
    }
    length = claimed;
    return reinterpret_cast<const char*>(data() + start);
}

PI_Retcode OptionList::setOptionBigIntValue(std::int64_t value) noexcept {
    if (getOptionType() != DataTypeCodeEnum::BIGINT) {
        return PI_NOT_OK;
    }
    if (!holds(valueOffset(), sizeof value)) {
        return PI_NO_DATA_FOUND;
    }
    storeLittleEndian(data() + valueOffset(), value);
    return PI_OK;
}

PI_Retcode OptionList::overwriteOptionString(std::span<const unsigned char> bytes) noexcept {
    std::uint32_t length = 0;
    if (getOptionStringValue(length) == nullptr || length != bytes.size()) {
        return PI_NOT_OK;
    }
    copyBytes(data() + valueOffset() + LENGTH_FIELD_SIZE, bytes.data(), length);
    return PI_OK;
}

PI_Retcode OptionList::closeGap() noexcept {
    std::uint32_t size = 0;
    if (sizeAt(m_position, size) != PI_OK || !holds(m_position, size)) {
        return PI_NOT_OK;
    }
    unsigned char* const end = data() + getBufferLength();
    std::fill(std::copy(data() + m_position + size, end, data() + m_position), end, 0);
    return PI_OK;
}

PI_Retcode OptionList::replaceCurrent(Segment& segment, std::uint8_t id, const OptionValue& value,
                                      bool inFront) noexcept {
    std::uint32_t oldSize = 0;
    std::uint64_t newSize = 0;
    if (!measure(value, newSize) || (!inFront && sizeAt(m_position, oldSize) != PI_OK)) {
        return PI_NOT_OK;
    }
    const auto start = static_cast<std::uint32_t>(m_position);
    const std::int64_t change = static_cast<std::int64_t>(newSize) - oldSize;
    if (const PI_Retcode result = segment.ResizePart(*this, start, change); result != PI_OK) {
        return result;
    }
    const std::uint32_t length = getBufferLength();
    setLength(start);
    writeOption(id, value);
    setLength(length);
    return PI_OK;
}

bool OptionList::measure(const OptionValue& value, std::uint64_t& size) noexcept {
    const std::uint64_t length = isString(value.m_type) ? value.m_number : 0;
    if (length > OptionValue::MAX_LENGTH) {
        return false;
    }
    size += OPTION_HEADER_SIZE + numberSize(value.m_type) + length;
    return true;
}

PI_Retcode OptionList::writeOption(std::uint8_t id, const OptionValue& value) noexcept {
    std::uint64_t size = 0;
    if (!measure(value, size)) {
        return PI_NOT_OK;
    }
    if (!hasRoom(size)) {
        return PI_BUFFER_FULL;
    }
    unsigned char number[sizeof value.m_number];
    storeLittleEndian(number, value.m_number);
    AddInt1(id);
    AddInt1(static_cast<std::uint8_t>(value.m_type));
    AddData(number, numberSize(value.m_type));
    return isString(value.m_type) ? AddData(value.m_bytes, value.m_number) : PI_OK;
}

PI_Retcode OptionList::sizeAt(std::int64_t position, std::uint32_t& size) const noexcept {
    const auto type = static_cast<DataTypeCodeEnum>(getInt1(position + 1));  // 0 after the data, too
    const std::int16_t length = isString(type) ? getInt2(position + OPTION_HEADER_SIZE) : std::int16_t{0};
    if (type == DataTypeCodeEnum::NULL_TYPE || length < 0) {
        return PI_NO_DATA_FOUND;
    }
    if (numberSize(type) == 0) {
        return PI_NOT_OK;
    }
    size = OPTION_HEADER_SIZE + numberSize(type) + length;
    return PI_OK;
}

bool OptionList::startAt(std::int64_t position) noexcept {
    m_position = position;
    m_index = 1;
    return hasOption();
}

PI_Retcode OptionList::step(std::int32_t count) noexcept {
    if (m_index >= count) {
        return PI_NO_DATA_FOUND;
    }
    std::uint32_t size = 0;
    const PI_Retcode result = sizeAt(m_position, size);
    if (result == PI_NOT_OK) {
        return result;
    }
    if (result == PI_NO_DATA_FOUND || !holds(m_position + size, 1)) {
        m_index = count;
        return PI_NO_DATA_FOUND;
    }
    m_position += size;
    ++m_index;
    return PI_OK;
}

}  // namespace Communication::Protocol
