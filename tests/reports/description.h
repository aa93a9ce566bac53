// Structs that list their members once, so that tests can print them as C++ and reduce them to what fails.
//
//     struct Group {
//         std::string by = "Product";
//         using Members = List<&Group::by>;
//     };
#pragma once

#include <cstdio>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace varnock::reports {

struct Anything {
    template <class Type>
    operator Type() const;
};

template <auto... members>
struct List {
    // Whether `Type` has a member that isn't in the list: it can then be initialized with one more value than
    // the list has.
    template <class Type>
    static constexpr bool lacksMemberOf = requires {
        Type{(static_cast<void>(members), Anything())..., Anything()};
    };

    static void forEach(auto&& visit) { (visit(members, nameOf<members>()), ...); }

private:
    template <auto member>
    static std::string nameOf() {
        const std::string_view text = __PRETTY_FUNCTION__;
        const std::string_view whole = text.substr(0, text.find_first_of(";]"));
        return std::string(whole.substr(whole.rfind(':') + 1));
    }
};
template <class Type>
concept Described = requires {
    typename Type::Members;
};

template <Described Type>
bool operator==(const Type& left, const Type& right) {
    bool isSame = true;
    Type::Members::forEach([&](auto member, auto&&) { isSame = isSame && left.*member == right.*member; });
    return isSame;
}

// Returns the value as C++ code for a test, without members that have their default values.
template <class Type>
std::string written(const Type& value) {
    std::string text;
    if constexpr (std::is_same_v<Type, bool>) {
        return value ? "true" : "false";
    } else if constexpr (std::is_arithmetic_v<Type>) {
        char digits[32];
        std::snprintf(digits, sizeof digits, "%.15g", static_cast<double>(value));
        return digits;
    } else if constexpr (std::is_same_v<Type, std::string>) {
        for (const char c : value) {
            if (c == '"' || c == '\\') text += '\\';
            c == '\n' ? text += "\\n" : text += c;
        }
        return '"' + text + '"';
    } else if constexpr (Described<Type>) {
        static_assert(!Type::Members::template lacksMemberOf<Type>);
        const Type plain;
        Type::Members::forEach([&](auto member, const std::string& name) {
            if (!(value.*member == plain.*member))
                text += (text.empty() ? "." : ", .") + name + " = " + written(value.*member);
        });
    } else if constexpr (requires { value.has_value(); }) {
        return written(*value);
    } else {
        for (const auto& part : value) text += (text.empty() ? "" : ", ") + written(part);
    }
    return "{" + text + "}";
}

// Removes from `part` of a failing design whatever the failure doesn't need. Returns whether anything could
// be removed.
template <class Type>
bool makeSmaller(Type& part, const auto& stillFails) {
    bool isSmaller = false;
    const auto tryAs = [&](auto& value, auto&& smaller) {
        auto former = std::exchange(value, smaller);
        // `stillFails` may change the seed for random choices. If `value` is this seed and has its former
        // number again, the design hasn't become smaller.
        if (stillFails() && !(value == former)) return isSmaller = true;
        value = std::move(former);
        return false;
    };
    if constexpr (Described<Type>) {
        const Type plain;
        Type::Members::forEach([&](auto member, auto&&) {
            auto& value = part.*member;
            if (!(value == plain.*member) && !tryAs(value, plain.*member) && makeSmaller(value, stillFails))
                isSmaller = true;
        });
    } else if constexpr (!std::is_same_v<Type, std::string> && requires { part.pop_back(); }) {
        for (std::size_t size = part.size(); size > 0; size /= 2) {
            for (std::size_t at = 0; at + size <= part.size();) {
                Type fewer = part;
                const auto first = fewer.begin() + static_cast<std::ptrdiff_t>(at);
                fewer.erase(first, first + static_cast<std::ptrdiff_t>(size));
                if (!tryAs(part, fewer)) at += size;
            }
        }
        for (auto& each : part) {
            if (makeSmaller(each, stillFails)) isSmaller = true;
        }
    }
    return isSmaller;
}

}  // namespace varnock::reports
