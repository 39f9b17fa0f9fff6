/*
 * Swaps a value in on construction and moves the former one back on destruction, so the variable
 * must outlive the guard.
 */
#pragma once

#include <type_traits>
#include <utility>

// Gives a variable another value for a scope.
template <class Value>
class ScopedValue {
public:
    // Value is deduced from the variable alone, so a double can be given a plain 0.
    ScopedValue(Value& variable, std::type_identity_t<Value> value)
        : m_variable(variable), m_former(std::exchange(variable, std::move(value))) {}
    ~ScopedValue() { m_variable = std::move(m_former); }
    ScopedValue(const ScopedValue&) = delete;
    ScopedValue& operator=(const ScopedValue&) = delete;

private:
    Value& m_variable;
    Value m_former;
};
