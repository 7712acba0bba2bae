#include "Interfaces/Corvane/impl/runtime/impl/ConnectOptionsRequest.hpp"

#include <gmock/gmock.h>

#include <map>

#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "testing/wire_bytes.hpp"

namespace {

using namespace Communication::Protocol;
using testing::fromHex;
using testing::PartBuffer;
using Arguments = std::vector<std::pair<const char*, std::string>>;

PartBuffer announce(const Arguments& arguments, std::uint32_t room = 100000) {
    Corvane::ConnectionURI uri(zemtc::allocator::global_allocator());
    for (const auto& [name, value] : arguments) {
        uri.setArgument(name, value.c_str());
    }
    PartBuffer buffer(room);
    ConnectOptionsPart part(buffer.part());
    Corvane::writeConnectOptions(uri, "::1", 40000, "app", "os", part);
    return buffer;
}

/// The options in their order: ids, and values as texts (numbers in hexadecimal).
std::vector<std::pair<int, std::string>> optionsOf(PartBuffer buffer) {
    std::vector<std::pair<int, std::string>> options;
    ConnectOptionsPart part(buffer.part());
    for (bool more = part.firstOption(); more; more = part.nextOption() == PI_OK) {
        std::ostringstream value;
        std::uint32_t length = 0;
        const char* const text = part.getOptionStringValue(length);
        switch (part.getOptionType()) {
        case DataTypeCodeEnum::BOOLEAN: value << std::boolalpha << part.getOptionBoolValue(); break;
        case DataTypeCodeEnum::INT: value << std::hex << part.getOptionIntValue(); break;
        case DataTypeCodeEnum::STRING: value << "'" << std::string_view(text, length) << "'"; break;
        default: value << length << ":" << testing::toHex(text, 9);
        }
        options.emplace_back(static_cast<int>(part.getOptionID()), value.str());
    }
    return options;
}

std::string describe(const PartBuffer& buffer) {
    std::string text;
    for (const auto& [id, value] : optionsOf(buffer)) {
        text += std::to_string(id) + "=" + value + " ";
    }
    return text;
}

/// What the arguments change against a URI without any, by rising id; "-" for an option that they remove.
std::string changes(const Arguments& arguments) {
    std::map<int, std::pair<std::string, std::string>> values;
    for (const auto& [id, value] : optionsOf(announce({}))) {
        values[id] = {value, "-"};
    }
    for (const auto& [id, value] : optionsOf(announce(arguments))) {
        values[id].second = value;
    }
    std::string text;
    for (const auto& [id, pair] : values) {
        if (pair.first != pair.second) {
            text += (text.empty() ? "" : " ") + std::to_string(id) + "=" + pair.second;
        }
    }
    return text;
}

const std::string VERSION = Corvane::BuildInfo::SIMPLE_VERSION;

TEST(ConnectOptionsRequest, AnnouncesTheDefaults) {
    EXPECT_EQ(describe(announce({})),
              "2=false 12=1 23=a 10=false 41=2 42=0 14=true 40=true 47=true 30=false 17=6 32='app' 35=true 43=true "
              "39=true 44='" +
                  VERSION + "' 46=f 34=1 49=500 48=3 50=true 56=0 53=3edae9f 64=1 55='::1' 63=9c40 66=7fffffff ");
}

TEST(ConnectOptionsRequest, KeepsItsOrderWithEveryOptionPresent) {
    const Arguments all = {
        {"completeArrayExecution", "1"},
        {"connectOptions_original_anchorConnId", "17"},
        {"connectOptions_reconnectTimeout", "x"},
        {"largeNumberOfParameterSupport", "yes"},
        {"locale", "de"},
        {"distribution", "statement"},
        {"varcharMode", "tavec"},
        {"cachedViewTS", "true"},
        {"systemReplication_anchor_systemType", "3"},
        {"nonTransactionalPrepare", "1"},
        {"tableOutputParameterSupport", "1"},
        {"describeTableOutputParameter", "1"},
        {"rowSlotImageResult", "1"},
        {"scrollableResult", "1"},
        {"associatedConnectionId", "-2"},
        {"databaseName", "DB"},
        {"networkGroup", ""},
        {"packetSizeLimit", "4096"},
    };
    EXPECT_EQ(describe(announce(all)),
              "2=true 12=1 23=a 52=11 51=0 10=true 3='de' 5=true 15=2 13=true 38=true 41=2 42=3 14=true 40=true "
              "47=true 30=true 17=6 22=true 25=true 33=32:EC 2A 00 60 0A 00 00 20 00 27=true 29=fffffffe 32='app' "
              "35=true 43=true 39=true 44='" +
                  VERSION +
                  "' 45='DB' 46=f 34=1 49=500 48=3 50=true 56=0 53=3edae9f 64=1 "
                  "55='::1' 63=9c40 54='' 66=1000 ");
}

TEST(ConnectOptionsRequest, FollowsTheArguments) {
    const std::pair<Arguments, const char*> cases[] = {
        {{{"dataFormatSupport", "1"}}, "23=1"},
        {{{"dataFormatSupport", "2"}}, "23=-"},
        {{{"dataFormatSupport", "259"}}, "12=3 23=-"},
        {{{"dataFormatSupport", "4"}}, "23=4"},
        {{{"dataFormatSupport", "11"}}, "23=-"},
        {{{"connectOptions_original_anchorConnId", "0"}}, ""},
        {{{"distribution", "off"}, {"varcharMode", "tavec2"}}, ""},
        {{{"systemReplication_protocol_version", "no"}}, "41=0"},
        {{{"systemReplication_protocol_version", "-1"}, {"systemReplication_anchor_systemType", "-1"}}, ""},
        {{{"clientside_encryption_protocol_version", "2"}}, "48=2"},
        {{{"sessionVariable:APPLICATIONUSER", "eve"}}, "32='eve'"},
        {{{"sessionVariable:APPLICATIONUSER", ""}}, "32='os'"},
        {{{"compress", "false"}}, "49=-"},
        {{{"compress", "true"}, {"allowLocalCompress", "false"}}, "49=300"},
        {{{"stale_parameter_reexecute", "0"}}, "50=-"},
        {{{"HEARTBEATSENDER", "client"}}, "56=-"},
        {{{"HEARTBEATSENDER", "server"}, {"HEARTBEATTIME", "16"}}, "53=3eda29f 56=10"},
        {{{"HEARTBEATTIME", "0"}}, "53=3eda29f 56=-"},
        {{{"webSocketUrl", "/"}}, "53=3eda29f 56=-"},
        {{{"tableInputParameterSupport", "0"}}, "53=3e9ac9f"},
        {{{"tableInputParameterImplicitLobStreaming", "0"}, {"forceRerouteOnPrepare", "0"}}, "53=3e1ae9f"},
        {{{"forceReroute", "0"}, {"lobLocator0FullValue", "1"}}, "53=3e53e9f"},
        {{{"_explicitIgnoreTopology", "1"}, {"_sessionCookieForAllMethods_v1", "1"}}, "53=3efee9f"},
        {{{"_explicitIgnoreTopology", "1"}, {"clientRoutingInfo", "0"}}, "53=3ed8e9f"},
        {{{"connectSqlSessionCookie", "0"}, {"disconnectSessionCookie", "0"}, {"smvrRoutingSupport", "0"}},
         "53=2ccae9f"},
        {{{"allowSessionReattach", "0"}, {"sessionCookieForAllMethods", "0"}, {"allowClientPing", "0"}}, "53=12dae9f"},
        {{{"connectDiagnosticInfo", "0"}, {"silentReconnect", "1"}}, "64=0"},
        {{{"silentReconnect", "1"}}, "64=3"},
        {{{"silentReconnect", "0"}}, "64=5"},
        {{{"sessionVariable:APPLICATIONUSER", std::string(65541, 'x')}}, "32=-"},
    };
    for (const auto& [arguments, expected] : cases) {
        EXPECT_EQ(changes(arguments), expected) << arguments.front().first;
    }
}

TEST(ConnectOptionsRequest, LeavesOutWhatDoesNotFitAndGoesOn) {
    PartBuffer buffer = announce({}, 8);
    EXPECT_EQ(buffer.data(), fromHex("021c00 0a1c00"));
    EXPECT_EQ(buffer.arguments(), 2);
}

TEST(ConnectOptionsRequest, NamesARedirectionOnlyWithHostAndPort) {
    const auto cloud = [](std::string_view host, std::int32_t port) {
        PartBuffer buffer(100);
        ConnectOptionsPart part(buffer.part());
        Corvane::writeCloudConnectOptions("a:1", "", 1, host, port, RedirectionTypeEnum::SMVRREPLICA, part);
        return describe(buffer);
    };
    EXPECT_EQ(cloud("r", 2), "57=4 58='r' 59=2 62='a:1' 60='' 61=1 ");
    EXPECT_EQ(cloud("r", 0), "57=4 62='a:1' 60='' 61=1 ");
    EXPECT_EQ(cloud("", 2), "57=4 62='a:1' 60='' 61=1 ");
}

}  // namespace
