#include "testserver/definition.hpp"

#include "testserver/session.hpp"

namespace testserver {

Definition blockedQuery(bool heedsInterruptions) {
    return {.functionCode = FunctionCode::Select,
            .results = {{{{"N", {TypeCode::Int, 10}}}}},
            .run = [=](const Call& call, Outcome&) { call.session.block(heedsInterruptions); }};
}

void Definitions::add(const std::string& sql, Definition definition) {
    const std::lock_guard lock(m_mutex);
    m_definitions[sql] = std::make_shared<const Definition>(std::move(definition));
}

void Definitions::add(Family family) {
    const std::lock_guard lock(m_mutex);
    m_families.push_back(std::make_shared<const Family>(std::move(family)));
}

std::shared_ptr<const Definition> Definitions::find(const std::string& sql) const {
    std::unique_lock lock(m_mutex);
    if (const auto found = m_definitions.find(sql); found != m_definitions.end()) {
        return found->second;
    }
    const std::vector<std::shared_ptr<const Family>> families = m_families;
    lock.unlock();
    for (const auto& family : families) {
        if (std::optional<Definition> definition = (*family)(sql)) {
            return std::make_shared<const Definition>(std::move(*definition));
        }
    }
    return nullptr;
}

}  // namespace testserver
