// What becomes of values that don't fit. Numbers and dates would be read as others without their ends: where
// smaller letters don't help, marks stand for them.
#pragma once

#include "fields/formats/format_types.h"
#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;
class FontManager;
class LogicalFont;
class RDFieldFormatInstance;

// False for values whose beginning tells enough, and for numbers whose format lets them lose digits.
bool staysWhole(ValueType type, const RDFieldFormatInstance& format);

// Wherever a number or time is cut, the rest is another one: 11:05 for 11:05PM. Of dates, some parts are seen
// to be cut.
constexpr bool needsAllCharacters(ValueType type) {
    return isNumericType(type) || type == ValueType::time;
}

// Whether smaller letters make room for values of that type. Numbers are rather marked, so that somebody
// widens their field; but nobody can widen the cells and labels of a grid.
bool mayBeSmaller(ValueType type, bool isInGrid);

// For a text that doesn't fit: fields of dates and times may be a little too narrow under another locale than
// they were made under. Answers the same font in the size in which the text fits, and selects it; none, and
// no other font selected, where that would be too small to read.
LogicalFont* fontWithRoom(CZDrawContext& context, FontManager* fonts, LogicalFont& font, TextView text,
                          LONG room);

// For a line of that width in the selected font. What lacks less room than the empty edges of its letters has
// lost nothing, and another printer may measure that much wider.
bool needsMarks(CZDrawContext& context, LONG width, LONG room);
// Whether a date that is too wide would end, or with `showsEnd` begin, inside a number, such as that of the
// year. Elsewhere, everybody sees that something is missing.
bool isCutInNumber(CZDrawContext& context, TextView date, LONG room, bool showsEnd = false);
// Whether a text that is too wide loses its beginning.
bool showsEndOf(TextView text, QVAlignment alignment);
// As many marks as fit in the selected font.
CString valueMarks(CZDrawContext& context, LONG room);

// A value in lines that are broken at blanks.
struct WholeText {
    CString text;
    LogicalFont* font;
};
// How the text is written in a room of that size: as it is, smaller, or as marks, which never stand for
// words.
WholeText keptWhole(CZDrawContext& context, FontManager* fonts, LogicalFont& font, const CString& text,
                    ValueType type, SIZE room, bool isInGrid = false);

}  // namespace varnock
