#include "Interfaces/Corvane/impl/support/Location.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

using SynchronizationClient::LockedScope;

std::string_view viewOf(const char* text, std::uint32_t length) noexcept {
    return text != nullptr ? std::string_view(text, length) : std::string_view();
}

TopologyUpdateRecord recordOfAddress(std::string_view hostName, std::uint16_t port) noexcept {
    TopologyUpdateRecord record;
    record.hostName = hostName.data();
    record.hostNameLength = static_cast<std::uint32_t>(hostName.size());
    record.port = port;
    return record;
}

bool join(const HostPort& address, zemtc::string& text) {
    return Network::CombineAddressStrAndPort(address.hostName.data(), address.hostName.size(), address.port, text);
}

bool join(const HostPort& address, EncodedString& text) {
    zemtc::string joined(address.hostName.get_allocator());
    const bool wellFormed = join(address, joined);
    text.set(joined.c_str(), EncodedString::ZERO_TERMINATED, EncodedString::Encoding::Ascii);
    return wellFormed;
}

const char* traceNameOf(bool flag) noexcept {
    return flag ? "TRUE" : "FALSE";
}

}  // namespace

void HostPort::lowerHostName() {
    for (char& character : hostName) {
        character = zemtc::ascii::toLower(character);
    }
}

Location::Location(std::string_view hostName, std::uint16_t port, zemtc::allocator& allocator)
    : Location(recordOfAddress(hostName, port), allocator) {}

Location::Location(const TopologyUpdateRecord& record, zemtc::allocator& allocator)
    : m_siteReplicaVolumeID(record.siteReplicaVolumeID),
      m_siteType(record.siteType),
      m_smvrRole(record.smvrRole),
      m_isCoordinator(record.isCoordinator),
      m_isStandby(record.isStandby),
      m_loadFactor(record.loadFactor),
      m_serviceType(record.serviceType),
      m_allocator(allocator),
      m_names(namesOf(record, allocator)) {}

Location::Names Location::namesOf(const TopologyUpdateRecord& record, zemtc::allocator& allocator) {
    Names names{
        zemtc::string(viewOf(record.tenantName, record.tenantNameLength), allocator),
        HostPort(viewOf(record.hostName, record.hostNameLength), static_cast<std::uint16_t>(record.port), allocator),
        zemtc::string(allocator),
        zemtc::string(viewOf(record.webSocketURLPath, record.webSocketURLPathLength), allocator),
    };
    names.hostPort.lowerHostName();
    return names;
}

bool Location::update(const TopologyUpdateRecord& record) {
    // All that can fail comes before the first change.
    Names newer = namesOf(record, m_allocator);

    const LockedScope scope(m_namesLock);
    HostPort& address = m_names.hostPort;
    const bool samePort = record.port == address.port;
    if (samePort && viewOf(record.hostName, record.hostNameLength) == address.hostName.view() &&
        newer.tenantName == m_names.tenantName && newer.webSocketURLPath == m_names.webSocketURLPath &&
        record.isCoordinator == isCoordinator() && record.loadFactor == loadFactor()) {
        return false;
    }

    m_isCoordinator.store(record.isCoordinator, std::memory_order_relaxed);
    m_isStandby.store(record.isStandby, std::memory_order_relaxed);
    m_loadFactor.store(record.loadFactor, std::memory_order_relaxed);
    m_serviceType.store(record.serviceType, std::memory_order_relaxed);
    m_names.tenantName.swap(newer.tenantName);
    m_names.webSocketURLPath.swap(newer.webSocketURLPath);
    if (!samePort || newer.hostPort.hostName != address.hostName) {
        address.hostName.swap(newer.hostPort.hostName);
        address.port = newer.hostPort.port;
        m_names.networkHostName.swap(newer.networkHostName);
    }
    return true;
}

Location::Names Location::copyNames() const {
    const LockedScope scope(m_namesLock);
    return m_names;
}

HostPort Location::hostPort() const {
    return copyNames().hostPort;
}

zemtc::string Location::tenantName() const {
    return copyNames().tenantName;
}

zemtc::string Location::webSocketURLPath() const {
    return copyNames().webSocketURLPath;
}

zemtc::string Location::networkHostName() const {
    return copyNames().networkHostName;
}

void Location::setNetworkHostName(std::string_view name) {
    zemtc::string newer(name, m_allocator);
    const LockedScope scope(m_namesLock);
    m_names.networkHostName.swap(newer);
}

HostPort Location::getHostPortUsedForConnect() const {
    Names names = copyNames();
    if (!names.networkHostName.empty()) {
        names.hostPort.hostName.swap(names.networkHostName);
    }
    return names.hostPort;
}

bool Location::getHostPortUsedForConnect(EncodedString& text) const {
    return join(getHostPortUsedForConnect(), text);
}

bool Location::getTopologyHostPort(EncodedString& text) const {
    return join(hostPort(), text);
}

bool Location::isSameTarget(const HostPort& address) const {
    const LockedScope scope(m_namesLock);
    return address.port == m_names.hostPort.port &&
           (address.hostName == m_names.hostPort.hostName || address.hostName == m_names.networkHostName);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const HostPort& address) {
    zemtc::string text(address.hostName.get_allocator());
    return join(address, text) ? stream << text : stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Location& location) {
    const Location::Names names = location.copyNames();
    if (!names.webSocketURLPath.empty()) {
        stream << "ws://";
    }
    stream << names.hostPort << names.webSocketURLPath;
    if (!names.networkHostName.empty()) {
        stream << " [" << names.networkHostName << ']';
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const zemtc::vector<zemtc::smart_ptr<Location>>& locations) {
    const char* separator = "";
    for (const zemtc::smart_ptr<Location>& location : locations) {
        stream << separator;
        separator = ", ";
        if (location) {
            stream << *location;
        } else {
            stream << "NULL";
        }
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TopologyUpdateRecord& record) {
    stream << "TOPOLOGY UPDATE RECORD" << zemtc::endl << "  HOST: ";
    if (record.hostName != nullptr) {
        stream.write(record.hostName, record.hostNameLength);
    }
    stream << zemtc::endl;
    stream << "  PORT: " << record.port << zemtc::endl;
    stream << "  ID: " << record.siteReplicaVolumeID << zemtc::endl;
    stream << "  SITE TYPE: " << traceNameOf(record.siteType) << " SMVR ROLE: " << traceNameOf(record.smvrRole)
           << zemtc::endl;
    stream << "  COORDINATOR: " << traceNameOf(record.isCoordinator) << zemtc::endl;
    stream << "  STANDBY: " << traceNameOf(record.isStandby) << zemtc::endl;
    return stream << "  OWN: " << traceNameOf(record.isOwn) << zemtc::endl;
}

}  // namespace Corvane
