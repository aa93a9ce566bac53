// Plain values that list their members once, and so can be written as C++ and made smaller.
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

template <auto... members>
struct List {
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

// As a test would give it, without the members that are as by default.
inline std::string written(bool value) {
    return value ? "true" : "false";
}
inline std::string written(int value) {
    return std::to_string(value);
}
inline std::string written(double value) {
    char text[32];
    std::snprintf(text, sizeof text, "%.15g", value);
    return text;
}
inline std::string written(const std::string& value) {
    std::string text = "\"";
    for (const char c : value) {
        if (c == '"' || c == '\\') text += '\\';
        c == '\n' ? text += "\\n" : text += c;
    }
    return text + '"';
}
template <class Type>
std::string written(const std::optional<Type>& value) {
    return written(*value);
}
template <class Type>
std::string written(const std::vector<Type>& values);
template <Described Type>
std::string written(const Type& value) {
    const Type plain;
    std::string text;
    Type::Members::forEach([&](auto member, const std::string& name) {
        if (value.*member == plain.*member) return;
        text += (text.empty() ? "." : ", .") + name + " = " + written(value.*member);
    });
    return "{" + text + "}";
}
template <class Type>
std::string written(const std::vector<Type>& values) {
    std::string text;
    for (const Type& value : values) text += (text.empty() ? "" : ", ") + written(value);
    return "{" + text + "}";
}

// Leaves out of `part`, which is part of something larger, whatever that something keeps its fault without.
// Answers whether there was anything.
template <class Type>
bool makeSmaller(Type&, const auto&) {
    return false;
}
template <Described Type>
bool makeSmaller(Type& part, const auto& stillFails) {
    const Type plain;
    bool isSmaller = false;
    Type::Members::forEach([&](auto member, auto&&) {
        auto& value = part.*member;
        if (value == plain.*member) return;
        auto former = std::exchange(value, plain.*member);
        if (stillFails()) {
            isSmaller = true;
            return;
        }
        value = std::move(former);
        if (makeSmaller(value, stillFails)) isSmaller = true;
    });
    return isSmaller;
}
template <class Type>
bool makeSmaller(std::vector<Type>& parts, const auto& stillFails) {
    bool isSmaller = false;
    for (std::size_t size = parts.size(); size > 0; size /= 2) {
        for (std::size_t at = 0; at + size <= parts.size();) {
            const auto former = parts;
            parts.erase(parts.begin() + static_cast<std::ptrdiff_t>(at),
                        parts.begin() + static_cast<std::ptrdiff_t>(at + size));
            if (stillFails()) {
                isSmaller = true;
                continue;
            }
            parts = former;
            at += size;
        }
    }
    for (Type& part : parts) {
        if (makeSmaller(part, stillFails)) isSmaller = true;
    }
    return isSmaller;
}

}  // namespace varnock::reports
