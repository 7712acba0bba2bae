// Moves a file of any size into a BLOB column and out of it again, in pieces, with little memory.
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <vector>

#include "include/Corvane.h"

namespace {

using namespace Corvane;

constexpr const char* USAGE = R"(usage: TALVO_PASSWORD=... blob HOST:PORT USER MODE SQL FILE
  put     stores FILE as the one parameter of SQL, by data at execute
  handle  the same through a Corvane_LOB
  get     writes the first value of the query SQL, a BLOB, to FILE
)";
constexpr long long PIECE_SIZE = 1024 * 1023;

/// Calls `target.putData` for each piece of the file.
template <class Target>
bool sendFile(std::FILE* file, Target& target) {
    std::vector<char> piece(PIECE_SIZE);
    long long length = 0;
    do {
        length = static_cast<long long>(std::fread(piece.data(), 1, piece.size(), file));
        if (std::ferror(file) != 0 || target.putData(piece.data(), &length) == CORVANE_NOT_OK) {
            return false;
        }
    } while (length == PIECE_SIZE);
    return true;
}

bool putAtExecute(Corvane_PreparedStatement& statement, std::FILE* file) {
    long long indicator = CORVANE_DATA_AT_EXEC;
    short index = 0;
    void* address = nullptr;
    statement.bindParameter(1, CORVANE_HOSTTYPE_BINARY, nullptr, &indicator, 0);
    return statement.execute() == CORVANE_NEED_DATA && statement.nextParameter(index, address) == CORVANE_NEED_DATA &&
           sendFile(file, statement) && succeeded(statement.nextParameter(index, address));
}

bool putThroughHandle(Corvane_PreparedStatement& statement, std::FILE* file) {
    Corvane_LOB lob;
    statement.bindParameter(1, CORVANE_HOSTTYPE_BLOB, &lob, nullptr, sizeof lob);
    return succeeded(statement.execute()) && sendFile(file, lob) && succeeded(lob.close());
}

/// Takes no text: a full piece of one may end with the beginning of a character, which the next piece brings again.
bool get(Corvane_ResultSet& rows, std::FILE* file) {
    Corvane_LOB lob;
    if (rows.getResultSetMetaData()->getColumnType(1) != CORVANE_SQLTYPE_BLOB || !succeeded(rows.next()) ||
        !succeeded(rows.getObject(1, CORVANE_HOSTTYPE_BLOB, &lob, nullptr, sizeof lob))) {
        return false;
    }
    std::vector<char> piece(PIECE_SIZE);
    Corvane_Retcode result = CORVANE_DATA_TRUNC;
    while (result == CORVANE_DATA_TRUNC) {
        long long length = 0;
        result = lob.getData(piece.data(), &length, PIECE_SIZE);
        const auto count = static_cast<std::size_t>(result == CORVANE_DATA_TRUNC ? PIECE_SIZE : length);
        if (std::fwrite(piece.data(), 1, count, file) != count) {
            return false;
        }
    }
    return succeeded(result) && std::fflush(file) == 0;
}

int fail(Corvane_ConnectionItem& item) {
    std::fprintf(stderr, "blob: %s\n", item.error() ? item.error().getErrorText() : "no BLOB, or an unusable file");
    return 1;
}

int run(Corvane_Connection& connection, std::string_view mode, const char* sql, std::FILE* file) {
    connection.setAutoCommit(false);
    Corvane_PreparedStatement* const statement = connection.createPreparedStatement();
    if (statement == nullptr) {
        return fail(connection);
    }
    if (!succeeded(statement->prepare(sql, Corvane_StringEncodingType::UTF8))) {
        return fail(*statement);
    }
    if (mode == "get") {
        Corvane_ResultSet* const rows = succeeded(statement->execute()) ? statement->getResultSet() : nullptr;
        if (rows == nullptr) {
            return fail(*statement);
        }
        return get(*rows, file) ? 0 : fail(*rows);
    }
    if (!(mode == "put" ? putAtExecute : putThroughHandle)(*statement, file)) {
        return fail(*statement);
    }
    return succeeded(connection.commit()) ? 0 : fail(connection);
}

}  // namespace

int main(int count, char** arguments) {
    const char* const password = std::getenv("TALVO_PASSWORD");  // NOLINT(concurrency-mt-unsafe): no thread yet
    const std::string_view mode = count == 6 ? arguments[3] : "";
    if (password == nullptr || (mode != "put" && mode != "handle" && mode != "get")) {
        std::fputs(USAGE, stderr);
        return 2;
    }
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(arguments[5], mode == "get" ? "wb" : "rb"),
                                                               std::fclose);
    if (!file) {
        std::perror(arguments[5]);
        return 1;
    }
    Corvane_Environment environment(GetClientRuntime(nullptr, 0));
    Corvane_Connection* const connection = environment.createConnection();
    if (connection == nullptr) {
        std::fputs("blob: out of memory\n", stderr);
        return 1;
    }
    Corvane_ConnectProperties properties;
    if (!succeeded(connection->connect(arguments[1], "", arguments[2], password, Corvane_StringEncodingType::UTF8,
                                       properties))) {
        return fail(*connection);
    }
    return run(*connection, mode, arguments[4], file.get());
}
