// Comparison of share names, which ignores the case of the letters A to Z, whatever the C locale is.
#pragma once

#include <algorithm>
#include <string_view>

namespace varnock {

constexpr bool startsWithShare(std::string_view path, std::string_view start) {
    constexpr auto small = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c; };
    return path.size() >= start.size() &&
           std::ranges::equal(path.substr(0, start.size()), start, {}, small, small);
}

}  // namespace varnock
