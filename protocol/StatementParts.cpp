#include "protocol/StatementParts.hpp"

namespace Communication::Protocol {

PI_Retcode CommandInfoPart::addCommandInfo(const char* text, std::uint64_t length, std::int32_t number) noexcept {
    return addCountedOptions({
        {CommandInfoEnum::Number, OptionValue::Int(number)},
        {CommandInfoEnum::Text, OptionValue::String(text, length)},
    });
}

PI_Retcode CommandInfoPart::getCommandInfo(const char*& text, std::uint32_t& length, std::int32_t& number) noexcept {
    bool hasNumber = false;
    bool hasText = false;
    PI_Retcode result = hasOption() ? PI_OK : PI_NO_DATA_FOUND;
    for (; result == PI_OK; result = nextOption()) {
        if (getOptionID() == CommandInfoEnum::Number) {
            number = getOptionIntValue();
            hasNumber = true;
        } else if (getOptionID() == CommandInfoEnum::Text) {
            text = getOptionStringValue(length);
            hasText = true;
        }
        if (hasNumber && hasText) {
            break;
        }
    }
    return result;
}

PI_Retcode ResultSetOptionPart::setResultSetOption(std::uint32_t maxAge, std::uint64_t lastRefreshTimestamp) noexcept {
    if (!hasRoom(2 * (OPTION_HEADER_SIZE + sizeof(std::int64_t)))) {
        return PI_BUFFER_FULL;
    }
    addCountedOption(ResultSetOptionEnum::MaxAge, OptionValue::BigInt(maxAge));
    return setResultSetOption(lastRefreshTimestamp);
}

PI_Retcode ResultSetOptionPart::setResultSetOption(std::uint64_t lastRefreshTimestamp) noexcept {
    return addCountedOption(ResultSetOptionEnum::LastRefreshTimestamp,
                            OptionValue::BigInt(static_cast<std::int64_t>(lastRefreshTimestamp)));
}

PI_Retcode ResultSetOptionPart::getMaxAge(std::uint32_t& maxAge) noexcept {
    std::uint64_t number = 0;
    const PI_Retcode result = readNumber(ResultSetOptionEnum::MaxAge, number);
    maxAge = static_cast<std::uint32_t>(number);
    return result;
}

PI_Retcode ResultSetOptionPart::getLastRefreshTimestamp(std::uint64_t& timestamp) noexcept {
    return readNumber(ResultSetOptionEnum::LastRefreshTimestamp, timestamp);
}

PI_Retcode ResultSetOptionPart::readNumber(ResultSetOptionEnum id, std::uint64_t& number) noexcept {
    const bool found = findOption(id) == PI_OK;
    number = found ? static_cast<std::uint64_t>(getOptionBigIntValue()) : 0;
    return found ? PI_OK : PI_NO_DATA_FOUND;
}

PI_Retcode FetchOptionsPart::getFetchPosition(std::int64_t& position) noexcept {
    const PI_Retcode result = seekOption(FetchOptionsEnum::FetchPosition);
    if (result == PI_OK) {
        position = getOptionBigIntValue();
    }
    return result;
}

PI_Retcode FetchSizePart::getFetchSize(std::int32_t& rows) const noexcept {
    if (!isValid()) {
        return PI_NOT_OK;
    }
    rows = getInt4(0);
    return PI_OK;
}

}  // namespace Communication::Protocol
