// A text that needs no allocation while it is short, as nearly all values in a list are.
#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "platform/text/string.h"

namespace varnock {

class ShortText {
public:
    ShortText() noexcept { own_[0] = 0; }

    void assign(std::span<const TextView> pieces) {
        std::size_t length = 0;
        for (const TextView piece : pieces) length += piece.size();
        longer_ = length < std::size(own_) ? nullptr : std::make_unique_for_overwrite<char16_t[]>(length + 1);
        char16_t* end = longer_ ? longer_.get() : own_;
        for (const TextView piece : pieces) end = std::ranges::copy(piece, end).out;
        *end = 0;
        length_ = static_cast<DWORD>(length);
    }
    void assign(TextView text) { assign(std::span(&text, 1)); }

    const char16_t* c_str() const noexcept { return longer_ ? longer_.get() : own_; }
    TextView view() const noexcept { return {c_str(), length_}; }

private:
    std::unique_ptr<char16_t[]> longer_;
    DWORD length_ = 0;
    char16_t own_[26];
};

}  // namespace varnock
