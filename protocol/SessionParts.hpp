// The parts that say who the client is and which session a request belongs to.
//
// Unless a writer says otherwise it counts each option that it writes, and fails as `addOption` does; options that it
// wrote before stay. Readers search from the first option.
#pragma once

#include <cstdint>
#include <string_view>

#include "protocol/OptionsPart.hpp"
#include "zemt/string_fwd.hpp"

namespace Communication::Protocol {

enum class SessionContextEnum : std::uint8_t {
    PrimaryConnectionID = 1,
    PrimaryHost = 2,
    PrimaryPort = 3,
    AnchorConnectionID = 4,
    AnchorHost = 5,
    AnchorPort = 6,
};

/// Which of a connection's sessions is the primary one, and which the anchor.
class SessionContextPart : public OptionsPart<SessionContextEnum> {
public:
    using OptionsPart::OptionsPart;

    PI_Retcode addPrimarySessionInfo(std::int32_t primaryConnectionID, const char* primaryHost,
                                     std::uint64_t primaryHostLength, std::int32_t primaryPort,
                                     std::int32_t anchorConnectionID, const char* anchorHost,
                                     std::uint64_t anchorHostLength, std::int32_t anchorPort) noexcept;
};

enum class SessionReattachEnum : std::uint8_t {
    ReattachType = 1,
    ReattachToken = 2,
    SessionID = 3,
    ServerReattachStatus = 4,
    ClientReattachStatus = 5,
    ReattachFailureReason = 6,
};

enum class SessionReattachTypeEnum : std::int32_t {
    DURING_REQUEST = 2,     ///< The server interrupts a running request.
    ASKED_BY_SERVER = 3,    ///< The server asks at another time.
    STARTED_BY_CLIENT = 4,  ///< For another session of the same connection.
};

/// Any other value is a failure.
enum class SessionReattachStatusEnum : std::int32_t { REATTACHED = 0 };

/// Moving a session to a new transport.
class SessionReattachPart : public OptionsPart<SessionReattachEnum> {
public:
    using OptionsPart::OptionsPart;

    PI_Retcode addReattachType(SessionReattachTypeEnum type) noexcept;
    PI_Retcode addReattachToken(const void* token, std::uint64_t length) noexcept;
    PI_Retcode addSessionID(std::uint64_t id) noexcept;
    PI_Retcode addServerReattachStatus(SessionReattachStatusEnum status) noexcept;
    PI_Retcode addClientReattachStatus(bool reattached) noexcept;
    PI_Retcode addReattachFailureReason(const char* text, std::uint64_t length) noexcept;

    // `PI_NO_DATA_FOUND`, with the value untouched, when the option is absent.
    PI_Retcode getReattachType(SessionReattachTypeEnum& type) noexcept;
    PI_Retcode getSessionID(std::uint64_t& id) noexcept;
    PI_Retcode getServerReattachStatus(SessionReattachStatusEnum& status) noexcept;
    PI_Retcode getClientReattachStatus(bool& reattached) noexcept;

    // Null with length 0 when absent.
    const char* getReattachToken(std::uint32_t& length) noexcept;
    const char* getReattachFailureReason(std::uint32_t& length) noexcept;

private:
    template <class Value, class Reader>
    PI_Retcode readOption(SessionReattachEnum id, Reader reader, Value& value) noexcept;
};

enum class SessionCookieEnum : std::uint8_t { Cookie = 1 };

class SessionCookiePart : public OptionsPart<SessionCookieEnum> {
public:
    static constexpr std::uint32_t COOKIE_SIZE = 32;

    using OptionsPart::OptionsPart;

    /// `PI_NOT_OK` for a cookie of another size.
    PI_Retcode addCookie(const zemtc::string& cookie) noexcept;
    /// Sets `cookie` to the last cookie of the part, or empties it. Stops with `PI_NOT_OK` at one of another size.
    PI_Retcode getCookie(zemtc::string& cookie);
};

enum class ClientContextEnum : std::uint8_t {
    ClientVersion = 1,
    ClientType = 2,
    ApplicationName = 3,
};

class ClientContextPart : public OptionsPart<ClientContextEnum> {
public:
    using OptionsPart::OptionsPart;

    /// Takes terminated texts.
    PI_Retcode addClientContext(const char* version, const char* clientType, const char* applicationName) noexcept;
};

enum class WorkloadReplayContextEnum : std::uint8_t {
    ResultHash = 1,
    TransactionInfo = 2,
    OutputParameterHash = 3,
    FirstMeasurement = 4,
    LastMeasurement = 17,
    InternalOperationDetails = 18,
    UpdateTransactionID = 19,
};

/// What a captured workload needs for its replay. Each writer appends one line, as `appendLine` does.
class WorkloadReplayContextPart : public MultiLineOptionsPart<WorkloadReplayContextEnum> {
public:
    static constexpr std::size_t MEASUREMENTS = 14;

    using MultiLineOptionsPart::MultiLineOptionsPart;

    PI_Retcode addResultHash(const char* hash, std::uint64_t length) noexcept;
    PI_Retcode addOutputParameterHash(const char* hash, std::uint64_t length) noexcept;
    PI_Retcode addInternalOperationDetails(const char* text, std::uint64_t length) noexcept;
    PI_Retcode addUpdateTransactionId(std::uint64_t id) noexcept;
    PI_Retcode addMeasurements(const std::uint64_t (&values)[MEASUREMENTS]) noexcept;
    /// Takes as many lines as the text needs; those before a failing one stay.
    PI_Retcode addTransactionInfo(const char* text, std::uint64_t length) noexcept;

    /// Calls `take` with the first `which` of each line, a `ResultHash` or `OutputParameterHash`, by which a replay
    /// compares what it gets. One that can't be read is an empty text.
    template <class Take>
    void forEachHash(WorkloadReplayContextEnum which, const Take& take) {
        while (nextLine() == PI_OK) {
            bool hasOption = firstOption();
            while (hasOption && getOptionID() != which) {
                hasOption = nextOption() == PI_OK;
            }
            if (hasOption) {
                std::uint32_t length = 0;
                const char* const text = getOptionStringValue(length);
                take(length != 0 ? std::string_view(text, length) : "");
            }
        }
    }
};

}  // namespace Communication::Protocol
