#include "protocol/Part.hpp"

#include <algorithm>

namespace Communication::Protocol {

void Part::Init(PartKindEnum kind, std::uint32_t /*unused*/, std::uint32_t spaceIncludingHeader) noexcept {
    PartLayout::Kind::set(m_rawPart, kind);
    PartLayout::Attributes::set(m_rawPart, {});
    PartLayout::BufferSize::set(m_rawPart, spaceIncludingHeader - PART_HEADER_SIZE);
    clear();
}

void Part::setAttributes(PartAttributesEnum attribute) noexcept {
    PartAttributes attributes = getAttributes();
    attributes.add(attribute);
    PartLayout::Attributes::set(m_rawPart, attributes);
}

PI_Retcode Part::ShrinkLength(std::uint32_t length) noexcept {
    setLength(getBufferLength() - std::min(length, getBufferLength()));
    return PI_OK;
}

void Part::clear() noexcept {
    setArgumentCount(0);
    setLength(0);
}

PI_Retcode Part::AddArgument(const void* source, std::uint64_t length) noexcept {
    const PI_Retcode result = source != nullptr ? AddData(source, length) : PI_OK;
    if (result == PI_OK) {
        incrementArgumentCount();
    }
    return result;
}

unsigned char* Part::addArgument(std::uint32_t length) noexcept {
    if (!isValid()) {
        return nullptr;
    }
    incrementArgumentCount();
    return reserve(length);
}

unsigned char* Part::AddVariableField(std::uint64_t length, bool isNull) noexcept {
    if (isNull) {
        return AddInt1(LengthIndicator::NULL_VALUE) == PI_OK ? getWriteData() : nullptr;
    }
    const std::uint32_t indicatorSize = LengthIndicator::sizeFor(length);
    if (!hasRoom(indicatorSize, length)) {
        return nullptr;
    }
    unsigned char* const field = reserve(indicatorSize + length);
    LengthIndicator::write(field, indicatorSize, static_cast<std::uint32_t>(length));
    return field + indicatorSize;
}

PI_Retcode Part::AddVariableFieldData(const void* data, std::uint64_t length) noexcept {
    unsigned char* const target = AddVariableField(length, false);
    if (target == nullptr) {
        return PI_NOT_OK;
    }
    copyBytes(target, data, length);
    return PI_OK;
}

PI_Retcode Part::getData(void* target, std::uint64_t offset, std::uint64_t length) const noexcept {
    if (offset >= getBufferLength() || !holds(offset, length)) {
        return PI_NOT_OK;
    }
    copyBytes(target, data() + offset, length);
    return PI_OK;
}

const unsigned char* Part::GetParameterData(std::int32_t index) const noexcept {
    const std::int64_t offset = std::int64_t{2} * index;
    return getInt1(offset - 1) == LengthIndicator::NULL_VALUE ? nullptr : getReadData(offset);
}

}  // namespace Communication::Protocol
