// What a translator sees of its connection.
#pragma once

#include <atomic>
#include <cstdint>

#include "interfaces-common/TracePrinters.hpp"
#include "zemt/smart_ptr.hpp"

namespace Communication::Protocol {
struct EncryptionDescriptor;
}

namespace Corvane {
class ConnectionItem;
class ConnectionSettings;
class ConnectProperties;
namespace ClientEncryption {
class Cipher;
enum class CipherModeEnum : std::int32_t;
}  // namespace ClientEncryption
}  // namespace Corvane

namespace Corvane::Conversion {

// The dimensions that a vector column without one is taken to have, for all connections of the process.
inline constinit std::atomic<std::uint32_t> SuggestedUnconstrainedRealVectorDimension{8190};
inline constinit std::atomic<std::uint32_t> SuggestedUnconstrainedHalfVectorDimension{16381};
/// Whether the UTF-8 output of a CLOB may begin with the second half of a surrogate pair; likewise.
inline constinit std::atomic<bool> UTF8ClobOutputWithFirstSurrogateLowAllowed{true};

/// For the text of an internal error.
struct ConnectionTimes {
    InterfacesCommon::trace_ts initialConnect;
    InterfacesCommon::trace_ts lastConnect;
    InterfacesCommon::trace_ts disconnect;
    InterfacesCommon::trace_ts lastCommunicationError;
};

/// Outlives its translators. The allocator and the tracer come with the item of each call.
class ConversionContext {
public:
    virtual const ConnectionSettings& settings() const noexcept = 0;
    virtual const ConnectProperties& connectProperties() const noexcept = 0;
    virtual ConnectionTimes connectionTimes() const noexcept = 0;

    /// Returns a new cipher for the values of an encrypted column, or null when its key or its algorithm isn't to be
    /// had. May send requests, and record their errors on `item`.
    virtual zemtc::smart_ptr<ClientEncryption::Cipher> getColumnCipher(
        const Communication::Protocol::EncryptionDescriptor& descriptor, ClientEncryption::CipherModeEnum mode,
        ConnectionItem& item) = 0;

protected:
    ~ConversionContext() = default;
};

}  // namespace Corvane::Conversion
