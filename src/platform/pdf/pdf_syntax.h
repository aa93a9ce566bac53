// Text in the syntax of PDF files. A page of a listing is a thousand numbers and strings, so appending is
// inline and allocates only when the buffer has to grow.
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

// Numbers are written with a blank behind them.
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
    // The end, with room for so many bytes. Those that are written there count when `endAt` tells their end.
    char* room(std::size_t count) {
        if (bytes_.size() - size_ < count) grow(count);
        return bytes_.data() + size_;
    }
    void endAt(const char* end) noexcept { size_ = static_cast<std::size_t>(end - bytes_.data()); }

    // Inline, operators of known length take a few instructions.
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
    // With up to five decimals.
    Syntax& operator<<(double number);
    Syntax& operator<<(Reference object) { return *this << static_cast<std::uint32_t>(object) << "0 R "; }

    // Four digits for each unit, in angle brackets.
    Syntax& addHex(TextView units);
    // A string for people to read.
    Syntax& addText(TextView text);

private:
    void grow(std::size_t count);

    KeptVector<char> bytes_;
    std::size_t size_ = 0;  // of what is written
};

}  // namespace varnock::pdf
