// The settings that come from the server: the options of the anchor's connect reply.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>
#include <string_view>

#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ConnectOptionsPart.hpp"

namespace Corvane {
namespace {

using Settings = ConnectionSettings;
using Communication::Protocol::ConnectOptionsPart;
using Option = Communication::Protocol::ConnectOptionsEnum;
using Flag = Communication::Protocol::FlagSet1;

/// Something that a server can or can't do, and what the trace says about it. A text that ends in a blank is followed
/// by 0 or 1 in either case.
template <class Source>
struct Capability {
    Source source;
    bool Settings::*member;
    const char* whenSupported;
    const char* otherwise = nullptr;

    void set(Settings& settings, bool isSupported, Tracer* tracer) const {
        settings.*member = isSupported;
        if (zemtc::ostream* const stream = traceStream(tracer, Channel::SQL_DEBUG)) {
            if (std::string_view(whenSupported).ends_with(' ')) {
                *stream << whenSupported << (isSupported ? 1 : 0) << zemtc::endl;
            } else if (const char* const text = isSupported ? whenSupported : otherwise) {
                *stream << text << zemtc::endl;
            }
        }
    }
};

// clang-format off
constexpr Capability<Option> OPTIONS[] = {
    {Option::TavecVarcharMode,                      &Settings::tavecVarcharMode,             "TAVEC VARCHAR MODE ENABLED"},
    {Option::JxrEnabled,                            &Settings::jxrEnabled,                   "FAST DATA ACCESS SUPPORTED"},
    {Option::ScrollableResultSet,                   &Settings::scrollableResultSet,          "SCROLLABLE RESULT SET SUPPORTED",
                                                                                             "SCROLLABLE RESULT SET REJECTED BY SERVER"},
    {Option::ClientInfoNullValueSupported,          &Settings::clientInfoNullValueSupported, "SERVER CAN HANDLE NULL VALUES FOR CLIENT INFO"},
    {Option::NonTransactionalPrepare,               &Settings::nonTransactionalPrepare,      "PREPARE DOES NOT START TRANSACTION"},
    {Option::ImplicitLobStreaming,                  &Settings::implicitLobStreaming,         "IMPLICIT LOB STREAMING SUPPORTED"},
    {Option::CachedViewProperty,                    &Settings::cachedViewTS,                 "CACHED VIEW TIMESTAMPS SUPPORTED",
                                                                                             "CACHED VIEW TIMESTAMPS UNSUPPORTED BY SERVER"},
    {Option::CoordinatorCommitRedirectionSupported, &Settings::coordinatorCommitRedirection, "COORDINATOR COMMIT REDIRECTION SUPPORTED",
                                                                                             "COORDINATOR COMMIT REDIRECTION UNSUPPORTED BY SERVER"},
    {Option::QueryTimeoutSupported,                 &Settings::queryTimeoutSupported,        "QUERY TIMEOUT SUPPORTED",
                                                                                             "QUERY TIMEOUT UNSUPPORTED BY SERVER"},
    {Option::ImplicitXASessionSupported,            &Settings::implicitXASession,            "IMPLICIT XA SESSION FOR S2PC SUPPORTED",
                                                                                             "IMPLICIT XA SESSION FOR S2PC REJECTED BY SERVER"},
    {Option::XOpenXAProtocolSupported,              &Settings::xopenXAProtocol,              "XA TRANSACTION SUPPORTED",
                                                                                             "XA TRANSACTION UNSUPPORTED BY SERVER"},
};

/// A row holds when all its bits are set.
constexpr Capability<std::uint32_t> FLAGS[] = {
    {Flag::HoldCursorOverRollbackSupported,    &Settings::holdCursorOverRollback,     "CURSOR HOLD OVER ROLLBACK SUPPORTED: "},
    {Flag::Support32BitFetchSize,              &Settings::fetchSize32Bit,             "SERVER SUPPORTS 32 bit FETCHSIZE",
                                                                                      "SERVER DOES NOT SUPPORT 32 bit FETCHSIZE"},
    {Flag::SupportImplicitXAJoinOnPrepare,     &Settings::implicitXAJoinOnPrepare,    "IMPLICIT XA JOIN ON PREPARE SUPPORTED: "},
    {Flag::SupportSessionContextPartOnConnect, &Settings::sessionContextOnSecondary,  "SERVER SUPPORTS SESSION CONTEXT ON SECONDARY CONNECTION: "},
    {Flag::SupportInputTableParameter,         &Settings::tableInputParameterSupport, "SERVER SUPPORTS INPUT TABLE PARAMETER: "},
    {Flag::SupportInputTableParameter | Flag::SupportInputTableParameterLOBStreaming,
                                               &Settings::tableInputParameterImplicitLobStreaming,
                                                                                      "SERVER SUPPORTS INPUT TABLE PARAMETER IMPLICIT LOB STREAMING: "},
    {Flag::SupportClientRoutingInfo,           &Settings::clientRoutingInfo,          "CLIENT ROUTING INFO SUPPORTED BY SERVER: "},
    {Flag::SupportDisconnectSessionCookie,     &Settings::disconnectSessionCookie,    "DISCONNECT WITH SESSION COOKIE SUPPORTED BY SERVER: "},
    {Flag::SupportSessionCookieOnSqlConnect,   &Settings::connectSqlSessionCookie,    "CONNECT SQL WITH SESSION COOKIE SUPPORTED BY SERVER: "},
    {Flag::SupportSessionReattach,             &Settings::sessionReattach,            "SESSION REATTACH SUPPORTED BY SERVER: "},
    {Flag::SupportClientPing,                  &Settings::clientPing,                 "CLIENT PING SUPPORTED BY SERVER",
                                                                                      "CLIENT PING NOT SUPPORTED BY SERVER"},
};
// clang-format on

constexpr std::uint32_t SMALL_BATCH_ROW_LIMIT = 32767;
constexpr std::uint32_t LARGE_BATCH_ROW_LIMIT = 2147483647;
constexpr std::int64_t DEFAULT_LAZY_DROPS = 50;
constexpr std::int64_t MAX_LAZY_DROPS = 100;
/// A server that sends a sign of life every second counts as gone after this time without one.
constexpr std::uint64_t MILLISECONDS_PER_PING_SECOND = 4000;

/// Copies a text option, and returns its length. One that is absent or too long gives the empty text.
std::size_t copyText(ConnectOptionsPart& options, Option id, std::span<char> target) noexcept {
    std::uint32_t length = 0;
    const char* const text = options.getStringOption(id, length);
    if (length >= target.size()) {
        length = 0;
    }
    *std::copy_n(text, length, target.begin()) = '\0';
    return length;
}

}  // namespace

void ConnectionSettings::initFromConnectOptionsPart(ConnectOptionsPart& options,
                                                    const char* maxLazyDroppedStatementsText,
                                                    std::uint32_t heartbeatTime, Tracer* tracer) {
    readCapabilities(options, tracer);

    getServerVersion(options);
    TRACE_LINE(tracer, METHOD_INFO,
               "FullServerVersion: " << serverVersionMajor << '.' << serverVersionRevision << '.' << serverVersionPatch
                                     << '.' << serverVersionEpoch << '.');
    cloudEdition = serverVersionMajor == 4;
    userSwitchReported = serverVersionMajor > 2 || (serverVersionMajor == 2 && serverVersionRevision > 39);
    legacyServer = !userSwitchReported;

    readFlagSet(options, maxLazyDroppedStatementsText, heartbeatTime, tracer);
}

/// Sets or clears every capability, so that none is left over from the server that was tried before.
void ConnectionSettings::readCapabilities(ConnectOptionsPart& options, Tracer* tracer) {
    const bool hasOptions = options.firstOption();
    if (!hasOptions) {
        distributionMode = Mode::OFF;
        tracer = nullptr;
    }
    dataFormatVersion = hasOptions ? static_cast<std::uint8_t>(options.getDataFormat()) : 0;
    batchRowLimit = options.getSupportsLargeBulkOperations() ? LARGE_BATCH_ROW_LIMIT : SMALL_BATCH_ROW_LIMIT;
    serverIgnoresUnknownParts = options.getIgnoreUnknownParts() > 0;
    splitBatchCommands = splitBatchCommands && (!hasOptions || options.getSplitBatchCommands());
    itabParameterSupported = options.getJxrEnabled() && options.getItabParameterSupported();
    serverLittleEndian = options.getEndiannes() == 0;

    if (isTopologyIgnored()) {
        TRACE_LINE(tracer, DISTRIBUTION_INFO, "IGNORING TOPOLOGY UPDATE");
    }
    const std::pair<bool, const char*> remarks[] = {
        {batchRowLimit == LARGE_BATCH_ROW_LIMIT, "LARGE BULK OPERATIONS SUPPORTED"},
        {serverIgnoresUnknownParts, "SERVER IGNORES UNKNOWN SEGMENT PARTS"},
        {splitBatchCommands, "BATCH COMMAND SPLIT ENABLED"},
        {partitionAwareConnectionSelect, "PARTITION AWARE CONNECTION SELECT ENABLED"},
        {true, "TRANSACTION STATUS DETECTED BY FLAGS AND FUNCTION CODE (READ TRANS)"},
        {itabParameterSupported, "TAVEC ITAB AS PARAMETER SUPPORTED"},
        {!serverLittleEndian, "SERVER IS BIG ENDIAN"},
    };
    for (const auto& [holds, text] : remarks) {
        if (holds) {
            TRACE_LINE(tracer, SQL_DEBUG, text);
        }
    }
    for (const Capability<Option>& capability : OPTIONS) {
        capability.set(*this, options.getBooleanOption(capability.source), tracer);
    }

    const std::int32_t waitTimeout = options.getClientReconnectWaitTimeout();
    TRACE_LINE(tracer, SQL_DEBUG, "INITIAL CLIENT RECONNECT WAIT TIMEOUT " << waitTimeout << " SEC");
    if (waitTimeout >= 0) {
        clientReconnectWaitTimeout = waitTimeout;
        initialClientReconnectWaitTimeout = waitTimeout;
    }
}

void ConnectionSettings::getServerVersion(ConnectOptionsPart& options) {
    const std::size_t length = copyText(options, Option::FullVersionString, fullVersionText);
    parseServerFullVersionString(fullVersionText, length, serverVersionMajor, serverVersionRevision, serverVersionPatch,
                                 serverVersionEpoch);
    copyText(options, Option::CloudVersionString, cloudVersionText);
}

void ConnectionSettings::readFlagSet(ConnectOptionsPart& options, const char* maxLazyDroppedStatementsText,
                                     std::uint32_t heartbeatTime, Tracer* tracer) {
    const auto flags = static_cast<std::uint32_t>(options.getIntOption(Option::FlagSet1, 0));

    if ((flags & Flag::SupportDropStatementIDPart) != 0) {
        const std::int64_t wanted = maxLazyDroppedStatementsText != nullptr
                                        ? std::strtoll(maxLazyDroppedStatementsText, nullptr, 10)
                                        : DEFAULT_LAZY_DROPS;
        maxLazyDroppedStatements = static_cast<std::uint32_t>(std::clamp<std::int64_t>(wanted, 0, MAX_LAZY_DROPS));
        TRACE_LINE(tracer, SQL_DEBUG, "SERVER SUPPORTS LAZY DROPPED STATEMENTS");
        TRACE_LINE(tracer, SQL_DEBUG,
                   "MAX LAZY DROPPED STATEMENTS PER PHYSICAL CONNECTION: " << maxLazyDroppedStatements);
    } else {
        maxLazyDroppedStatements = 0;
        TRACE_LINE(tracer, SQL_DEBUG, "SERVER DOES NOT SUPPORT LAZY DROPPED STATEMENTS");
    }
    for (const Capability<std::uint32_t>& capability : FLAGS) {
        capability.set(*this, (flags & capability.source) == capability.source, tracer);
    }

    const auto pingTime = static_cast<std::uint32_t>(std::max(options.getLRRPingTime(), 0));
    const bool takesIdlePings = (flags & Flag::SupportIdlePing) != 0;
    idlePingInterval = takesIdlePings ? (pingTime != 0 ? pingTime : heartbeatTime) : 0;
    idlePingDuringRequest = takesIdlePings && (flags & Flag::SupportIdlePingDuringRequest) != 0;
    if (idlePingInterval != 0 && !idlePingDuringRequest) {
        prefetch = false;
        TRACE_LINE(tracer, SQL_DEBUG,
                   "DISABLING PREFETCH BECAUSE IDLE PING REQUESTED WHEN SERVER DOES NOT SUPPORT IDLE PING DURING "
                   "REQUEST");
    }
    if (pingTime != 0) {
        const auto limit =
            static_cast<std::uint32_t>(std::min<std::uint64_t>(pingTime * MILLISECONDS_PER_PING_SECOND, UINT32_MAX));
        communicationTimeout = communicationTimeout != 0 ? std::min(communicationTimeout, limit) : limit;
    }
}

bool ConnectionSettings::parseServerFullVersionString(const char* text, std::size_t length, std::uint32_t& major,
                                                      std::uint32_t& revision, std::uint32_t& patch,
                                                      std::uint64_t& epoch) noexcept {
    major = revision = patch = 0;
    epoch = 0;

    std::string_view shape = "99.99.999.99.9999999999";
    if (length + 1 == shape.size()) {
        shape.remove_prefix(1);
    }
    if (length != shape.size()) {
        return false;
    }
    std::array<std::uint64_t, 5> fields{};
    auto field = fields.begin();
    for (std::size_t i = 0; i < length; ++i) {
        if (shape[i] == '.' && text[i] == '.') {
            ++field;
        } else if (shape[i] == '9' && text[i] >= '0' && text[i] <= '9') {
            *field = *field * 10 + static_cast<std::uint64_t>(text[i] - '0');
        } else {
            return false;
        }
    }

    const bool countsAsNewest = fields[1] == 50 || fields[1] == 91;
    major = static_cast<std::uint32_t>(fields[0]);
    revision = countsAsNewest ? 5000 : static_cast<std::uint32_t>(fields[2]);
    patch = static_cast<std::uint32_t>(fields[3]);
    epoch = fields[4];
    return true;
}

}  // namespace Corvane
