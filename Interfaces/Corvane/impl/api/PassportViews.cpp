#include <cstring>
#include <iterator>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PassportHandler.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PassportText.hpp"

namespace Corvane {
namespace {

using EventData = Corvane_PassportEventData;

template <class Handle>
const Handle* itemIf(const EventData& data, EventData::ItemType type) {
    return data.getItemType() == type ? static_cast<const Handle*>(data.getItem()) : nullptr;
}

}  // namespace

// ---- The call

const char* Corvane_PassportEventData::getApi() const {
    return m_handler->m_call.apiName;
}

EventData::ItemType Corvane_PassportEventData::getItemType() const {
    return m_handler->m_call.itemType;
}

const char* Corvane_PassportEventData::getItemTypeName() const {
    return getItemTypeName(getItemType());
}

const char* Corvane_PassportEventData::getItemTypeName(ItemType type) {
    constexpr const char* NAMES[] = {
        "Corvane_Connection",         // 0
        "Corvane_Statement",          // 1
        "Corvane_PreparedStatement",  // 2
        "Corvane_ResultSet",          // 3
        "Corvane_RowSet",             // 4
        "Corvane_ItabWriter",         // 5
        "Corvane_ItabReader",         // 6
        "INTERNAL_BatchStream",       // 7
        "INTERNAL_FetchInfo",         // 8
        "Corvane_LOB",                // 9
    };
    return static_cast<std::size_t>(type) < std::size(NAMES) ? NAMES[type] : "Unknown";
}

void* Corvane_PassportEventData::getApplicationContext() const {
    return m_handler->m_applicationContext;
}

const Corvane_Connection* Corvane_PassportEventData::getCorvaneConnection() const {
    return m_handler->getCorvaneConnection();
}

const void* Corvane_PassportEventData::getItem() const {
    return m_handler->m_call.handle;
}

const Corvane_Statement* Corvane_PassportEventData::getStatement() const {
    const Corvane_Statement* const prepared = getPreparedStatement();
    return prepared != nullptr ? prepared : itemIf<Corvane_Statement>(*this, ITEM_STATEMENT);
}

const Corvane_PreparedStatement* Corvane_PassportEventData::getPreparedStatement() const {
    return itemIf<Corvane_PreparedStatement>(*this, ITEM_PREPARED_STATEMENT);
}

const Corvane_ResultSet* Corvane_PassportEventData::getResultSet() const {
    return itemIf<Corvane_ResultSet>(*this, ITEM_RESULT_SET);
}

const Corvane_RowSet* Corvane_PassportEventData::getRowSet() const {
    return itemIf<Corvane_RowSet>(*this, ITEM_ROW_SET);
}

const Corvane_ItabWriter* Corvane_PassportEventData::getItabWriter() const {
    return itemIf<Corvane_ItabWriter>(*this, ITEM_ITAB_WRITER);
}

const Corvane_ItabReader* Corvane_PassportEventData::getItabReader() const {
    return itemIf<Corvane_ItabReader>(*this, ITEM_ITAB_READER);
}

const Corvane_LOB* Corvane_PassportEventData::getLob() const {
    return itemIf<Corvane_LOB>(*this, ITEM_LOB);
}

std::uint64_t Corvane_PassportEventData::getItemServerProcessingTime() const {
    return m_handler->m_call.item != nullptr ? m_handler->m_call.item->getServerProcessingTime() : 0;
}

std::uint64_t Corvane_PassportEventData::getItemServerCPUTime() const {
    return m_handler->m_call.item != nullptr ? m_handler->m_call.item->getServerCPUTime() : 0;
}

std::uint64_t Corvane_PassportEventData::getItemServerMemoryUsage() const {
    return m_handler->m_call.item != nullptr ? m_handler->m_call.item->getServerMemoryUsage() : 0;
}

unsigned int Corvane_PassportEventData::getMessageType() const {
    return static_cast<unsigned int>(m_handler->m_messageType);
}

unsigned int Corvane_PassportEventData::getUseCount() const {
    return m_handler->m_useCount;
}

std::uint64_t Corvane_PassportEventData::getNumTrip() const {
    return m_handler->m_call.tripCount;
}

Corvane_Retcode Corvane_PassportEventData::getOutboundGuid(char* buffer, std::size_t size) const {
    if (size < Passport::GUID_DIGITS) {
        return CORVANE_OVERFLOW;
    }
    if (m_handler->m_hasGuid) {
        m_handler->writeGuid(buffer);
    } else {
        std::memset(buffer, 0, size);
    }
    return CORVANE_OK;
}

// ---- Its end, and its round trips

std::uint64_t Corvane_PassportExitData::getEnterMicroSecStamp() const {
    return m_handler->m_enterStamp;
}

std::uint64_t Corvane_PassportExitData::getExitMicroSecStamp() const {
    return m_handler->m_exitStamp;
}

Corvane_Retcode Corvane_PassportExitData::getExitRc() const {
    return m_handler->m_exitCode;
}

bool Corvane_PassportExitData::isDataAvailable(unsigned int trip) const {
    return m_handler->hasTrip(trip);
}

unsigned int Corvane_PassportExitData::getMessageType(unsigned int trip) const {
    return static_cast<unsigned int>(m_handler->tripAt(trip).messageType);
}

unsigned int Corvane_PassportExitData::getUseCount(unsigned int trip) const {
    return m_handler->tripAt(trip).useCount;
}

std::uint64_t Corvane_PassportExitData::getDepartMicroSecStamp(unsigned int trip) const {
    return m_handler->tripAt(trip).departStamp;
}

std::uint64_t Corvane_PassportExitData::getReturnMicroSecStamp(unsigned int trip) const {
    return m_handler->tripAt(trip).returnStamp;
}

std::uint64_t Corvane_PassportExitData::getServerProcessingTime(unsigned int trip) const {
    return m_handler->tripAt(trip).serverProcessingTime;
}

std::uint64_t Corvane_PassportExitData::getServerCPUTime(unsigned int trip) const {
    return m_handler->tripAt(trip).serverCPUTime;
}

std::uint64_t Corvane_PassportExitData::getServerMemoryUsage(unsigned int trip) const {
    return m_handler->tripAt(trip).serverMemoryUsage;
}

std::uint64_t Corvane_PassportExitData::getHexPassportSize() const {
    return m_handler->isPassportSet() ? m_handler->m_hexLength : 0;
}

Corvane_Retcode Corvane_PassportExitData::getHexPassport(unsigned int trip, char* buffer, std::uint64_t& size) const {
    const std::uint64_t room = std::exchange(size, getHexPassportSize());
    if (!m_handler->isPassportSet()) {
        return CORVANE_NOT_OK;
    }
    if (room < size) {
        return CORVANE_OVERFLOW;
    }
    std::memcpy(buffer, m_handler->m_hex.get(), size);
    Passport::writeHex(buffer + Passport::COUNTER_AT, getUseCount(trip), Passport::COUNTER_DIGITS);
    return CORVANE_OK;
}

}  // namespace Corvane
