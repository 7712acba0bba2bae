#include "embedded/parameter_types.hpp"

#include <functional>

namespace embedded {

std::vector<ParameterDescription> describeParameters(Session& session, sqlite3_stmt* statement, const Tokens& tokens,
                                                     const std::vector<ColumnUse>& uses) {
    std::vector<ParameterDescription> parameters(sqlite3_bind_parameter_count(statement));
    if (parameters.empty()) {
        return parameters;
    }
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const char* name = sqlite3_bind_parameter_name(statement, static_cast<int>(i + 1));
        parameters[i].name = name != nullptr && name[0] != '?' ? name + 1 : "";
    }
    const auto readTexts = std::bind_front(&Session::readTexts, &session);
    for (const ParameterColumn& column : findParameterColumns(statement, tokens, uses, readTexts)) {
        const bool stored = column.relation == ParameterColumn::Relation::Stored;
        const auto type = column.type(parseDeclaredType);
        if (ParameterDescription& parameter = parameters[column.parameter]; type && parameter.storedIn.empty()) {
            parameter.type = *type;
            parameter.hasType = true;
            parameter.storedIn = stored ? column.name : "";
        }
    }
    return parameters;
}

}  // namespace embedded
