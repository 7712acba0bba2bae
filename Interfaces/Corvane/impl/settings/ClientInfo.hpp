// What an application says about itself; it travels to the server in the CLIENT INFO part of requests.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "zemt/string_fwd.hpp"

namespace Corvane {

/// Keys are raw, and empty or null values are kept. Three keys have a meaning on this side:
///
///     ORVIK_PASSPORT          in any case; can't be set while the passport interface has set a passport
///     TEST_ALL_CORVANE_PCONN  sets `getTestAllPhysicalConnections` and is not stored
///     FORCE_ROUTE_TO_SITE     sets `getForceRoutedSite` and is stored as well
class ClientInfo : public ConnectProperties {
public:
    /// What the client info needs of its connection's set of physical connections.
    class Owner {
    public:
        /// Makes every physical connection send the client info with its next request.
        virtual void signalChangeOfClientInfo() = 0;
        /// For an entry that is about to be set: what the server has reported of a session variable of that name is
        /// older. May throw `zemtc::bad_alloc`.
        virtual void forgetReportedVariable(const char* name) = 0;
        /// Whether the connection's passport handler holds a passport set through the passport interface.
        virtual bool isPassportSet() const = 0;

    protected:
        ~Owner() = default;
    };

    static constexpr const char* PASSPORT_KEY = "ORVIK_PASSPORT";
    static constexpr std::uint8_t NO_FORCED_SITE = 255;

    /// The owner is null for a client info without a connection; else it must outlive every change.
    ClientInfo(Owner* owner, zemtc::allocator& allocator) : ConnectProperties(allocator), m_owner(owner) {}

    /// For a terminated or null value. The empty key is not stored.
    void setProperty(const char* key, const char* value, Encoding encoding);
    /// `length` counts bytes or is `EncodedString::ZERO_TERMINATED`.
    void setProperty(const char* key, const char* value, long long length, Encoding encoding);

    using ConnectProperties::getProperty;

    /// Copies a value as `EncodedString::convert` does. An empty one gives the length -1 and leaves the buffer alone;
    /// an unknown key gives CORVANE_NO_DATA_FOUND.
    Corvane_Retcode getProperty(const char* key, char* buffer, long long* length, long long size, Encoding encoding,
                                bool terminate) const;
    /// The same for the key at `index`.
    Corvane_Retcode getKey(int index, char* buffer, long long* length, long long size, Encoding encoding,
                           bool terminate) const;
    int getKeyCount() const noexcept { return static_cast<int>(size()); }

    /// "Unknown" for an absent or empty value. The bytes of an ASCII value are not converted.
    zemtc::string getCESU8Property(const char* key) const;

    /// Removes the entries and the mark of a failed allocation; the other settings stay.
    void clear() override;

    /// The site (0 to 254) that statements must be routed to. A text that names none gives `NO_FORCED_SITE`.
    void setForceRoutedSite(const char* value, long long length, Encoding encoding);
    std::uint8_t getForceRoutedSite() const noexcept { return m_forcedRouteSite; }

    /// Whether the next direct execution first tests every physical connection; it then takes the request back.
    bool getTestAllPhysicalConnections() const noexcept { return m_testAllPhysicalConnections; }
    void setTestAllPhysicalConnections(bool test) noexcept { m_testAllPhysicalConnections = test; }

    /// Marks that an entry was lost for lack of memory, which the connection reports at its next use of the entries.
    void setAllocationFailed() noexcept { m_allocationFailed = true; }
    bool hasAllocationFailed() const noexcept { return m_allocationFailed; }
    /// Throws `zemtc::bad_alloc` if that has happened.
    void requireAllEntries() const;

    /// Whether setting `key` would overwrite the passport of the passport interface.
    bool isOverlappingSetPassport(const char* key) const;
    /// The passport handler switches the check off around its own writes.
    void setPassportOverlapCheck(bool check) noexcept { m_passportOverlapCheck = check; }

private:
    void applyEntry(const char* key, const char* value, long long length, Encoding encoding, bool store);

    Owner* m_owner;
    std::uint8_t m_forcedRouteSite = NO_FORCED_SITE;
    bool m_testAllPhysicalConnections = false;
    bool m_allocationFailed = false;
    bool m_passportOverlapCheck = true;
};

}  // namespace Corvane
