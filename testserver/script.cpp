#include "testserver/script.hpp"

namespace testserver {

When When::sql(std::string text) {
    return [text = std::move(text)](Request const& request) {
        RequestPart const* const command = request.find(PartKind::Command);
        return command != nullptr && command->data == text;
    };
}

When When::anyRequest() {
    return [](Request const& request) { return request.type != MessageType::InfoExchange; };
}

void Script::add(When when, Use use, std::vector<Action> actions) {
    auto rule = std::make_shared<Rule>(std::move(when), use, std::move(actions));
    std::lock_guard const lock(m_mutex);
    auto rules = std::make_shared<Rules>(*m_rules);
    rules->push_back(std::move(rule));
    m_rules = std::move(rules);
}

void Script::clear() {
    std::shared_ptr<Rules const> rules = std::make_shared<Rules>();  // the old ones are destroyed outside the lock
    std::lock_guard const lock(m_mutex);
    m_rules.swap(rules);
}

bool Script::apply(Answer& answer, Request const& request) {
    auto const rules = [this] {
        std::lock_guard const lock(m_mutex);
        return m_rules;
    }();
    for (auto const& rule : *rules) {
        if (rule->used || !rule->when.accepts(request) || (rule->use == Use::Once && rule->used.exchange(true))) {
            continue;
        }
        for (Action const& action : rule->actions) {
            action(answer, request);
        }
        return true;
    }
    return false;
}

}  // namespace testserver
