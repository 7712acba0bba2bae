#include "testserver/script.hpp"

namespace testserver {

When When::sql(std::string text) {
    return [text = std::move(text)](const Request& request) { return request.sql == text; };
}

When When::sql(MessageType type, std::string text) {
    return
        [type, text = std::move(text)](const Request& request) { return request.type == type && request.sql == text; };
}

When When::anyRequest() {
    return [](const Request& request) {
        return request.type != MessageType::InfoExchange &&
               (request.type != MessageType::Ping || request.connectionId == 0);
    };
}

void Script::add(When when, Use use, std::vector<Action> actions) {
    auto rule = std::make_shared<Rule>(std::move(when), use, std::move(actions));
    const std::lock_guard lock(m_mutex);
    auto rules = std::make_shared<Rules>(*m_rules);
    rules->push_back(std::move(rule));
    m_rules = std::move(rules);
}

void Script::clear() {
    std::shared_ptr<const Rules> rules = std::make_shared<Rules>();  // the old ones are destroyed outside the lock
    const std::lock_guard lock(m_mutex);
    m_rules.swap(rules);
}

std::shared_ptr<const std::vector<Action>> Script::choose(const Request& request) {
    const auto rules = [this] {
        const std::lock_guard lock(m_mutex);
        return m_rules;
    }();
    std::shared_ptr<const std::vector<Action>> chosen;
    for (const auto& rule : *rules) {
        // A rule that waits for its turn also counts the requests that an earlier rule takes.
        const bool isWanted = chosen == nullptr || rule->when.first() > 1;
        const bool isDue =
            isWanted && !rule->used && rule->when.accepts(request) && ++rule->matches >= rule->when.first();
        if (isDue && chosen == nullptr && (rule->use == Use::Always || !rule->used.exchange(true))) {
            chosen = {rule, &rule->actions};
        }
    }
    return chosen;
}

}  // namespace testserver
