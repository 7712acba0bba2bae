#include "protocol/PartitionInformationPart.hpp"

namespace Communication::Protocol {

const char* traceNameOf(PartitionTypeEnum type) noexcept {
    using Type = PartitionTypeEnum;
    switch (type) {
    case Type::LONGDATE: return "LONGDATE";
    case Type::ALPHANUM: return "ALPHANUM";
    case Type::FIXED: return "FIXED";
    case Type::FIXEDSTRING: return "FIXEDSTRING";
    case Type::DATE: return "DATE";
    case Type::FLOAT: return "FLOAT";
    case Type::INT: return "INT";
    case Type::SDFLOAT: return "SDFLOAT";
    case Type::DECIMAL_FLOAT: return "DECIMAL_FLOAT";
    case Type::RAW: return "RAW";
    case Type::STRING: return "STRING";
    case Type::TEXT_OLD: return "TEXT_OLD";
    case Type::TEXT: return "TEXT";
    case Type::DOUBLE: return "DOUBLE";
    case Type::DAYDATE: return "DAYDATE";
    case Type::SECONDDATE: return "SECONDDATE";
    case Type::TIME: return "TIME";
    case Type::SECONDTIME: return "SECONDTIME";
    }
    return "UNKNOWN";
}

std::optional<PartitionParameterInfo> PartitionInformationPart::getParameter(std::int32_t index) const noexcept {
    const std::uint64_t offset = HEAD_SIZE + DESCRIPTION_SIZE * static_cast<std::uint32_t>(index);
    if (index < 0 || index >= getParameterCount() || !holds(offset, DESCRIPTION_SIZE)) {
        return std::nullopt;
    }
    const unsigned char* const bytes = data() + offset;
    return PartitionParameterInfo{
        loadLittleEndian<std::int32_t>(bytes), static_cast<PartitionParameterFunctionEnum>(bytes[4]),
        static_cast<PartitionTypeEnum>(bytes[5]), static_cast<PartitionComparisonEnum>(bytes[6])};
}

std::optional<PartitionInformationPart::Assignment> PartitionInformationPart::getNextAssignmentInfo() noexcept {
    const std::uint64_t start = nextRecord();
    std::uint64_t offset = start + sizeof(std::uint32_t);
    Assignment record;
    if (!readServers(offset, record.servers)) {
        return std::nullopt;
    }
    record.partitionNumber = loadLittleEndian<std::uint32_t>(data() + start);
    m_cursor = padded(offset);
    return record;
}

std::optional<PartitionInformationPart::Range> PartitionInformationPart::getNextPartitionRangeInfo() noexcept {
    constexpr unsigned char MULTI_VALUE = 1;
    std::uint64_t offset = nextRecord();
    Range record;
    if (!readServers(offset, record.servers) || !holds(offset, 1)) {
        return std::nullopt;
    }
    record.isMultiValue = data()[offset++] == MULTI_VALUE;
    if (!readBound(offset, record.lowerBound) || !readBound(offset, record.upperBound)) {
        return std::nullopt;
    }
    m_cursor = padded(offset);
    return record;
}

// A negative count of descriptions leads beyond the end of any part.
std::uint64_t PartitionInformationPart::nextRecord() const noexcept {
    return m_cursor != 0 ? m_cursor : HEAD_SIZE + DESCRIPTION_SIZE * static_cast<std::uint32_t>(getParameterCount());
}

bool PartitionInformationPart::readServers(std::uint64_t& offset, ServerIDs& servers) const noexcept {
    constexpr std::uint32_t IS_LIST = 0x80000000;
    constexpr std::uint64_t ID_SIZE = sizeof(std::uint32_t);
    if (!holds(offset, ID_SIZE)) {
        return false;
    }
    const auto word = loadLittleEndian<std::uint32_t>(data() + offset);
    servers = {data() + offset, word != 0 ? 1U : 0U};
    offset += ID_SIZE;
    if (word >= IS_LIST + 2) {  // a list of fewer is itself the id
        servers = {data() + offset, word - IS_LIST};
        if (!holds(offset, ID_SIZE * servers.count)) {
            return false;
        }
        offset += ID_SIZE * servers.count;
    }
    return true;
}

bool PartitionInformationPart::readBound(std::uint64_t& offset, std::optional<std::string_view>& bound) const noexcept {
    if (!holds(offset, 1)) {
        return false;
    }
    auto cursor = static_cast<std::uint32_t>(offset);
    const std::uint8_t indicator = getInt1(cursor);
    if (indicator == LengthIndicator::FOUR_BYTES && getInt4(std::int64_t{cursor} + 1) == -1) {
        offset += 5;  // the long form of NULL
        return true;
    }
    if (indicator > LengthIndicator::FOUR_BYTES && indicator != LengthIndicator::NULL_VALUE) {
        bound.emplace();  // an unknown marker takes no room
        return true;
    }
    std::uint32_t length = 0;
    if (const unsigned char* const text = getNextVariableLengthString(cursor, length)) {
        bound.emplace(reinterpret_cast<const char*>(text), length);
    }
    offset = cursor;
    return bound || length == NULL_LENGTH;
}

}  // namespace Communication::Protocol
