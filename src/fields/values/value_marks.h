// What is shown for values that don't fit. A number or date without its end would look like another value, so
// it is shown in smaller letters or, if that doesn't help, replaced by marks (#).
#pragma once

#include "fields/formats/format_types.h"
#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;
class FontManager;
class LogicalFont;
class RDFieldFormatInstance;

// Whether the value must be shown completely. False for texts, whose beginning is enough, and for numbers
// whose format allows clipping.
bool staysWhole(ValueType type, const RDFieldFormatInstance& format);

// Whether a value of this type always looks like another one when it is cut, such as 11:05 for 11:05PM. Dates
// may be cut between their numbers, where everybody sees that something is missing.
constexpr bool needsAllCharacters(ValueType type) {
    return isNumericType(type) || type == ValueType::time || type == ValueType::dateTime;
}

// Whether values of this type may be shown in smaller letters. Numbers in fields are replaced by marks
// instead, so that somebody widens the field, but cells and labels of grids can't be widened.
bool mayBeSmaller(ValueType type, bool isInGrid);

// Returns the same font in a size in which the text fits, and selects it. Used for text that is too wide: for
// instance, a field made for the dates of one locale may be a little too narrow for those of another. If the
// size would be too small to read, returns null and leaves `font` selected.
LogicalFont* fontWithRoom(CZDrawContext& context, FontManager* fonts, LogicalFont& font, TextView text,
                          LONG room);

// Returns the least width in which fields show the time of date-times, in smaller letters if necessary.
// Narrower fields show the date alone: many are made as wide as the date in order to hide the time. The width
// depends on the format and the selected font, not on the value, so that all rows of a column are alike.
// Rotated texts need the whole width, because their letters keep their size.
LONG findRoomForTimes(CZDrawContext& context, const RDFieldFormatInstance& format, bool isRotated = false);

// Whether a line of this width in the selected font is too wide for `room`, so that "#" marks replace it.
// Tolerates a small excess, because letters have empty edges and other printers may measure wider lines.
bool needsMarks(CZDrawContext& context, LONG width, LONG room);
// Whether a date that is too wide would lose a part of a number if it were clipped at its end or, with
// `showsEnd`, at its beginning. Clipping between numbers is harmless, because everybody sees that something
// is missing.
bool isCutInNumber(CZDrawContext& context, TextView date, LONG room, bool showsEnd = false);
// Whether a text that is too wide shows its end instead of its beginning.
bool showsEndOf(TextView text, QVAlignment alignment);
// Returns as many "#" marks as fit into `room` in the selected font, but at least one.
CString valueMarks(CZDrawContext& context, LONG room);

// The text to show for a value, which is broken into lines at blanks, and its font.
struct WholeText {
    CString text;
    LogicalFont* font;
};
// Returns the text and font with which a value fits into `room`: unchanged, in smaller letters, or replaced
// by marks such as "###". Strings are never replaced. `date` is the part of a date-time's text without the
// time; either part may have a line of its own.
WholeText keptWhole(CZDrawContext& context, FontManager* fonts, LogicalFont& font, const CString& text,
                    ValueType type, SIZE room, bool isInGrid = false, TextView date = {});

}  // namespace varnock
