// Runs the example program against the test server.
#include <fstream>
#include <iterator>

#include "testing/environment.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"
#include "testserver/fixture.hpp"
#include "testserver/generated.hpp"

namespace {

TEST(BlobExample, AFileComesBackAsItWasStored) {
    testserver::Settings settings = testserver::withDemoUser();
    settings.expectsPlainConnectOptions = false;
    testserver::CheckedServer server(settings);
    server.execute("CREATE TABLE T (B BLOB, N NCLOB)");
    const testing::TemporaryDirectory directory;
    const testserver::Bytes bytes = testserver::generatedBytes(0, 2'500'000);
    const std::string content(bytes.begin(), bytes.end());
    const std::string in = directory.write("in", content);
    testing::setVariable("TALVO_PASSWORD", "Secret1");
    const auto run = [&](const std::string& arguments) {
        return testing::runCommand(TALVO_EXAMPLE_COMMAND " " + server.address() + " DEMO " + arguments);
    };

    for (const char* const mode : {"put", "handle"}) {
        server.execute("DELETE FROM T");
        const std::string out = directory.write("out", "");
        EXPECT_EQ(run(mode + (" \"INSERT INTO T (B) VALUES (?)\" " + in)), "0\n");
        EXPECT_EQ(run("get \"SELECT B FROM T\" " + out), "0\n");
        std::ifstream file(out, std::ios::binary);
        EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(file), {}) == content) << mode;
    }
    server.execute("UPDATE T SET N = 'a text'");
    EXPECT_EQ(run("get \"SELECT N FROM T\" " + in), "1\nblob: no BLOB, or an unusable file\n")
        << "its pieces could end within a character";
}

}  // namespace
