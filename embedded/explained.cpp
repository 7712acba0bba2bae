#include "embedded/explained.hpp"

#include <algorithm>
#include <utility>

#include "embedded/session.hpp"
#include "embedded/sql/query_plan.hpp"
#include "embedded/value.hpp"

namespace embedded {

std::vector<std::vector<std::string>> readSchema(Session& session, const std::string& pragma) {
    enum { Operation = 1, P1, P2, P4 = 5 };
    constexpr int FirstRegister = 1;
    const std::string text = "EXPLAIN " + pragma;
    const char* sql = text.c_str();
    const Compiled program = session.compile(sql);
    const auto textAt = [&](int column) { return readColumn(program.get(), column).bytes; };
    const auto numberAt = [&](int column) { return readColumn(program.get(), column).integer; };

    std::vector<std::vector<std::string>> rows;
    std::vector<std::string> registers;
    while (session.step(program.get())) {
        const std::string operation(textAt(Operation));
        if (operation == "ResultRow") {  // Of P2 registers, from P1 on.
            rows.push_back(std::exchange(registers, {}));
        } else if (operation == "Integer" || operation == "String8" || operation == "Null") {  // Into register P2.
            const std::size_t column = numberAt(P2) - FirstRegister;
            registers.resize(std::max(registers.size(), column + 1));
            registers[column] = operation == "Integer" ? std::to_string(numberAt(P1)) : std::string(textAt(P4));
        }
    }
    return rows;
}

bool combinesQueries(Session& session, std::string_view query) {
    constexpr int Detail = 3;
    const Compiled plan = session.tryToCompile("EXPLAIN QUERY PLAN " + std::string(query));
    while (plan != nullptr && session.step(plan.get())) {
        if (isOfSeveralQueries(readColumn(plan.get(), Detail).bytes)) {
            return true;
        }
    }
    return false;
}

}  // namespace embedded
