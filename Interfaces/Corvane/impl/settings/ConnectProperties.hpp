// The map by which a connection is configured.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/runtime/PropertyMap.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/map.hpp"

namespace Communication::Protocol {
enum class DistributionMode : std::int32_t;
}

namespace Corvane {

/// What the connection itself tells the transport and the logon of a session. These are properties like those of the
/// application, and reach their readers in the session's URI.
namespace Message {

inline constexpr const char* COMPLETE_ARRAY_EXECUTION = "completeArrayExecution";
inline constexpr const char* MANY_PARAMETERS = "largeNumberOfParameterSupport";
/// The application's own wish, not a topology that can't be trusted.
inline constexpr const char* EXPLICIT_IGNORE_TOPOLOGY = "_explicitIgnoreTopology";

// In a reconnect. The application may switch the first one off.
inline constexpr const char* SILENT_RECONNECT = "silentReconnect";
inline constexpr const char* RECONNECT_TIMEOUT = "connectOptions_reconnectTimeout";
inline constexpr const char* FORMER_ANCHOR_ID = "connectOptions_original_anchorConnId";

// To a further session.
inline constexpr const char* IS_SECONDARY_SESSION = "is_secondary_connection";
inline constexpr const char* IS_HINT_ROUTED = "hintRouted";
inline constexpr const char* ANCHOR_SITE_TYPE = "systemReplication_anchor_systemType";

/// The names under which a further session learns of another one.
struct SessionKeys {
    const char* connectionID;
    const char* host;
    const char* port;
};
inline constexpr SessionKeys PRIMARY{"primaryConnId", "primaryLocHost", "primaryLocPort"};
inline constexpr SessionKeys ANCHOR{"anchorConnId", "anchorLocHost", "anchorLocPort"};

}  // namespace Message

/// A `raw` key is taken as it is. Any other is normalised: an alias gives way to its original key, and A to Z replace
/// a to z, except in the name that follows "sessionVariable:". A null key names nothing.
///
/// Values keep their encoding, but under a normalised key UCS-2 and UCS-4 are stored as UTF-8, because the readers take
/// the bytes for a C text. The values of secret keys are secure strings.
///
/// Not locked. Every operation with a key may throw `zemtc::bad_alloc`, and then leaves the map as it was.
class ConnectProperties : public PropertyMap {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;
    using Entries = zemtc::map<EncodedString, EncodedString>;

    explicit ConnectProperties(zemtc::allocator& allocator) : m_entries(allocator) {}
    ConnectProperties(const ConnectProperties& other, zemtc::allocator& allocator)
        : m_entries(other.m_entries, allocator) {}
    ConnectProperties(const ConnectProperties& other) = default;
    /// Keeps the allocator.
    ConnectProperties& operator=(const ConnectProperties& other) = default;

    /// Adds or replaces an entry. An entry that is secure stays so.
    void setProperty(const char* key, const EncodedString& value, bool raw);
    /// `length` counts bytes or is `EncodedString::ZERO_TERMINATED`; `value` may be null.
    void setProperty(const char* key, const char* value, long long length, Encoding encoding, bool raw,
                     bool eraseIfEmpty);
    /// For a terminated value. Does nothing for the empty key.
    void setProperty(const char* key, const char* value, Encoding encoding, bool raw, bool eraseIfEmpty);
    void setUIntProperty(const char* key, std::uint64_t value);
    void eraseRaw(const char* key);

    /// The stored bytes, terminated and valid until the entry changes. An entry whose value is empty gives null, not
    /// the default.
    const char* getProperty(const char* key, const char* defaultValue, bool raw) const;
    /// True for "1", "TRUE", "YES" and "ON" in any case, false for every other text.
    bool getBooleanProperty(const char* key, bool defaultValue) const;
    /// The low 32 bits of the decimal number at the start of the value, which may be negative; 0 without one.
    std::uint32_t getUInt4Property(const char* key, std::uint32_t defaultValue) const;
    /// Whether the value is "0", "FALSE", "NO" or "OFF" in any case.
    bool isPropertySetExplicitlyFalse(const char* key) const;
    /// Knows no aliases: ask for the original key.
    bool containsProperty(const char* key, bool raw) const;
    /// The value under the key, or null. Knows no aliases.
    const EncodedString* findValue(const char* key, bool raw) const;

    // With normalised keys and ASCII values.
    const char* get(const char* key, const char* defaultValue) const override;
    void put(const char* key, const char* value) override;
    void erase(const char* key) override;
    void clear() override;

    /// The entries (`first` the key, `second` the value) by the code points of their keys. In this order they become
    /// the arguments of a URI and go to the server.
    Entries::const_iterator begin() const noexcept { return m_entries.begin(); }
    Entries::const_iterator end() const noexcept { return m_entries.end(); }
    std::size_t size() const noexcept { return m_entries.size(); }
    bool empty() const noexcept { return m_entries.empty(); }

    zemtc::allocator& getAllocator() const noexcept { return m_entries.get_allocator(); }

    /// Writes a line for each entry, with "***" for a secret.
    void trace(zemtc::ostream& stream) const;

    /// 0 when `key` begins with "sessionVariable:" in any case. `length` becomes that of the prefix, or else of the
    /// key.
    static int findSessionVariable(const char* key, std::size_t& length) noexcept;
    /// Null when `key` is no alias, in any case.
    static const char* findOriginalKeyFromAlias(const char* key) noexcept;

    /// Off for null and for a text that names no mode.
    static Communication::Protocol::DistributionMode StringToDistributionMode(const char* text) noexcept;
    static const char* DistributionModeToString(Communication::Protocol::DistributionMode mode) noexcept;

private:
    EncodedString storedKey(const char* key, bool raw) const;
    EncodedString storedValue(const char* key, const EncodedString& value, bool raw) const;

    Entries m_entries;  ///< The keys are ASCII.
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const ConnectProperties& properties);

}  // namespace Corvane
