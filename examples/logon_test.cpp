// Runs the example program against the test server.

#include <gmock/gmock.h>

#include "testing/run_command.hpp"
#include "testserver/fixture.hpp"

namespace {

std::string runLogon(const std::string& password, const std::string& arguments) {
    return testing::runCommand("TALVO_PASSWORD=" + password + " " TALVO_EXAMPLE_COMMAND " " + arguments);
}

TEST(LogonExample, PrintsTheSessionOrTheReason) {
    testserver::Settings settings = testserver::withDemoUser();
    settings.fixed.sessionId = 4711;
    settings.fixed.connectionId = 1001;
    testserver::CheckedServer server(settings);
    const std::string demo = server.address() + " DEMO";

    EXPECT_THAT(runLogon("Secret1", demo),
                testing::StartsWith("0\nmethod: pbkdf2\nsession id: 4711\nconnect options:\n\tConnectionID: 1001 "));
    EXPECT_THAT(runLogon("Secret1", demo + " password"), testing::StartsWith("0\nmethod: password\n"));
    EXPECT_EQ(runLogon("Secret2", demo + " password"),
              "1\nlogon: error 10: authentication failed\nlogon: no session\n");

    server.once(testserver::MessageType::InfoExchange, testserver::closesAfter(0));
    EXPECT_THAT(runLogon("Secret1", demo), testing::StartsWith("1\nlogon: error 89013: Socket closed by peer"));
}

TEST(LogonExample, TakesAnAcceptedPasswordForNoSessionYet) {
    using namespace testserver;
    const ReplyPart warning = ReplyPart::errors({{431, "will expire", ErrorLevel::Warning}});
    const std::pair<Action, const char*> cases[] = {
        {addsPart(warning), "0\nlogon: warning 431: will expire\nmethod: password\n"},
        {addsPart(ReplyPart::errors({{414, "has expired"}})), "1\nlogon: error 414: has expired\nlogon: no session\n"},
        {onlyWarns(), "1\nlogon: warning 1: general warning\nlogon: no session\n"},
        {withSessionId(0), "1\nlogon: no session\n"},
    };
    for (const auto& [action, output] : cases) {
        CheckedServer server(withDemoUser());
        server.once(MessageType::Connect, action);

        EXPECT_THAT(runLogon("Secret1", server.address() + " DEMO password"), testing::StartsWith(output));
    }
}

}  // namespace
