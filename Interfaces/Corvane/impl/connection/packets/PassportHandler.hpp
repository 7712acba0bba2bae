// The end-to-end trace passport of one connection, and the application's observer of its calls.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/RoundTripObserver.hpp"
#include "include/Corvane.h"
#include "zemt/memory.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class ConnectionItem;

/// Stamps the passport with the connection's GUID and a counter, and puts it into the client info before each request.
/// While there is a passport, it also records the round trips of each observed call. Used under the connection's lock.
class PassportHandler final : public RoundTripObserver {
public:
    using ItemType = Corvane_PassportEventData::ItemType;
    using MessageType = Communication::Protocol::MessageTypeEnum;

    /// Errors go to `connection`. Both outlive the handler, and needn't be constructed completely yet.
    PassportHandler(ConnectionItem& connection, ClientInfo& clientInfo) noexcept;
    PassportHandler(const PassportHandler&) = delete;
    PassportHandler& operator=(const PassportHandler&) = delete;

    /// Sets the passport, or removes it for null. A passport that replaces another keeps the GUID and the count.
    /// `sender` may be null. After a failure there is no passport.
    Corvane_Retcode setPassport(const char* passport, const char* sender);
    bool isPassportSet() const noexcept { return m_isActive; }

    /// Counts a request and puts the passport into the client info. Throws `zemtc::bad_alloc`.
    void advancePassportInClientInfo(MessageType messageType) {
        if (m_isActive) [[unlikely]] {
            advance(messageType);
        }
    }

    // There is one observer, of either kind; null removes it.
    void setEventObserver(PassportEventObserver observer, void* context) noexcept;
    void setExitObserver(PassportExitObserver observer, void* context) noexcept;

    /// Returns whether the hooks have anything to do.
    bool isObserving() const noexcept {
        return m_isActive && (m_eventObserver != nullptr || m_exitObserver != nullptr);
    }

    /// An observed call begins on `handle`. `item` is the object whose server statistics describe it, and `apiName` a
    /// constant.
    void handleEnter(ItemType itemType, const void* handle, const ConnectionItem* item, const char* apiName);
    void handleDepart(MessageType messageType) override;
    void handleReturn() override;
    void handleExit(Corvane_Retcode returnCode);

    /// The connection's exported handle; null while it has none.
    Corvane_Connection* getCorvaneConnection() const noexcept { return m_connectionHandle; }
    void setCorvaneConnection(Corvane_Connection* handle) noexcept { m_connectionHandle = handle; }

private:
    // The views read the state below.
    friend class Corvane_Connection;
    friend class Corvane_PassportEventData;
    friend class Corvane_PassportExitData;

    struct Call {
        ItemType itemType = Corvane_PassportEventData::ITEM_NONE;
        const void* handle = nullptr;
        const ConnectionItem* item = nullptr;
        const char* apiName = "Unknown";
        std::uint64_t tripCount = 0;  ///< Also those for which `m_trips` had no room.
    };

    struct Trip {
        std::uint64_t departStamp = 0;
        std::uint64_t returnStamp = 0;
        std::int64_t serverProcessingTime = 0;
        std::int64_t serverCPUTime = 0;
        std::int64_t serverMemoryUsage = 0;
        MessageType messageType{};
        std::uint32_t useCount = 0;  ///< 0 for a request that isn't counted.
    };

    bool captureInboundPassport(const char* passport);
    bool ensureHexRoomForOutboundPassport(std::size_t digits) noexcept;
    void writeOutboundFields(const char* sender) noexcept;
    void writeGuid(char* target) const noexcept;
    void advance(MessageType messageType);
    void storeInClientInfo(const char* text, std::size_t length);

    void ensureExitDataCapacity() noexcept;
    bool hasTrip(std::uint64_t index) const noexcept { return index < m_call.tripCount && index < m_trips.size(); }
    /// Returns zeros for a trip that isn't recorded.
    Trip tripAt(std::uint64_t index) const noexcept { return hasTrip(index) ? m_trips[index] : Trip(); }
    void notify(PassportEventID event);

    ConnectionItem& m_connection;
    ClientInfo& m_clientInfo;
    Corvane_Connection* m_connectionHandle = nullptr;

    bool m_isActive = false;
    bool m_hasGuid = false;
    std::uint64_t m_guid[2] = {};
    std::uint32_t m_useCount = 0;
    zemtc::auto_ptr<char> m_hex;  ///< The outbound passport, without a terminator.
    std::size_t m_hexCapacity = 0;
    std::size_t m_hexLength = 0;

    PassportEventObserver m_eventObserver = nullptr;
    PassportExitObserver m_exitObserver = nullptr;
    void* m_applicationContext = nullptr;
    Corvane_PassportExitData m_view{this};

    Call m_call;
    zemtc::vector<Trip> m_trips;  ///< Kept from call to call.
    MessageType m_messageType{};
    Corvane_Retcode m_exitCode = CORVANE_OK;
    std::uint64_t m_enterStamp = 0;
    std::uint64_t m_exitStamp = 0;
};

}  // namespace Corvane
