// The text that crosses to hosts: a 32-bit byte length stands before the characters, a zero after them.
#pragma once

#include "platform/text/string.h"

namespace varnock {

using BSTR = char16_t*;

// Both answer none when memory is exhausted. Blocks may hold any bytes, an odd number too.
BSTR allocateBstr(TextView text) noexcept;
BSTR allocateBstrBytes(const void* bytes, std::uint32_t count) noexcept;
void freeBstr(BSTR text) noexcept;
std::uint32_t bstrByteLength(const char16_t* text) noexcept;
// A missing text reads as empty.
inline TextView bstrView(const char16_t* text) noexcept {
    return text ? TextView(text, bstrByteLength(text) / sizeof(char16_t)) : TextView();
}

// Owns one text.
class Bstr {
public:
    Bstr() noexcept = default;
    // Throws std::bad_alloc when memory is exhausted.
    explicit Bstr(TextView text);
    Bstr(const Bstr& other) : Bstr(other.text_ ? Bstr(other.view()) : Bstr()) {}
    Bstr(Bstr&& other) noexcept : text_(other.detach()) {}
    Bstr& operator=(Bstr other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }
    ~Bstr() { freeBstr(text_); }

    BSTR get() const noexcept { return text_; }
    TextView view() const noexcept { return bstrView(text_); }
    CString string() const { return view(); }
    // Hands the text to the caller.
    BSTR detach() noexcept { return std::exchange(text_, nullptr); }
    // For functions that answer a new text through an out argument.
    BSTR* out() noexcept {
        freeBstr(detach());
        return &text_;
    }

private:
    BSTR text_ = nullptr;
};

}  // namespace varnock
