// What a call through the shared library costs at the least, and what a pool saves.
// Links: talvo-client talvo_testserver
#include <mutex>
#include <stdexcept>
#include <string>

#include "benchmarks/comparison.hpp"
#include "include/Corvane.h"
#include "testserver/server.hpp"

void bench::run() {
    using namespace Corvane;
    testserver::Settings settings;
    settings.users.push_back({"DEMO", "Secret1", {testserver::kScramPbkdf2Sha256}});
    settings.checksRequests = settings.recordsRequests = false;
    const testserver::Server server(settings);
    const std::string address = server.address();

    Corvane_Environment environment(GetClientRuntime(nullptr, 0));
    Corvane_Connection* const connection = environment.createConnection();
    Corvane_Statement* const statement = connection->createStatement();
    std::recursive_mutex mutex;
    compare(
        {"a getter under the connection's lock", "a recursive mutex", 0.5}, [&] { keep(statement->getMaxRows()); },
        [&] { keep(std::lock_guard(mutex)); });

    const Corvane_ConnectProperties unpooled;
    Corvane_ConnectProperties pooled;
    pooled.setBooleanProperty("_corvane_pooling", true);
    const auto connectAndClose = [&](const Corvane_ConnectProperties& properties) {
        if (connection->connect(address.c_str(), "", "DEMO", "Secret1", properties) != CORVANE_OK ||
            connection->close() != CORVANE_OK) {
            throw std::runtime_error(connection->error().getErrorText());
        }
    };
    compare(
        {"a pooled connect and close", "a logon with PBKDF2", 10}, [&] { connectAndClose(pooled); },
        [&] { connectAndClose(unpooled); });
}
