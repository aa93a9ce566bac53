// Text in the syntax of PDF files. Even a simple page consists of a thousand numbers and strings, so
// appending is inline and allocates only when the buffer has to grow.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <concepts>
#include <span>
#include <string_view>

#include "platform/memory/kept_blocks.h"
#include "platform/text/string.h"

namespace varnock::pdf {

// The number of an object in a file, written as a reference to it.
enum class Reference : std::uint32_t { none };

// A buffer for text in the syntax of PDF files. It writes a blank behind each number.
class Syntax {
public:
    Syntax() = default;
    Syntax(Syntax&& other) noexcept { *this = std::move(other); }
    Syntax& operator=(Syntax&& other) noexcept {
        bytes_ = std::move(other.bytes_);
        size_ = std::exchange(other.size_, 0);
        return *this;
    }

    std::string_view view() const noexcept { return {bytes_.data(), size_}; }
    std::size_t size() const noexcept { return size_; }
    void clear() noexcept { size_ = 0; }
    // Returns the end of the text, with room for `count` more bytes. After writing them, call `endAt` with
    // their end.
    char* room(std::size_t count) {
        if (bytes_.size() - size_ < count) grow(count);
        return bytes_.data() + size_;
    }
    void endAt(const char* end) noexcept { size_ = static_cast<std::size_t>(end - bytes_.data()); }

    // Inline, so that appending operators of known length takes only a few instructions.
    [[gnu::always_inline]] Syntax& operator<<(std::string_view text) {
        std::copy_n(text.data(), text.size(), room(text.size()));
        size_ += text.size();
        return *this;
    }
    template <std::integral Integer>
    Syntax& operator<<(Integer number) {
        constexpr std::size_t longest = 21;
        char* start = room(longest);
        char* end = std::to_chars(start, start + longest, number).ptr;
        *end = ' ';
        endAt(end + 1);
        return *this;
    }
    // Writes up to five decimals.
    Syntax& operator<<(double number);
    Syntax& operator<<(Reference object) { return *this << static_cast<std::uint32_t>(object) << "0 R "; }

    // Writes four hexadecimal digits for each UTF-16 unit, in angle brackets.
    Syntax& addHex(TextView units);
    // Writes a string for people to read, such as a title.
    Syntax& addText(TextView text);

private:
    void grow(std::size_t count);

    KeptVector<char> bytes_;
    std::size_t size_ = 0;  // of the text so far
};

}  // namespace varnock::pdf
