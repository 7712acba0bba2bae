// What the methods of `Corvane_Statement` and `Corvane_PreparedStatement` share.
#pragma once

#include "Interfaces/Corvane/impl/api/Frame.hpp"
#include "Interfaces/Corvane/impl/api/Storage.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"

namespace Corvane::api {

struct Statements {
    using Item = Statement;
    static constexpr const char* CLASS_NAME = "Corvane_Statement";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_STATEMENT;
    static const char* hashOf(Statement& statement) noexcept { return statement.getStatementHashDirect(); }
};

struct PreparedStatements : Statements {
    using Item = PreparedStatement;
    static constexpr const char* CLASS_NAME = "Corvane_PreparedStatement";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_PREPARED_STATEMENT;
};

/// The rules of a call that runs or prepares something.
inline constexpr unsigned EXECUTION = OBSERVED | REFRESHES | CLEARS | WARNS;

/// For a call with KEEPS_HASH: lets the trace filters go by the text that is about to run, not by the last one.
void filterTraceByText(Connection& connection, const char* sql, long long length,
                       Corvane_StringEncodingType::Encoding encoding);

}  // namespace Corvane::api
