// The text type of automation interfaces: its length in bytes is in 32 bits before the characters, and a zero
// after them.
#pragma once

#include "platform/text/string.h"

namespace varnock {

using BSTR = char16_t*;

// The next two functions return null if memory is exhausted. A text can contain any bytes, even an odd number
// of them.
BSTR allocateBstr(TextView text) noexcept;
BSTR allocateBstrBytes(const void* bytes, std::uint32_t count) noexcept;
void freeBstr(BSTR text) noexcept;
std::uint32_t bstrByteLength(const char16_t* text) noexcept;
// Returns an empty text for null.
inline TextView bstrView(const char16_t* text) noexcept {
    return text ? TextView(text, bstrByteLength(text) / sizeof(char16_t)) : TextView();
}

// Owns a text and frees it.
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
    // Returns the text, which the caller must free.
    BSTR detach() noexcept { return std::exchange(text_, nullptr); }
    // Frees the text and returns the pointer's address, for functions that return a new text through an
    // argument.
    BSTR* out() noexcept {
        freeBstr(detach());
        return &text_;
    }

private:
    BSTR text_ = nullptr;
};

}  // namespace varnock
