// Runs SQL through the native client: sql HOST:PORT, with the password of the user DEMO in TALVO_PASSWORD.
#include <Corvane.h>

#include <cstdio>
#include <cstdlib>

using namespace Corvane;

// For every text: without an encoding it is taken for Latin-1.
static const Corvane_StringEncodingType::Encoding UTF8 = Corvane_StringEncodingType::UTF8;

// No call throws: the reason for a failure is at the handle on which the call was made.
static void check(bool hasWorked, Corvane_ConnectionItem* handle) {
    if (!hasWorked) {
        std::fprintf(stderr, "sql: error %d: %s\n", handle->error().getErrorCode(), handle->error().getErrorText());
        std::exit(1);
    }
}

static void printPlanets(Corvane_Statement* statement) {
    check(succeeded(statement->execute("SELECT name, moons FROM planets ORDER BY moons", UTF8)), statement);
    Corvane_ResultSet* rows = statement->getResultSet();
    check(rows != nullptr, statement);
    Corvane_Retcode result = CORVANE_OK;
    while (succeeded(result = rows->next())) {
        char name[81] = "";
        std::int32_t moons = 0;
        long long length = 0;
        check(succeeded(rows->getObject(1, CORVANE_HOSTTYPE_UTF8, name, &length, sizeof name)), rows);
        check(succeeded(rows->getObject(2, CORVANE_HOSTTYPE_INT4, &moons, &length, sizeof moons)), rows);
        std::printf(" %s (%d)", name, moons);
    }
    check(result == CORVANE_NO_DATA_FOUND, rows);
    std::printf("\n");
}

int main(int argc, char** argv) {
    Corvane_Environment environment(GetClientRuntime(nullptr, 0));  // its end frees all that it has handed out
    Corvane_Connection* connection = environment.createConnection();
    if (argc != 2 || connection == nullptr) {
        std::fprintf(stderr, "usage: TALVO_PASSWORD=... sql HOST:PORT\n");
        return 2;
    }
    check(succeeded(connection->connect(argv[1], "", "DEMO", std::getenv("TALVO_PASSWORD"), UTF8)), connection);
    Corvane_Statement* statement = connection->createStatement();
    Corvane_PreparedStatement* insert = connection->createPreparedStatement();
    check(statement != nullptr && insert != nullptr, connection);
    check(succeeded(statement->execute("CREATE TABLE planets (name NVARCHAR(20) PRIMARY KEY, moons INTEGER)", UTF8)),
          statement);

    // Three rows in one execution. Auto-commit is off unless it is asked for.
    char names[3][21] = {"Venus", "Earth", "Mars"};
    std::int32_t moons[3] = {0, 1, 2};
    check(succeeded(insert->prepare("INSERT INTO planets VALUES (?, ?)", UTF8)) &&
              succeeded(insert->bindParameter(1, CORVANE_HOSTTYPE_UTF8, names, nullptr, sizeof names[0])) &&
              succeeded(insert->bindParameter(2, CORVANE_HOSTTYPE_INT4, moons, nullptr, sizeof moons[0])) &&
              succeeded(insert->setBatchSize(3)) && succeeded(insert->execute()),
          insert);
    check(succeeded(connection->commit()), connection);
    std::printf("committed:");
    printPlanets(statement);

    check(succeeded(statement->execute("DELETE FROM planets WHERE moons > 0", UTF8)), statement);
    std::printf("after a delete:");
    printPlanets(statement);
    check(succeeded(connection->rollback()), connection);
    std::printf("rolled back:");
    printPlanets(statement);

    if (!succeeded(statement->execute("INSERT INTO planets VALUES ('Mars', 3)", UTF8))) {
        const Corvane_ErrorHndl& error = statement->error();
        std::printf("refused: %d, SQLSTATE %s: %s\n", error.getErrorCode(), error.getSQLState(), error.getErrorText());
    }
    check(succeeded(connection->close()), connection);
}
