#include "protocol/SessionParts.hpp"

#include <algorithm>

#include "zemt/string.hpp"

namespace Communication::Protocol {

PI_Retcode SessionContextPart::addPrimarySessionInfo(std::int32_t primaryConnectionID, const char* primaryHost,
                                                     std::uint64_t primaryHostLength, std::int32_t primaryPort,
                                                     std::int32_t anchorConnectionID, const char* anchorHost,
                                                     std::uint64_t anchorHostLength, std::int32_t anchorPort) noexcept {
    return addCountedOptions({
        {SessionContextEnum::PrimaryConnectionID, OptionValue::Int(primaryConnectionID)},
        {SessionContextEnum::PrimaryHost, OptionValue::String(primaryHost, primaryHostLength)},
        {SessionContextEnum::PrimaryPort, OptionValue::Int(primaryPort)},
        {SessionContextEnum::AnchorConnectionID, OptionValue::Int(anchorConnectionID)},
        {SessionContextEnum::AnchorHost, OptionValue::String(anchorHost, anchorHostLength)},
        {SessionContextEnum::AnchorPort, OptionValue::Int(anchorPort)},
    });
}

PI_Retcode SessionReattachPart::addReattachType(SessionReattachTypeEnum type) noexcept {
    return addCountedOption(SessionReattachEnum::ReattachType, OptionValue::Int(static_cast<std::int32_t>(type)));
}

PI_Retcode SessionReattachPart::addReattachToken(const void* token, std::uint64_t length) noexcept {
    return addCountedOption(SessionReattachEnum::ReattachToken, OptionValue::Binary(token, length));
}

PI_Retcode SessionReattachPart::addSessionID(std::uint64_t id) noexcept {
    return addCountedOption(SessionReattachEnum::SessionID, OptionValue::BigInt(static_cast<std::int64_t>(id)));
}

PI_Retcode SessionReattachPart::addServerReattachStatus(SessionReattachStatusEnum status) noexcept {
    return addCountedOption(SessionReattachEnum::ServerReattachStatus,
                            OptionValue::Int(static_cast<std::int32_t>(status)));
}

PI_Retcode SessionReattachPart::addClientReattachStatus(bool reattached) noexcept {
    return addCountedOption(SessionReattachEnum::ClientReattachStatus, OptionValue::Bool(reattached));
}

PI_Retcode SessionReattachPart::addReattachFailureReason(const char* text, std::uint64_t length) noexcept {
    return addCountedOption(SessionReattachEnum::ReattachFailureReason, OptionValue::String(text, length));
}

template <class Value, class Reader>
PI_Retcode SessionReattachPart::readOption(SessionReattachEnum id, Reader reader, Value& value) noexcept {
    if (findOption(id) != PI_OK) {
        return PI_NO_DATA_FOUND;
    }
    value = static_cast<Value>((this->*reader)());
    return PI_OK;
}

PI_Retcode SessionReattachPart::getReattachType(SessionReattachTypeEnum& type) noexcept {
    return readOption(SessionReattachEnum::ReattachType, &OptionList::getOptionIntValue, type);
}

PI_Retcode SessionReattachPart::getSessionID(std::uint64_t& id) noexcept {
    return readOption(SessionReattachEnum::SessionID, &OptionList::getOptionBigIntValue, id);
}

PI_Retcode SessionReattachPart::getServerReattachStatus(SessionReattachStatusEnum& status) noexcept {
    return readOption(SessionReattachEnum::ServerReattachStatus, &OptionList::getOptionIntValue, status);
}

PI_Retcode SessionReattachPart::getClientReattachStatus(bool& reattached) noexcept {
    return readOption(SessionReattachEnum::ClientReattachStatus, &OptionList::getOptionBoolValue, reattached);
}

const char* SessionReattachPart::getReattachToken(std::uint32_t& length) noexcept {
    return getStringOption(SessionReattachEnum::ReattachToken, length);
}

const char* SessionReattachPart::getReattachFailureReason(std::uint32_t& length) noexcept {
    return getStringOption(SessionReattachEnum::ReattachFailureReason, length);
}

PI_Retcode SessionCookiePart::addCookie(const zemtc::string& cookie) noexcept {
    if (cookie.size() != COOKIE_SIZE) {
        return PI_NOT_OK;
    }
    return addCountedOption(SessionCookieEnum::Cookie, OptionValue::String(cookie.data(), cookie.size()));
}

PI_Retcode SessionCookiePart::getCookie(zemtc::string& cookie) {
    cookie.clear();
    for (bool more = firstOption(); more; more = nextOption() == PI_OK) {
        if (getOptionID() == SessionCookieEnum::Cookie) {
            std::uint32_t length = 0;
            const char* const bytes = getOptionStringValue(length);
            if (length != COOKIE_SIZE) {
                return PI_NOT_OK;
            }
            cookie.assign(bytes, length);
        }
    }
    return PI_OK;
}

PI_Retcode ClientContextPart::addClientContext(const char* version, const char* clientType,
                                               const char* applicationName) noexcept {
    return addCountedOptions({
        {ClientContextEnum::ClientVersion, OptionValue::String(version)},
        {ClientContextEnum::ClientType, OptionValue::String(clientType)},
        {ClientContextEnum::ApplicationName, OptionValue::String(applicationName)},
    });
}

PI_Retcode WorkloadReplayContextPart::addResultHash(const char* hash, std::uint64_t length) noexcept {
    return appendLine(WorkloadReplayContextEnum::ResultHash, OptionValue::String(hash, length));
}

PI_Retcode WorkloadReplayContextPart::addOutputParameterHash(const char* hash, std::uint64_t length) noexcept {
    return appendLine(WorkloadReplayContextEnum::OutputParameterHash, OptionValue::String(hash, length));
}

PI_Retcode WorkloadReplayContextPart::addInternalOperationDetails(const char* text, std::uint64_t length) noexcept {
    return appendLine(WorkloadReplayContextEnum::InternalOperationDetails, OptionValue::String(text, length));
}

PI_Retcode WorkloadReplayContextPart::addUpdateTransactionId(std::uint64_t id) noexcept {
    return appendLine(WorkloadReplayContextEnum::UpdateTransactionID,
                      OptionValue::BigInt(static_cast<std::int64_t>(id)));
}

PI_Retcode WorkloadReplayContextPart::addMeasurements(const std::uint64_t (&values)[MEASUREMENTS]) noexcept {
    constexpr auto FIRST_ID = static_cast<std::size_t>(WorkloadReplayContextEnum::FirstMeasurement);
    Option line[MEASUREMENTS];
    for (std::size_t i = 0; i < MEASUREMENTS; ++i) {
        line[i] = {static_cast<WorkloadReplayContextEnum>(FIRST_ID + i),
                   OptionValue::BigInt(static_cast<std::int64_t>(values[i]))};
    }
    return appendLine(line);
}

PI_Retcode WorkloadReplayContextPart::addTransactionInfo(const char* text, std::uint64_t length) noexcept {
    PI_Retcode result = PI_OK;
    std::uint64_t written = 0;
    do {
        const std::uint64_t piece = std::min<std::uint64_t>(length - written, OptionValue::MAX_LENGTH);
        result = appendLine(WorkloadReplayContextEnum::TransactionInfo, OptionValue::String(text + written, piece));
        written += piece;
    } while (result == PI_OK && written < length);
    return result;
}

}  // namespace Communication::Protocol
