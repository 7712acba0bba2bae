#include "embedded/parameter_types.hpp"

#include <functional>
#include <set>

namespace embedded {

DescribedParameters describeParameters(Session& session, sqlite3_stmt* statement, const Tokens& tokens,
                                       const std::vector<ColumnUse>& uses) {
    DescribedParameters described;
    auto& [parameters, columnsStoredIn] = described;
    parameters.resize(sqlite3_bind_parameter_count(statement));
    if (parameters.empty()) {
        return described;
    }
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const char* name = sqlite3_bind_parameter_name(statement, static_cast<int>(i + 1));
        parameters[i].name = name != nullptr && name[0] != '?' ? name + 1 : "";
    }

    std::set<std::size_t> ambiguous;
    const auto readTexts = std::bind_front(&Session::readTexts, &session);
    for (const ParameterColumn& column : findParameterColumns(statement, tokens, uses, readTexts)) {
        const bool stored = column.relation == ParameterColumn::Relation::Stored;
        const auto type = column.type(parseDeclaredType);
        ParameterDescription& parameter = parameters[column.parameter];
        if (type && parameter.storedIn.empty()) {
            parameter.type = *type;
            parameter.hasType = true;
            parameter.storedIn = stored ? column.name : "";
        } else if (type && stored && parameter.type != *type) {
            ambiguous.insert(column.parameter);
        }
        if (stored) {
            columnsStoredIn.push_back(column.name);
        }
    }
    // One value can't have the form of two types.
    for (const std::size_t parameter : ambiguous) {
        parameters[parameter] = {.name = std::move(parameters[parameter].name)};
        columnsStoredIn.clear();
    }
    return described;
}

}  // namespace embedded
