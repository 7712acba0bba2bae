#include "embedded/statement_cache.hpp"

#include <algorithm>

namespace embedded {
namespace {

constexpr std::size_t MostStatements = 24;

/// Programs build longer texts from their values, and so never repeat them.
constexpr std::size_t LongestText = 4096;

}  // namespace

std::unique_ptr<Statement> StatementCache::take(std::string_view sql) {
    const auto found = std::ranges::find_if(statements_, [&](const auto& kept) { return kept->sql() == sql; });
    if (found == statements_.end()) {
        return nullptr;
    }
    std::unique_ptr<Statement> statement = std::move(*found);
    statements_.erase(found);
    return statement->isUpToDate() ? std::move(statement) : nullptr;
}

void StatementCache::keep(std::unique_ptr<Statement> statement) {
    if (statement->sql().size() > LongestText || !statement->recycle()) {
        return;
    }
    statements_.push_front(std::move(statement));
    if (statements_.size() > MostStatements) {
        statements_.pop_back();
    }
}

}  // namespace embedded
