#include "testserver/logon_checks.hpp"

#include <algorithm>
#include <span>

namespace testserver {
namespace {

/// When a client sends an option.
enum Presence {
    Always,
    Usually,    // unless its connection text says otherwise
    Sometimes,  // by the way it came to this connection: a logical connection, a reconnect, a redirect
    OnDemand,   // only when its connection text says so
};

struct ExpectedOption {
    std::uint8_t id;
    OptionType type;
    Presence presence;
    std::optional<std::int32_t> value = {};       // whenever it is sent
    std::optional<std::int32_t> plainValue = {};  // with a plain connection text
};

constexpr auto Boolean = OptionType::Boolean;
constexpr auto Int = OptionType::Int;
constexpr auto String = OptionType::String;

constexpr ExpectedOption kClientContext[] = {
    {1, String, Always},  // version
    {2, String, Always},  // client type
    {3, String, Always},  // application
};

constexpr ExpectedOption kRedirection[] = {
    {redirection::networkGroup, String, Sometimes},
    {redirection::replica, Boolean, Sometimes, 1},
};

constexpr ExpectedOption kConnectOptions[] = {
    {2, Boolean, Always},                 // CompleteArrayExecution
    {12, Int, Always, {}, 1},             // DataFormatVersion
    {23, Int, Usually, {}, 10},           // DataFormatVersion2
    {52, Int, Sometimes},                 // OriginalAnchorConnectionID
    {51, Int, Sometimes},                 // ClientReconnectWaitTimeout
    {10, Boolean, Always},                // LargeNumberOfParametersSupport
    {3, String, OnDemand},                // ClientLocale
    {5, Boolean, Sometimes, 1},           // DistributionEnabled
    {15, Int, Sometimes, {}, 2},          // ClientDistributionMode
    {13, Boolean, OnDemand, 1},           // TavecVarcharMode
    {38, Boolean, Sometimes, 1},          // CachedViewProperty
    {41, Int, Always, {}, 2},             // ActiveActiveProtocolVersion
    {42, Int, Always, {}, 0},             // ActiveActiveConnectionOriginSite
    {14, Boolean, Always, 1},             // SelectForUpdateSupported
    {40, Boolean, Always, 1},             // CoordinatorCommitRedirectionSupported
    {47, Boolean, Always, 1},             // ImplicitXASessionSupported
    {30, Boolean, Always},                // NonTransactionalPrepare
    {17, Int, Always, 6},                 // DistributionProtocolVersion
    {22, Boolean, OnDemand, 1},           // TableOutputParameterMetadataSupport
    {25, Boolean, OnDemand, 1},           // DescribeTableOutputParameter
    {33, OptionType::BString, OnDemand},  // RowSlotImageResultSet
    {27, Boolean, OnDemand, 1},           // ScrollableResultSet
    {29, Int, OnDemand},                  // AssociatedConnectionID
    {32, String, Always},                 // OSUser
    {35, Boolean, Always, 1},             // UpdateTopologyAnywhere
    {43, Boolean, Always, 1},             // QueryTimeoutSupported
    {39, Boolean, Always, 1},             // XOpenXAProtocolSupported
    {44, String, Always},                 // FullVersionString
    {45, String, OnDemand},               // DatabaseName
    {46, Int, Always, 15},                // BuildPlatform
    {34, Int, Always, 1},                 // Endianness
    {49, Int, Usually, {}, 0x500},        // CompressionLevelAndFlags
    {48, Int, Always, {}, 3},             // ClientSideColumnEncryptionVersion
    {50, Boolean, Usually, 1},            // ClientSideReExecutionSupported
    {56, Int, Usually, {}, 0},            // LRRPingTime
    {53, Int, Always, {}, 0x03EDAE9F},    // FlagSet1
    {64, Int, Always},                    // ConnDiagMetricFlagSet1
    {55, String, Usually},                // ClientLocalIP
    {63, Int, Usually},                   // ClientLocalPort
    {54, String, OnDemand},               // TopologyNetworkGroup
    {66, Int, Always, {}, INT32_MAX},     // ClientPacketSizeLimit
    {57, Int, Always},                    // RedirectionType
    {58, String, Sometimes},              // RedirectedHost
    {59, Int, Sometimes},                 // RedirectedPort
    {62, String, Always},                 // EndPointList
    {60, String, Always},                 // EndPointHost
    {61, Int, Always},                    // EndPointPort
};

void checkOptions(const RequestPart* part, std::span<const ExpectedOption> table, bool plain, Findings& findings) {
    if (part == nullptr) {
        return;
    }
    std::vector<int> ids;
    for (const ExpectedOption& expected : table) {
        const Option* const option = findOption(part->options, expected.id);
        const bool needed = expected.presence == Always || (plain && expected.presence == Usually);
        const bool allowed = !plain || expected.presence != OnDemand;
        if (needed || (allowed && option != nullptr)) {
            ids.push_back(expected.id);
        }
        if (option == nullptr) {
            continue;
        }
        const std::string name = "option " + std::to_string(expected.id);
        findings.expect(option->offset + 1, ("the type of " + name).c_str(), static_cast<int>(option->type),
                        static_cast<int>(expected.type));
        if (const auto value = plain && expected.plainValue ? expected.plainValue : expected.value) {
            findings.expect(option->offset + 2, name.c_str(), option->number, *value);
        }
    }
    if (ids != idsOf(part->options)) {
        findings.add(part->dataOffset(), "the list of options", listed(idsOf(part->options)), listed(ids));
    }
}

/// `kinds` are the parts in their order, each with whether this request must have it.
void checkParts(const Request& request, std::initializer_list<std::pair<PartKind, bool>> kinds, Findings& findings) {
    std::vector<PartKind> expected;
    for (const auto& [kind, needed] : kinds) {
        if (needed) {
            expected.push_back(kind);
        }
    }
    if (request.kinds() != expected) {
        findings.add(at::firstPart, "the list of parts", listed(request.kinds()), listed(expected));
    }
    for (const RequestPart& part : request.parts) {
        if (part.kind == PartKind::Authentication || part.kind == PartKind::ClientId) {
            findings.expect(part.offset + inPart::argumentCount, "argument count", part.arguments, 1);
        }
    }
}

bool isClientId(ByteView text) {
    const std::size_t sign = text.find_first_not_of("0123456789");
    return sign != 0 && sign < text.size() && text[sign] == '@' && sign + 1 < text.size() &&
           std::all_of(text.begin(), text.end(), [](char byte) { return byte > ' ' && byte <= '~'; });
}

}  // namespace

void checkAuthenticateRequest(const Request& request, const Settings& settings, Findings& findings) {
    const RequestPart* const redirection = request.find(PartKind::DbConnectInfo);
    checkParts(request,
               {{PartKind::ClientContext, true},
                {PartKind::DbConnectInfo, redirection != nullptr},
                {PartKind::WorkloadReplayContext, settings.expectsWorkloadReplay},
                {PartKind::Authentication, true},
                {PartKind::SessionReattach, request.find(PartKind::SessionReattach) != nullptr}},
               findings);
    checkOptions(request.find(PartKind::ClientContext), kClientContext, true, findings);
    checkOptions(redirection, kRedirection, true, findings);
}

void checkConnectRequest(const Request& request, const Settings& settings, Findings& findings) {
    checkParts(request,
               {{PartKind::SessionContext, request.find(PartKind::SessionContext) != nullptr},
                {PartKind::ClientContext, true},
                {PartKind::Authentication, true},
                {PartKind::ConnectOptions, true},
                {PartKind::ClientId, true}},
               findings);
    checkOptions(request.find(PartKind::ClientContext), {}, true, findings);
    checkOptions(request.find(PartKind::ConnectOptions), kConnectOptions, settings.expectsPlainConnectOptions,
                 findings);
    if (const RequestPart* const id = request.find(PartKind::ClientId); id != nullptr && !isClientId(id->data)) {
        findings.add(id->dataOffset(), "client id", toHex(id->data), "process id, \"@\" and host name");
    }
}

}  // namespace testserver
