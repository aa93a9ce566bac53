// Edit masks of parameters, such as "(000) 000-0000", and texts that are typed into them.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "platform/ui/controls.h"

namespace varnock {

// A mask with a code for each character of a text. "0" and "9" take a digit, "#" also a sign, "L" and "?" a
// letter, "A" and "a" a letter or digit, "&" and "C" any character. Positions with "0", "L", "A" or "&" must
// be filled in. ">" and "<" make the letters after them upper or lower case. "\" makes the next character a
// literal, as all other characters are. Positions are those in the displayed text.
class EditMask {
public:
    static constexpr char16_t placeholder = u'_';

    struct Fault {
        LONG message;
        LONG position;
    };

    EditMask() = default;
    explicit EditMask(TextView mask);

    LONG length() const noexcept { return static_cast<LONG>(positions_.size()); }
    bool empty() const noexcept { return positions_.empty(); }
    bool isLiteral(LONG position) const { return at(position).isLiteral; }
    // Returns the literal at the position, or the placeholder.
    char16_t blankAt(LONG position) const { return isLiteral(position) ? at(position).code : placeholder; }
    // Returns `position` or the next position after it that takes input. Returns the length if there is none.
    LONG nextInput(LONG position) const;
    // Returns the character that appears if this one is typed at the position. None if it is refused.
    std::optional<char16_t> charFitsMask(LONG position, char16_t character) const;

    // Returns the value as shown in the mask: with the mask "000-000", the value "1-23" becomes "1__-23_".
    CString displayText(TextView value) const;
    // Adds the mask's literals to a value that lacks only them. Returns any other value unchanged.
    CString withLiterals(TextView value) const;
    // Returns the displayed text with blanks in place of placeholders, but none at the end. Empty if nothing
    // is filled in.
    CString valueText(TextView display) const;
    // Returns the first fault of a text that isn't longer than the mask, such as an empty position that must
    // be filled in.
    std::optional<Fault> checkMaskedText(TextView text) const;

private:
    enum class LetterCase { any, upper, lower };
    struct Position {
        char16_t code;
        bool isLiteral;
        LetterCase letterCase;

        char16_t inCase(char16_t character) const;
    };

    const Position& at(LONG position) const { return positions_.at(static_cast<std::size_t>(position)); }

    std::vector<Position> positions_;
};

// The text that a user edits in a field with a mask. Characters are overwritten and never shifted. The caret
// is a selection of one character.
class MaskedText {
public:
    using Range = Control::TextRange;

    MaskedText(EditMask mask, TextView value);

    const CString& text() const noexcept { return text_; }
    Range selection() const noexcept { return selection_; }
    void select(Range range);

    // Handles a key. False for a character that doesn't fit, and for Escape if there is nothing to undo.
    bool press(wire::Key key, bool withShift, TextView characters);
    void paste(TextView text);

private:
    LONG caret() const noexcept { return std::min(selection_.start, selection_.end); }
    LONG selectedCount() const noexcept { return std::abs(selection_.end - selection_.start); }
    void placeCaret(LONG position);
    bool stepBack();
    void moveTo(LONG position, bool withShift);
    bool type(char16_t character);
    void blankSelection();

    EditMask mask_;
    CString text_;
    Range selection_;
    bool isModified_ = false;
};

}  // namespace varnock
