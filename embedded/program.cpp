#include "embedded/program.hpp"

#include <algorithm>

namespace embedded {
namespace {

struct Keyword {
    std::string_view word;
    FunctionCode code;
};

// clang-format off
constexpr Keyword Keywords[] = {
    {"SELECT",    FunctionCode::Select},
    {"VALUES",    FunctionCode::Select},
    {"INSERT",    FunctionCode::Insert},
    {"REPLACE",   FunctionCode::Insert},
    {"UPDATE",    FunctionCode::Update},
    {"DELETE",    FunctionCode::Delete},
    {"BEGIN",     FunctionCode::Transaction},
    {"COMMIT",    FunctionCode::Transaction},
    {"END",       FunctionCode::Transaction},
    {"ROLLBACK",  FunctionCode::Transaction},
};
// clang-format on

/// The kind of the statement that begins with token `first`.
FunctionCode functionCodeAt(const Tokens& tokens, int first) {
    if (tokens[first].is("WITH")) {
        // The verb follows a table's closing parenthesis; so do "AS" and ",".
        while (first < tokens.size() &&
               (tokens[first].depth > 0 || !tokens[first - 1].is(")") || tokens[first].isOneOf("AS", ","))) {
            ++first;
        }
    }
    const auto* found = std::ranges::find_if(Keywords, [&](const Keyword& row) { return tokens[first].is(row.word); });
    return found != std::end(Keywords) ? found->code : FunctionCode::Definition;
}

/// The first token of every statement.
std::vector<int> findStatements(const Tokens& tokens) {
    std::vector<int> starts;
    for (int i = 0; i < tokens.size(); ++i) {
        if (!tokens[i].is(";") && (i == 0 || tokens[i - 1].is(";"))) {
            starts.push_back(i);
            if (tokens[i].is("CREATE")) {
                break;  // The body of a trigger has semicolons of its own: SQLite will say where this one ends.
            }
        }
    }
    return starts;
}

[[noreturn]] void refuseSequence() {
    throw Error{BadSqlText,
                "A text may hold several statements only when all are queries and only the first has parameters"};
}

}  // namespace

bool changesRows(FunctionCode code) {
    return code == FunctionCode::Insert || code == FunctionCode::Update || code == FunctionCode::Delete;
}

Program compileProgram(Session& session, const char* sql) {
    const Tokens tokens(sql);
    if (auto procedure = session.testAids().compileCall(tokens)) {
        return std::move(*procedure);
    }

    // Judged before SQLite sees the text, because a PRAGMA takes effect as soon as it is compiled.
    const std::vector<int> starts = findStatements(tokens);
    if (starts.empty()) {
        throw Error{BadSqlText, "The text contains no statement"};
    }
    const auto isQuery = [&](int start) { return functionCodeAt(tokens, start) == FunctionCode::Select; };
    if (starts.size() > 1 && !std::ranges::all_of(starts, isQuery)) {
        refuseSequence();
    }

    const bool hasParameters =
        std::ranges::any_of(tokens, [](const Token& token) { return token.kind == Token::Kind::Parameter; });
    std::vector<ColumnUse> uses;
    Program program;
    program.functionCode = functionCodeAt(tokens, starts.front());
    const bool needsUses = hasParameters || changesRows(program.functionCode);
    for (const int start : starts) {
        const bool first = start == starts.front();
        Compiled step = session.compile(sql, first && needsUses ? &uses : nullptr);
        if (step == nullptr || (starts.size() > 1 && sqlite3_stmt_readonly(step.get()) == 0) ||
            (!first && sqlite3_bind_parameter_count(step.get()) > 0)) {
            refuseSequence();
        }
        program.steps.push_back(std::move(step));
    }
    if (std::ranges::any_of(tokens, [sql](const Token& token) { return token.text.data() >= sql && !token.is(";"); })) {
        refuseSequence();
    }
    DescribedParameters described = describeParameters(session, program.steps.front().get(), tokens, uses);
    program.parameters = std::move(described.parameters);
    if (changesRows(program.functionCode)) {
        program.checkedTables = findTablesToCheck(session, tokens, uses, described.columnsStoredIn);
    }
    return program;
}

}  // namespace embedded
