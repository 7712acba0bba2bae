// The process-wide services of the native client, as all its objects see them, and how a program gets at them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/impl/runtime/Profile.hpp"
#include "Interfaces/Corvane/impl/runtime/PropertyMap.hpp"
#include "include/Corvane.h"
#include "interfaces-common/MemoryBuffer.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/string.hpp"

namespace Communication::Protocol {
class ConnectOptionsPart;
}

namespace InterfacesCommon {
class TraceStreamer;
}

namespace Corvane {

class ClientCommunication;
class Factory;
class GlobalTraceManager;
class Tracer;

/// Any thread may call it. The operations that talk to a server raise nothing: they report in an `Error`.
///
/// A communication pointer may be empty, which is a session that is not connected. Time-outs are milliseconds, with
/// `support::NO_TIMEOUT` for no limit; send and receive times are microseconds.
class Runtime {
public:
    using PropertyMap = Corvane::PropertyMap;
    using CommunicationPtr = zemtc::shared_ptr<ClientCommunication>;
    using ExternalTracewriter = void (*)(const char* text, std::size_t length);

    struct AuthenticateData;  // see AuthenticateData.hpp

    /// Why an operation failed. A success leaves the record as it was: look at the result first.
    struct Error {
        /// The code of an authentication method's own error text.
        static constexpr std::int32_t AUTHENTICATION_METHOD = -1;
        /// The code of an exception without a message.
        static constexpr std::int32_t UNKNOWN = 99999;
        static constexpr const char* NO_MESSAGE = "Unknown error (no message)";

        /// A message that doesn't fit is cut and ends in "...".
        void set(std::int32_t errorCode, std::string_view message) noexcept;

        std::int32_t code = 0;  ///< 0 for none; as a rule the number of a `zemtc::error_code`.
        char text[2048] = {};   ///< Terminated.
    };

    /// The user key that was last read from the secure store. Used under `lockSecureStore` only.
    struct SecureStoreKeyCache {
        SecureStoreKeyCache();

        /// Forgets the key and wipes its password.
        void clear();

        zemtc::string searchPath;
        zemtc::string keyName;
        zemtc::string serverNode;
        zemtc::string userName;                   ///< UTF-8.
        InterfacesCommon::MemoryBuffer password;  ///< UTF-8, with its terminator.
        zemtc::string databaseName;
        std::int64_t lastModifiedTime = 0;  ///< Of the store's data file when the key was read.
    };

    Runtime(const Runtime&) = delete;
    Runtime& operator=(const Runtime&) = delete;
    virtual ~Runtime() = default;

    virtual int getConcurrencyModel() const { return 1; }

    virtual zemtc::allocator& global_allocator() = 0;

    /// Logs on over an open communication. True says only that the exchange ended in an orderly way: the record's
    /// flags and its reply tell whether there is a session.
    virtual bool authenticate(AuthenticateData& data) = 0;

    /// True, with the reason, when the session is known to be gone.
    virtual bool isSessionDropped(const CommunicationPtr& communication, Error& error) = 0;

    /// Sends one packet.
    virtual bool request(const CommunicationPtr& communication, void* data, std::size_t length, std::uint32_t timeout,
                         std::int64_t& sendTime, bool compress, Error& error) = 0;

    virtual void setSessionNotConnectedError(Error& error) = 0;
    virtual void setForkSinceConnectError(Error& error) = 0;

    /// Receives one packet. `size` is the true size of `*buffer` at first, and then the length of the packet.
    ///
    /// A new buffer from `allocator` may take the place of `*buffer`. The caller owns both, also after a failure.
    virtual bool receive(const CommunicationPtr& communication, void** buffer, std::size_t& size,
                         zemtc::allocator& allocator, std::uint32_t timeout, std::int64_t& receiveTime,
                         Error& error) = 0;

    /// The one lock of the process for the secure store and for `getSecureStoreKeyCache`.
    virtual void lockSecureStore() = 0;
    virtual void unlockSecureStore() = 0;

    virtual std::uint64_t getCurrentThreadID() = 0;

    virtual GlobalTraceManager* getTraceManager() = 0;
    virtual Tracer* getTracer() = 0;
    virtual InterfacesCommon::TraceStreamer* getTraceStreamer() = 0;

    /// The application's function that takes the trace text; null removes it.
    virtual bool existsExternalTracewriter() const = 0;
    virtual void setExternalTracewriter(ExternalTracewriter writer) = 0;
    virtual void callExternalTracewriter(const char* text, std::size_t length) = 0;

    /// The name of the process's effective user, or "Unknown".
    virtual const zemtc::string& getOsUsername() = 0;

    /// Writes what the client announces about itself; nothing without a communication.
    virtual void setConnectOptions(const CommunicationPtr& communication, const char* applicationUser,
                                   Communication::Protocol::ConnectOptionsPart& part) = 0;

    /// The host name that the installation was given; empty when there is none.
    virtual const char* getVirtualHostName() const = 0;

    /// Differs between a process and its forked child, which must leave the parent's sessions alone.
    virtual std::uint32_t getForkCount() = 0;

    virtual Factory& getFactory() = 0;
    /// Raises `std::bad_cast` for a factory of a class that the runtime can't hold.
    virtual void setFactory(const Factory& factory) = 0;

    ProfileList<ProfileSource>& getEnvironments() noexcept { return m_environments; }
    Profile& getProfile() noexcept { return m_profile; }
    SecureStoreKeyCache& getSecureStoreKeyCache() noexcept { return m_keyCache; }

protected:
    Runtime() = default;

private:
    ProfileList<ProfileSource> m_environments;
    Profile m_profile{m_environments};
    SecureStoreKeyCache m_keyCache;
};

}  // namespace Corvane
