// The texts of plain values, written straight into a small buffer. They are those that the ValueFormatter
// would write.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;

// Written from its last character to its first.
class PlainText {
public:
    static constexpr std::size_t mostCharacters = 40;

    TextView view() const noexcept {
        return {first_, static_cast<std::size_t>(std::end(characters_) - first_)};
    }
    void prepend(char16_t character) noexcept { *--first_ = character; }
    void prepend(TextView text) noexcept {
        for (std::size_t left = text.size(); left > 0; --left) prepend(text[left - 1]);
    }

private:
    char16_t characters_[mostCharacters];
    char16_t* first_ = std::end(characters_);
};

// How many characters surely fit into the room, of those that are given: none when some of these aren't
// simply set side by side. The context has the font selected.
std::size_t countFitting(CZDrawContext& context, TextView characters, LONG room);

// Whether the text would be as wide with other digits. The context has the font selected.
bool hasEvenDigits(CZDrawContext& context, TextView text);

}  // namespace varnock
