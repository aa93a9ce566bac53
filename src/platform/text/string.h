// The string class of the whole system: UTF-16 text, reference-counted, so that copies are cheap.
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>
#include <utility>

#include "platform/base/types.h"

namespace varnock {

// The type of text arguments; members and results are `CString`. Lengths and positions count UTF-16 units.
using TextView = std::u16string_view;

class CString {
public:
    CString() noexcept : text_(emptyText()) {}
    CString(TextView text);
    CString(const char16_t* text) : CString(text ? TextView(text) : TextView()) {}
    CString(std::size_t count, char16_t character);
    CString(const CString& other) noexcept : text_(other.text_) { retain(); }
    CString(CString&& other) noexcept : text_(std::exchange(other.text_, emptyText())) {}
    ~CString() { drop(); }

    CString& operator=(const CString& other) noexcept {
        CString(other).swap(*this);
        return *this;
    }
    CString& operator=(CString&& other) noexcept {
        CString(std::move(other)).swap(*this);
        return *this;
    }
    CString& operator=(TextView text) { return *this = CString(text); }
    CString& operator=(const char16_t* text) { return *this = CString(text); }

    LONG length() const noexcept { return static_cast<LONG>(head().length); }
    bool empty() const noexcept { return head().length == 0; }
    const char16_t* c_str() const noexcept { return text_; }
    TextView view() const noexcept { return {text_, head().length}; }
    operator TextView() const noexcept { return view(); }
    char16_t operator[](LONG index) const noexcept { return text_[index]; }
    const char16_t* begin() const noexcept { return text_; }
    const char16_t* end() const noexcept { return text_ + head().length; }

    void clear() noexcept { CString().swap(*this); }
    void swap(CString& other) noexcept { std::swap(text_, other.text_); }
    CString& append(TextView text);
    CString& operator+=(TextView text) { return append(text); }
    CString& operator+=(char16_t character) { return append(TextView(&character, 1)); }
    void setAt(LONG index, char16_t character);
    void insert(LONG index, TextView text);
    void erase(LONG index, LONG count = 1);
    void truncate(LONG length);
    // Replaces a character, or appends it if `index` is the length.
    void setOrAppendChar(LONG index, char16_t character);
    // Remove blanks as defined by `isBlankChar` in text/characters.h.
    void trimLeft();
    void trimRight();
    void trim();
    // Convert each unit to one unit, so that positions stay the same.
    void makeUpper();
    void makeLower();
    // Replaces every occurrence from left to right, and returns their number.
    LONG replace(TextView old, TextView replacement);

    // Returns an unshared buffer and sets the string's length to `length`. Keeps the old text as far as it
    // fits, and fills the rest with zeros.
    char16_t* writable(LONG length);

    // Returns up to `count` characters, beginning at `start`.
    CString mid(LONG start, LONG count = 0x7FFFFFFF) const;
    CString left(LONG count) const { return mid(0, count); }
    CString right(LONG count) const { return mid(count < length() ? length() - count : 0); }

    // Return the index of the match, or -1.
    LONG find(TextView text, LONG from = 0) const noexcept;
    LONG find(char16_t character, LONG from = 0) const noexcept;
    LONG findLast(char16_t character) const noexcept;
    LONG findOneOf(TextView characters, LONG from = 0) const noexcept;
    LONG findNoCase(TextView text, LONG from = 0) const;

    friend CString operator+(const CString& a, TextView b) { return CString(a).append(b); }
    friend CString operator+(const CString& a, const CString& b) { return CString(a).append(b); }
    friend CString operator+(const CString& a, const char16_t* b) { return CString(a).append(b); }
    friend CString operator+(const char16_t* a, const CString& b) { return CString(a).append(b); }
    friend CString operator+(const CString& a, char16_t b) { return CString(a) += b; }

    // Compares code units. For comparisons by locale, see locale/compare_strings.h.
    friend bool operator==(const CString& a, const CString& b) noexcept {
        return a.text_ == b.text_ || a.view() == b.view();
    }
    friend bool operator==(const CString& a, TextView b) noexcept { return a.view() == b; }
    friend bool operator==(const CString& a, const char16_t* b) noexcept { return a.view() == TextView(b); }
    friend auto operator<=>(const CString& a, const CString& b) noexcept { return a.view() <=> b.view(); }

private:
    // The header of a memory block, followed by the characters and a terminating zero.
    struct Head {
        std::int32_t count;
        std::uint32_t length;
        std::uint32_t capacity;
    };
    static_assert(sizeof(Head) == 12);

    Head& head() const noexcept {
        return *reinterpret_cast<Head*>(reinterpret_cast<char*>(text_) - sizeof(Head));
    }
    static char16_t* emptyText() noexcept;
    static char16_t* allocate(std::size_t capacity);
    void reserveOwn(std::size_t capacity);
    void setLength(std::size_t length) noexcept;
    bool isShared() const noexcept;
    void retain() const noexcept;
    void drop() noexcept;

    char16_t* text_;
};

}  // namespace varnock

template <>
struct std::hash<varnock::CString> {
    std::size_t operator()(const varnock::CString& text) const noexcept {
        return std::hash<varnock::TextView>()(text.view());
    }
};
