// The text of a simple number or date, written into a small buffer. It is the same text that the
// ValueFormatter would write.
#pragma once

#include <cassert>

#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;

// A text that is written from its last character to its first.
class PlainText {
public:
    static constexpr std::size_t maxCharacters = 40;

    TextView view() const noexcept {
        return {first_, static_cast<std::size_t>(std::end(characters_) - first_)};
    }
    void prepend(char16_t character) noexcept {
        assert(first_ > characters_);
        *--first_ = character;
    }
    void prepend(TextView text) noexcept {
        for (std::size_t left = text.size(); left > 0; --left) prepend(text[left - 1]);
    }

private:
    char16_t characters_[maxCharacters];
    char16_t* first_ = std::end(characters_);
};

// Returns the length up to which every text that consists of `characters` fits into `room`, or 0 if the font
// doesn't simply place characters side by side. The font must be selected in `context`.
std::size_t countFitting(CZDrawContext& context, TextView characters, LONG room);

// Whether the text would have the same width with other digits. The font must be selected in `context`.
bool hasEvenDigits(CZDrawContext& context, TextView text);

}  // namespace varnock
