/*
 * Parses edit masks, converts values to and from the text shown in a mask, and edits such a text
 * key by key. The mask becomes a list with one entry for each displayed character, so an index in
 * the list is also an index in the text. The displayed text always has the mask's full length,
 * with placeholders where nothing is filled in. Editing overwrites characters in place, which
 * keeps the literals where they are. Single characters are checked while typing, but missing ones
 * only when the whole text is checked.
 */
#include "ui/prompting/edit_mask.h"

#include <algorithm>

#include "platform/locale/compare_strings.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr LONG literalExpected = 18062;

struct MaskCode {
    char16_t code;
    bool isRequired;
    bool takesSpace;  // whether a space is valid input; otherwise it means "not filled in"
    bool (*takes)(char16_t);
    LONG message;
};

constexpr auto isDigitOrSign = [](char16_t c) { return isDigitChar(c) || c == u'+' || c == u'-'; };
constexpr auto isPrintable = [](char16_t c) { return c >= u' ' && c != 0x7F; };

constexpr MaskCode maskCodes[] = {
    {u'0', true, false, isDigitChar, 18057},         {u'9', false, true, isDigitChar, 18058},
    {u'#', false, true, isDigitOrSign, 18059},       {u'L', true, false, isAlphaChar, 18060},
    {u'?', false, false, isAlphaChar, 18060},        {u'A', true, false, isAlphaOrDigitChar, 18061},
    {u'a', false, false, isAlphaOrDigitChar, 18061}, {u'&', true, true, isPrintable, 18050},
    {u'C', false, true, isPrintable, 18050},
};

// Returns null for a character that is no code. The constructor makes exactly those positions
// literals, so for all others the result can be used without a test.
const MaskCode* findMaskCode(char16_t code) {
    const MaskCode* found = std::ranges::find(maskCodes, code, &MaskCode::code);
    return found == std::end(maskCodes) ? nullptr : found;
}

}  // namespace

// A backslash and the case marks add no position: the mask ">LL\00" has the three positions L, L
// and a literal 0. A case mark holds until the next one. A backslash at the end has no effect.
EditMask::EditMask(TextView mask) {
    LetterCase letterCase = LetterCase::any;
    bool isEscaped = false;
    for (const char16_t code : mask) {
        if (std::exchange(isEscaped, false)) {
            positions_.push_back({code, true, letterCase});
        } else if (code == u'\\') {
            isEscaped = true;
        } else if (code == u'>' || code == u'<') {
            letterCase = code == u'>' ? LetterCase::upper : LetterCase::lower;
        } else {
            positions_.push_back({code, !findMaskCode(code), letterCase});
        }
    }
}

char16_t EditMask::Position::inCase(char16_t character) const {
    if (letterCase == LetterCase::any) return character;
    return letterCase == LetterCase::upper ? toCapitalLetterLocale(character)
                                           : toSmallLetterLocale(character);
}

// Also accepts a position beyond the end, as when the caret moves on from there, and then returns
// the length.
LONG EditMask::nextInput(LONG position) const {
    while (position < length() && isLiteral(position)) ++position;
    return std::min(position, length());
}

// At a literal the result is that literal, whatever was typed. A space is decided by `takesSpace`
// alone and never reaches `takes`.
std::optional<char16_t> EditMask::charFitsMask(LONG position, char16_t character) const {
    const Position& place = at(position);
    if (place.isLiteral) return place.code;
    const MaskCode& code = *findMaskCode(place.code);
    if (character == u' ' ? !code.takesSpace : !code.takes(character)) return {};
    return place.inCase(character);
}

// Works in sections, each a run of input positions and the literal after it. With "000-000" and
// "1-23", the first section finds the "-" at 1, takes "1", fills up to "1__-" and leaves "23" for
// the next. Characters aren't checked against their codes here.
CString EditMask::displayText(TextView value) const {
    CString text;
    while (text.length() < length()) {
        const LONG start = text.length();
        LONG end = start;
        while (end < length() && !isLiteral(end)) ++end;
        const auto room = static_cast<std::size_t>(end - start);
        const char16_t literal = end < length() ? blankAt(end) : u'\0';
        // Looks for the literal at its place in the mask first, because the value may have the same character
        // before it.
        const bool isInPlace = room < value.size() && value[room] == literal;
        // A section without input positions looks for its literal only at the front of the value.
        // A search further on would drop the characters before it.
        const std::size_t found = isInPlace ? room : room > 0 ? value.find(literal) : TextView::npos;
        for (const char16_t character : value.substr(0, std::min(found, room)))
            text += character == u' ' ? placeholder : character;
        while (text.length() <= end && text.length() < length()) text += blankAt(text.length());
        // Drops the literal too if it was found, along with characters that had no room: "12345-6"
        // in "000-000" becomes "123-6__". If it wasn't found, only the characters taken are
        // dropped, so "123456" becomes "123-456".
        value.remove_prefix(std::min(found == TextView::npos ? room : found + 1, value.size()));
    }
    return text;
}

// With the mask "00-00", "1234" becomes "12-34". The result counts only if the value itself has a
// fault, all of it was used and the new text has none. So "12" stays as it is, because "12-" lacks
// two digits.
CString EditMask::withLiterals(TextView value) const {
    CString text;
    std::size_t taken = 0;
    for (LONG position = 0; position < length() && (isLiteral(position) || taken < value.size()); ++position)
        text += isLiteral(position) ? blankAt(position) : value[taken++];
    return checkMaskedText(value) && taken == value.size() && !checkMaskedText(text) ? text : CString(value);
}

CString EditMask::valueText(TextView display) const {
    CString text(display);
    // Must be compared while the placeholders are still there. A mask of literals alone always
    // equals its blank text, so it is exempt and keeps them.
    if (nextInput(0) < length() && text == displayText({})) return {};
    for (LONG position = 0; position < std::min(length(), text.length()); ++position) {
        // Blanks inside the text keep later characters in their positions: "1__-23_" becomes "1
        // -23".
        if (!isLiteral(position) && text[position] == placeholder) text.setAt(position, u' ');
    }
    text.trimRight();
    return text;
}

// Positions after the end of the text count as spaces, so trimmed texts can be checked as well.
std::optional<EditMask::Fault> EditMask::checkMaskedText(TextView text) const {
    for (LONG position = 0; position < length(); ++position) {
        const Position& place = at(position);
        const bool isMissing = static_cast<std::size_t>(position) >= text.size();
        const char16_t character = isMissing ? u' ' : text[static_cast<std::size_t>(position)];
        if (place.isLiteral) {
            if (character != place.code) return Fault{literalExpected, position};
            continue;
        }
        const MaskCode& code = *findMaskCode(place.code);
        const bool isBlank = character == placeholder || (character == u' ' && !code.takesSpace);
        // Compares with the character that typing would give, so a small letter after ">" is a
        // fault too.
        const bool fits = isBlank ? !code.isRequired : charFitsMask(position, character) == character;
        if (!fits) return Fault{code.message, position};
    }
    return {};
}

MaskedText::MaskedText(EditMask mask, TextView value)
    : mask_(std::move(mask)), text_(mask_.displayText(value)) {
    placeCaret(mask_.nextInput(0));
}

// Selects one character, or nothing when the caret stands behind the last position.
void MaskedText::placeCaret(LONG position) {
    position = std::clamp(position, 0, mask_.length());
    selection_ = {position, std::min(position + 1, mask_.length())};
}

// Keeps the order of the ends. A start greater than the end means that the selection was extended
// to the left from its start.
void MaskedText::select(Range range) {
    selection_ = {std::clamp(range.start, 0, mask_.length()), std::clamp(range.end, 0, mask_.length())};
    if (selectedCount() == 0) placeCaret(caret());
}

bool MaskedText::stepBack() {
    LONG position = caret() - 1;
    while (position >= 0 && mask_.isLiteral(position)) --position;
    if (position >= 0) placeCaret(position);
    return position >= 0;
}

void MaskedText::moveTo(LONG position, bool withShift) {
    select({withShift ? selection_.start : position, position});
}

bool MaskedText::press(wire::Key key, bool withShift, TextView characters) {
    using enum wire::Key;
    switch (key) {
        case character:
            // Stops at the first character that is refused. Those before it stay in the text.
            return std::ranges::all_of(characters, [this](char16_t one) { return type(one); });
        case left:
            if (!withShift) stepBack();
            // Exchanges the ends of a selection of one character, because moving its right end to the left
            // would make it empty.
            if (withShift && selection_.end == selection_.start + 1)
                std::swap(selection_.start, selection_.end);
            if (withShift) moveTo(selection_.end - 1, true);
            return true;
        case right:
            if (withShift && selection_.start == selection_.end + 1)
                std::swap(selection_.start, selection_.end);
            moveTo(withShift ? selection_.end + 1 : mask_.nextInput(caret() + 1), withShift);
            return true;
        case home:
        case end:
            moveTo(key == home ? 0 : mask_.length(), withShift);
            return true;
        case backspace:
        case erase:
            // Backspace on a single character first moves back to the previous input position and
            // blanks that one. If there is none, nothing changes.
            if (key == erase || selectedCount() > 1 || stepBack()) blankSelection();
            return true;
        case escape:
            // Escape empties the field, including the value it started with. A second Escape is
            // then refused, which lets the caller act on it.
            if (!isModified_) return false;
            *this = MaskedText(mask_, {});
            return true;
    }
    return false;
}

// Literals in the range are written again unchanged. After a longer selection the caret goes to
// the first input position, while a single character keeps it.
void MaskedText::blankSelection() {
    const LONG start = caret();
    const LONG count = selectedCount();
    for (LONG position = start; position < start + count; ++position)
        text_.setAt(position, mask_.blankAt(position));
    placeCaret(count > 1 ? mask_.nextInput(start) : start);
    isModified_ = true;
}

// In "000-000", typing "1" and then "-" moves the caret to 4 without changing the text. A
// character that fits its position is entered even if it equals the next literal.
bool MaskedText::type(char16_t character) {
    if (selectedCount() > 1) blankSelection();
    LONG position = caret();
    if (position == mask_.length()) return false;
    if (const std::optional<char16_t> fitted = mask_.charFitsMask(position, character)) {
        text_.setAt(position, *fitted);
        isModified_ = true;
    } else {
        // Skips to the next literal if the user has typed it.
        while (position < mask_.length() && !mask_.isLiteral(position)) ++position;
        if (position == mask_.length() || mask_.blankAt(position) != character) return false;
    }
    placeCaret(mask_.nextInput(position + 1));
    return true;
}

void MaskedText::paste(TextView text) {
    // Must be read before blankSelection(), which may move the caret.
    LONG position = caret();
    blankSelection();
    for (const char16_t character : text) {
        while (position < mask_.length() && mask_.isLiteral(position) && mask_.blankAt(position) != character)
            ++position;
        if (position == mask_.length()) break;
        // A character that doesn't fit still uses up its position: pasting "12x456" into "000-000"
        // gives "12_-456".
        text_.setAt(position, mask_.charFitsMask(position, character).value_or(EditMask::placeholder));
        ++position;
    }
    placeCaret(mask_.nextInput(position));
}

}  // namespace varnock
