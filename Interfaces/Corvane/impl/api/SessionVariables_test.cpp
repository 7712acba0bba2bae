// Random programs set session variables in every way, while their sessions are lost, lent and joined by others. Each
// statement has to run with what its program has set last. TALVO_SEED and TALVO_PROGRAMS as in ConnectionLife_test.cpp.
#include <random>

#include "testing/api_fixture.hpp"
#include "testing/environment.hpp"

namespace {

using namespace testing;
using namespace testserver;
using Variables = std::map<std::string, std::string>;  // an unset one is empty

Settings serverSettings() {
    Settings settings = quickServer();
    settings.features = feature::sessionContextOnSecondary;  // tells a connection's first session from the others
    return settings;
}

class SessionVariablesTest : public Test {
protected:
    SessionVariablesTest() {
        system.always([this](const Request& request) { return takeVariables(request); }, closesBefore());
        system.always(When::sql(MessageType::Prepare, "LOOK"), addsPart(tableLocation({{2}})));
        for (const std::size_t index : {0, 1}) {
            system[index].define([this](const std::string& sql) -> std::optional<Definition> {
                if (!sql.starts_with("SET '") && sql != "LOOK") {
                    return std::nullopt;
                }
                return Definition{.functionCode = FunctionCode::Nil,
                                  .run = [=, this](const Call&, Outcome& outcome) { run(sql, outcome); }};
            });
        }
    }

    /// The sessions of one connection share their variables. Returns false.
    bool takeVariables(const Request& request) {
        if (request.type == MessageType::Connect && request.find(PartKind::SessionContext) == nullptr) {
            ofServer.clear();
        }
        for (const auto& [name, value] : request.clientInfo()) {
            ofServer[name] = value.value_or("");
        }
        return false;
    }

    /// Runs LOOK, or a text such as `SET 'A'=1`. Without a value that unsets the variable.
    void run(const std::string& sql, Outcome& outcome) {
        if (sql == "LOOK") {
            seen = ofServer;
            return;
        }
        const std::string name(1, sql[5]);
        const std::string value = ofServer[name] = sql.substr(8);
        outcome.parts.push_back({PartKind::SessionVariable, 1,
                                 '\1' + name + (value.empty() ? "\xFF" : static_cast<char>(value.size()) + value)});
    }

    void runProgram(unsigned seed) {
        std::mt19937 random(seed);
        const auto pick = [&](std::size_t count) { return random() % count; };
        const bool isPooled = pick(2) == 0;
        std::string report = isPooled ? "pooled" : "not pooled";
        Corvane::Corvane_Connection* const connection = environment.createConnection();
        Corvane::Corvane_PreparedStatement* statement = nullptr;  // null while the connection is closed
        Variables expected;

        const auto insist = [&](const auto& call) {  // each loss may fail one attempt
            for (int attempt = 0; attempt < 20; ++attempt) {
                if (Corvane::succeeded(call())) {
                    return;
                }
            }
            ADD_FAILURE() << "seed " << seed << ": " << errorOf(connection) << " after " << report;
        };
        const auto connect = [&] {
            report += "\n  connect";
            Corvane::Corvane_ConnectProperties properties;
            properties.setBooleanProperty("_corvane_pooling", isPooled);
            properties.setProperty("sessionVariable:A", "a");
            insist([&] { return connection->connect(system[0].address().c_str(), "", "DEMO", "Secret1", properties); });
            statement = connection->createPreparedStatement();
            expected["A"] = "a";
            if (!isPooled) {  // else B may be the last borrower's
                expected.insert({"B", ""});
            }
        };
        const auto look = [&] {
            report += "\n  look";
            if (pick(2) == 0) {
                insist([&] { return connection->createStatement()->execute("LOOK"); });
            } else {  // on the other server
                insist([&] { return statement->prepare("LOOK"); });
                insist([&] { return statement->execute(); });
            }
            for (const auto& [name, value] : expected) {
                EXPECT_EQ(seen[name], value) << name << " of seed " << seed << " after " << report;
            }
        };

        connect();
        for (int value = 10; value < 25 && !HasFailure(); ++value) {
            const std::string name = pick(2) == 0 ? "A" : "B";
            const std::string text = pick(4) == 0 ? "" : std::to_string(value);
            Server& server = system[pick(2)];
            switch (pick(7)) {
            case 0:
                report += "\n  set property " + name + '=' + text;
                connection->getClientInfo()->setProperty(name.c_str(), text.c_str());
                expected[name] = text;
                break;
            case 1:
                if (statement != nullptr) {
                    const std::string sql = "SET '" + name + "'=" + text;
                    report += "\n  " + sql;
                    insist([&] { return connection->createStatement()->execute(sql.c_str()); });
                    expected[name] = text;
                }
                break;
            case 2:
                report += "\n  lose the sessions of a server";
                server.stop();
                server.start();
                break;
            case 3:
                report += "\n  lose one at its next statement";
                server.once(MessageType::ExecuteDirect, closesAfter(0));
                break;
            case 4:
                if (statement == nullptr) {
                    connect();
                } else {
                    report += "\n  close";
                    connection->close();
                    statement = nullptr;
                    expected.clear();
                }
                break;
            default:
                if (statement != nullptr) {
                    look();
                }
            }
        }
        environment.releaseConnection(connection);
        environment.clearAndDestroyConnectionPools();
    }

    Variables ofServer;
    Variables seen;
    CheckedSystem system{2, serverSettings()};
    NetworkRuntime runtime;
    Corvane::Corvane_Environment environment{&runtime};
};

TEST_F(SessionVariablesTest, AreWhatTheProgramHasSetLast) {
    const unsigned first = numberIn("TALVO_SEED", 1);
    const unsigned count = numberIn("TALVO_PROGRAMS", std::getenv("TALVO_SEED") != nullptr ? 1 : 50);
    for (unsigned seed = first; seed < first + count && !HasFailure(); ++seed) {
        runProgram(seed);
    }
}

}  // namespace
