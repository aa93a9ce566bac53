// A scope in which an environment variable has another value.
#pragma once

#include <cstdlib>
#include <optional>
#include <string>

namespace varnock {

class ChangedVariable {
public:
    // Removes the variable if `value` is none.
    ChangedVariable(const char* name, const std::optional<std::string>& value) : name_(name) {
        if (const char* former = std::getenv(name)) former_ = former;
        set(value);
    }
    ~ChangedVariable() { set(former_); }
    ChangedVariable(const ChangedVariable&) = delete;
    ChangedVariable& operator=(const ChangedVariable&) = delete;

private:
    void set(const std::optional<std::string>& value) const {
        if (value)
            ::setenv(name_, value->c_str(), 1);
        else
            ::unsetenv(name_);
    }

    const char* const name_;
    std::optional<std::string> former_;
};

}  // namespace varnock
