// Runs the example program against the test server.
#include <gmock/gmock.h>

#include "testing/environment.hpp"
#include "testing/run_command.hpp"
#include "testserver/fixture.hpp"

namespace {

TEST(SqlExample, InsertsQueriesRollsBackAndReportsARefusal) {
    testserver::Settings settings = testserver::withDemoUser();
    settings.expectsPlainConnectOptions = false;
    testserver::CheckedServer server(settings);
    const auto warns = testserver::warnsWith({431, "password expires soon", testserver::ErrorLevel::Warning});
    server.always(testserver::MessageType::Connect, warns);
    server.always(testserver::MessageType::Execute, warns);

    testing::setVariable("TALVO_PASSWORD", "Secret1");
    EXPECT_THAT(testing::runCommand(TALVO_EXAMPLE_COMMAND " " + server.address()),
                testing::StartsWith("0\n"
                                    "committed: Venus (0) Earth (1) Mars (2)\n"
                                    "after a delete: Venus (0)\n"
                                    "rolled back: Venus (0) Earth (1) Mars (2)\n"
                                    "refused: 2019, SQLSTATE 23000: "));
    EXPECT_EQ(server.query("SELECT COUNT(*) FROM planets"), "3");
}

}  // namespace
