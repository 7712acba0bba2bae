#include "Interfaces/Corvane/impl/connection/packets/PassportHandler.hpp"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "BasisClient/System/UniqueId.hpp"
#include "BasisClient/Timer.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PassportText.hpp"
#include "Interfaces/Corvane/impl/settings/ClientInfo.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using MessageType = PassportHandler::MessageType;

/// The greeting and the logon carry no client info.
bool isCounted(MessageType type) noexcept {
    return type != MessageType{} && type != MessageType::AUTHENTICATE && type != MessageType::CONNECT;
}

/// Microseconds of the wall clock; on Windows, of the performance counter.
std::uint64_t now() {
    using BasisClient::Timer;
#ifdef _WIN32
    const std::uint64_t ticks = Timer::s_fHiPerfTimer();  // the first reading installs the converter
    return Timer::s_fHiPerfTimerConvert(ticks);
#else
    return Timer::s_fMicroTimer();
#endif
}

/// Lets the handler write the key that the client info guards against everybody else.
class OverlapCheckOff {
public:
    explicit OverlapCheckOff(ClientInfo& info) noexcept : m_info(info) { m_info.setPassportOverlapCheck(false); }
    OverlapCheckOff(const OverlapCheckOff&) = delete;
    OverlapCheckOff& operator=(const OverlapCheckOff&) = delete;
    ~OverlapCheckOff() { m_info.setPassportOverlapCheck(true); }

private:
    ClientInfo& m_info;
};

}  // namespace

Corvane_PassportEventData::Corvane_PassportEventData(const PassportHandler* handler) : m_handler(handler) {}

Corvane_PassportExitData::Corvane_PassportExitData(const PassportHandler* handler)
    : Corvane_PassportEventData(handler) {}

PassportHandler::PassportHandler(ConnectionItem& connection, ClientInfo& clientInfo) noexcept
    : m_connection(connection), m_clientInfo(clientInfo), m_trips(connection.getAllocator()) {}

// ---- The passport

Corvane_Retcode PassportHandler::setPassport(const char* passport, const char* sender) {
    m_isActive = false;
    if (passport != nullptr && !m_hasGuid) {
        BasisClient::generateGuid(m_guid[0], m_guid[1]);
        m_hasGuid = true;
    }
    if (passport == nullptr || !captureInboundPassport(passport)) {
        storeInClientInfo(nullptr, 0);
        return passport == nullptr ? CORVANE_OK : CORVANE_NOT_OK;
    }
    writeOutboundFields(sender);
    m_isActive = true;
    return CORVANE_OK;
}

bool PassportHandler::captureInboundPassport(const char* passport) {
    bool isHex = false;
    std::uint8_t version = 0;
    std::uint16_t length = 0;
    if (const char* const fault = Passport::sanityCheck(passport, isHex, version, length)) {
        m_connection.error().setRuntimeError(m_connection, ErrorCode::InvalidPassport, fault);
        return false;
    }
    const std::size_t digits = std::size_t{2} * length;
    if (!ensureHexRoomForOutboundPassport(digits)) {
        m_connection.error().addMemoryAllocationFailed();
        return false;
    }
    m_hexLength = digits;
    if (isHex) {
        std::memmove(m_hex.get(), passport, digits);  // it may be the one that `peekOutboundPassport` returned
    } else {
        for (std::size_t i = 0; i < length; ++i) {
            Passport::writeHex(&m_hex[2 * i], static_cast<unsigned char>(passport[i]), 2);
        }
    }
    return true;
}

bool PassportHandler::ensureHexRoomForOutboundPassport(std::size_t digits) noexcept {
    if (digits <= m_hexCapacity) {
        return true;
    }
    zemtc::allocator& allocator = m_connection.getAllocator();
    m_hex.reset();
    m_hex.reset(static_cast<char*>(allocator.allocateNoThrow(digits)), allocator);
    m_hexCapacity = m_hex ? digits : 0;
    if (!m_hex) {
        m_hexLength = 0;
        m_useCount = 0;  // the count is part of the passport that is gone
    }
    return m_hex != nullptr;
}

void PassportHandler::writeOutboundFields(const char* sender) noexcept {
    if (sender != nullptr) {
        const std::string_view name(sender, strnlen(sender, Passport::SENDER_BYTES));
        for (std::size_t i = 0; i < Passport::SENDER_BYTES; ++i) {
            const char byte = i < name.size() ? name[i] : ' ';
            Passport::writeHex(&m_hex[Passport::SENDER_AT + 2 * i], static_cast<unsigned char>(byte), 2);
        }
    }
    writeGuid(&m_hex[Passport::GUID_AT]);
    Passport::writeHex(&m_hex[Passport::COUNTER_AT], m_useCount, Passport::COUNTER_DIGITS);
}

void PassportHandler::writeGuid(char* target) const noexcept {
    constexpr std::size_t HALF = Passport::GUID_DIGITS / 2;
    Passport::writeHex(target, m_guid[0], HALF);
    Passport::writeHex(target + HALF, m_guid[1], HALF);
}

void PassportHandler::advance(MessageType messageType) {
    if (isCounted(messageType)) {
        Passport::writeHex(&m_hex[Passport::COUNTER_AT], ++m_useCount, Passport::COUNTER_DIGITS);
        storeInClientInfo(m_hex.get(), m_hexLength);
    }
}

void PassportHandler::storeInClientInfo(const char* text, std::size_t length) {
    const OverlapCheckOff scope(m_clientInfo);
    m_clientInfo.setProperty(ClientInfo::PASSPORT_KEY, text, static_cast<long long>(length),
                             Corvane_StringEncodingType::Ascii);
}

// ---- The observer

void PassportHandler::setEventObserver(PassportEventObserver observer, void* context) noexcept {
    m_eventObserver = observer;
    m_exitObserver = nullptr;
    m_applicationContext = context;
}

void PassportHandler::setExitObserver(PassportExitObserver observer, void* context) noexcept {
    m_eventObserver = nullptr;
    m_exitObserver = observer;
    m_applicationContext = context;
}

void PassportHandler::notify(PassportEventID event) {
    if (m_eventObserver != nullptr) {
        m_eventObserver(event, &m_view);
    }
}

void PassportHandler::handleEnter(ItemType itemType, const void* handle, const ConnectionItem* item,
                                  const char* apiName) {
    if (isObserving()) {
        m_enterStamp = now();
        m_call = {.itemType = itemType, .handle = handle, .item = item, .apiName = apiName};
        notify(CORVANE_PASSPORT_ENTER);
    }
}

void PassportHandler::handleDepart(MessageType messageType) {
    if (!isObserving()) {
        return;
    }
    m_messageType = messageType;
    ++m_call.tripCount;
    ensureExitDataCapacity();
    if (hasTrip(m_call.tripCount - 1)) {
        m_trips[m_call.tripCount - 1] = {
            .departStamp = now(), .messageType = messageType, .useCount = isCounted(messageType) ? m_useCount : 0};
    }
    notify(CORVANE_PASSPORT_DEPART);
}

void PassportHandler::ensureExitDataCapacity() noexcept {
    const std::size_t capacity = m_trips.size();
    if (m_call.tripCount < capacity) {
        return;
    }
    try {
        m_trips.resize(capacity == 0 ? std::max<std::size_t>(m_call.tripCount, 4)
                                     : capacity + std::min<std::size_t>(capacity, 64));
    } catch (const zemtc::bad_alloc& lack) {
        lack.ignore_on_purpose();  // the trip is counted without an entry
    }
}

void PassportHandler::handleReturn() {
    if (!isObserving()) {
        return;
    }
    if (hasTrip(m_call.tripCount - 1)) {
        Trip& trip = m_trips[m_call.tripCount - 1];
        trip.returnStamp = now();
        if (m_call.item != nullptr) {
            trip.serverProcessingTime = m_call.item->getServerProcessingTime();
            trip.serverCPUTime = m_call.item->getServerCPUTime();
            trip.serverMemoryUsage = m_call.item->getServerMemoryUsage();
        }
    }
    if (m_eventObserver != nullptr) {
        notify(CORVANE_PASSPORT_RETURN);
        m_messageType = {};
    }
}

void PassportHandler::handleExit(Corvane_Retcode returnCode) {
    if (!isObserving()) {
        return;
    }
    m_exitCode = returnCode;
    m_exitStamp = now();
    if (m_exitObserver != nullptr && m_call.tripCount != 0) {
        m_exitObserver(&m_view);
    }
    notify(CORVANE_PASSPORT_EXIT);
    m_call = {.apiName = ""};
}

}  // namespace Corvane
