#pragma once

#include <list>
#include <memory>
#include <string_view>

#include "embedded/statement.hpp"

namespace embedded {

/// The statements that a connection has freed last, for the next one with the same text: compiling a short statement
/// takes longer than running it. It needs the session's mutex.
class StatementCache {
public:
    /// Null when there is none with this text, or only for another schema.
    std::unique_ptr<Statement> take(std::string_view sql);

    /// Frees it instead when it can't serve again.
    void keep(std::unique_ptr<Statement> statement);

    void clear() { statements_.clear(); }

private:
    std::list<std::unique_ptr<Statement>> statements_;  ///< Last used first.
};

}  // namespace embedded
