// Edit masks of parameters, such as "(000) 000-0000", and texts that are typed into them.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "platform/ui/controls.h"

namespace varnock {

// "0" and "9" stand for a digit, "#" also for a sign, "L" and "?" for a letter, "A" and "a" for either, "&"
// and "C" for any character; the first of each pair must be filled. ">" and "<" decide the case of what
// follows, and "\" makes the next character a literal, like all others. Positions count what is displayed.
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
    // The literal, or the placeholder.
    char16_t blankAt(LONG position) const { return isLiteral(position) ? at(position).code : placeholder; }
    // The first position from there on that takes input, or the length.
    LONG nextInput(LONG position) const;
    // What a typed character becomes there; none when it is refused.
    std::optional<char16_t> charFitsMask(LONG position, char16_t character) const;

    // What lies between two literals of the text goes between the same literals of the mask.
    CString displayText(TextView value) const;
    // A value that fits but for the literals gets them; any other stays as it is.
    CString withLiterals(TextView value) const;
    // With blanks for placeholders, but none at its end. Empty when nothing is filled in.
    CString valueText(TextView display) const;
    // Of a text that is no longer than the mask; all required positions must be filled.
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

// Characters are overwritten and never shifted. The caret is a selection of one character.
class MaskedText {
public:
    using Range = Control::TextRange;

    MaskedText(EditMask mask, TextView value);

    const CString& text() const noexcept { return text_; }
    Range selection() const noexcept { return selection_; }
    void select(Range range);

    // False for a character that doesn't fit, and for Escape when there is nothing to take back.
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
