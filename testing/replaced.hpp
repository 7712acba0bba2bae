#pragma once

#include <utility>

namespace testing {

/// Gives a variable, such as an entry of a table of functions, another value for a scope.
template <class Value>
class Replaced {
public:
    template <class Other>
    Replaced(Value& variable, Other value) : m_variable(variable), m_saved(std::exchange(variable, value)) {}
    Replaced(const Replaced&) = delete;
    Replaced& operator=(const Replaced&) = delete;
    ~Replaced() { m_variable = m_saved; }

private:
    Value& m_variable;
    const Value m_saved;
};

}  // namespace testing
