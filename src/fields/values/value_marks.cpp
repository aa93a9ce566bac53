#include "fields/values/value_marks.h"

#include <algorithm>

#include "fields/formats/field_format.h"
#include "fields/values/date_texts.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/font_manager.h"
#include "platform/fonts/line_breaks.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Returns the widest part that can't be broken into lines. Names may be broken after a hyphen as well, and
// between the words of scripts without blanks.
TextView widestWord(CZDrawContext& context, TextView text, bool isName) {
    const std::vector<bool> breaks = isName ? findSoftBreaks(text) : std::vector<bool>{};
    TextView widest;
    LONG width = 0;
    for (std::size_t start = 0, end = 1; start < text.size(); ++end) {
        if (end < text.size() && !(isName ? breaks[end] : text[end - 1] == u' ')) continue;
        const TextView word = trimmed(text.substr(start, end - start));
        if (const LONG own = context.getTextExtent(word).cx; own > width) {
            width = own;
            widest = word;
        }
        start = end;
    }
    return widest;
}

// Returns the wider one of the date and its time, which may be in two lines.
TextView widerPart(CZDrawContext& context, TextView text, TextView date) {
    const auto start = static_cast<std::size_t>(date.data() - text.data());
    const TextView time = trimmed(start > 0 ? text.substr(0, start) : text.substr(date.size()));
    return context.getTextExtent(time).cx > context.getTextExtent(date).cx ? time : date;
}

}  // namespace

bool staysWhole(ValueType type, const RDFieldFormatInstance& format) {
    return isNumericType(type) ? !format.mayCutNumbers(type) : isMomentType(type);
}

bool mayBeSmaller(ValueType type, bool isInGrid) {
    return isMomentType(type) || (isNumericType(type) && isInGrid);
}

LogicalFont* fontWithRoom(CZDrawContext& context, FontManager* fonts, LogicalFont& font, TextView text,
                          LONG room) {
    const LONG width = context.getTextExtent(text).cx;
    if (!fonts || std::int64_t{width} * 5 / 8 > room) return nullptr;
    FontStyle style = font.style();
    // Damaged files can have far larger sizes, for which the loop below would take hours.
    constexpr LONG maxFontSize = 32760;
    style.size = std::min(style.size, maxFontSize);
    const LONG least = style.size * 5 / 8;
    // Measures the text at each size, because the widths of letters are rounded to dots and don't scale
    // exactly.
    for (style.size = mulDiv(style.size, room, width); style.size >= least; --style.size) {
        LogicalFont* const smaller =
            fonts->getFont(font.getFaceName(), font.getFamily(), font.getPitch(), style);
        if (!smaller || !context.selectFont(smaller)) break;
        if (context.getTextExtent(text).cx <= room) return smaller;
    }
    context.selectFont(&font);
    return nullptr;
}

LONG findRoomForTimes(CZDrawContext& context, const RDFieldFormatInstance& format, bool isRotated) {
    CString text;
    LONG date = 0, time = 0;
    // Tries a day in each month, and each day of the week, because their names differ in width.
    for (LONG month = 0; month < 12; ++month) {
        if (formatDate(text, makeDayNumber(2024, 1, 15) + 31 * month, *format.date())) return 0;
        date = std::max(date, context.getTextExtent(text).cx);
    }
    for (const LONG seconds : {makeTimeSeconds(10, 58, 58), makeTimeSeconds(22, 58, 58)}) {
        formatTime(text, seconds, *format.time());
        time = std::max(time, context.getTextExtent(text).cx);
    }
    const LONG whole = date + context.getTextExtent(format.dateTime()->separator).cx + time;
    if (isRotated) return whole;
    // Requires slightly more than the 5/8 to which `fontWithRoom` reduces letters, because their widths are
    // rounded to dots.
    return std::clamp(date + context.getTextExtent(u"  00").cx, whole * 16 / 25, whole * 3 / 4);
}

bool needsMarks(CZDrawContext& context, LONG width, LONG room) {
    return width - room > context.getTextExtent(u"#").cx / 5;
}

bool isCutInNumber(CZDrawContext& context, TextView date, LONG room, bool showsEnd) {
    std::vector<LONG> ends(date.size());
    SIZE size;
    if (!context.getCharacterPositions(date, ends, size)) return true;
    const LONG cut = showsEnd ? size.cx - room : room;
    const auto at = static_cast<std::size_t>(std::ranges::upper_bound(ends, cut) - ends.begin());
    const auto isDigit = [&](std::size_t index) { return index < date.size() && isDigitChar(date[index]); };
    if (!isDigit(at)) return false;
    // Counts any part of a digit as a cut number, because the right half of an 8 is read as a 3.
    if (showsEnd) return true;
    const LONG start = at > 0 ? ends[at - 1] : 0;
    const bool losesDigits = isDigit(at - 1);
    // Counts a digit as visible if half of it is, because it is then read as a whole one.
    const bool looksWhole = 2 * (cut - start) >= ends[at] - start && isDigit(at + 1);
    std::size_t first = at;
    while (first > 0 && isDigitChar(date[first - 1])) --first;
    if (std::ranges::any_of(date.substr(0, first), isDigitChar)) return losesDigits || looksWhole;
    // Allows the cut if the name of the month is lost, as in "Friday, 1", because nobody takes this for a
    // whole date.
    return losesDigits && std::ranges::none_of(date.substr(at), isAlphaChar);
}

bool showsEndOf(TextView text, QVAlignment alignment) {
    return (alignment == QVAlignment::right) != isReadFromRight(text);
}

CString valueMarks(CZDrawContext& context, LONG room) {
    const LONG width = std::max<LONG>(context.getTextExtent(u"#").cx, 1);
    return CString(static_cast<std::size_t>(std::max<LONG>(room / width, 1)), u'#');
}

WholeText keptWhole(CZDrawContext& context, FontManager* fonts, LogicalFont& font, const CString& text,
                    ValueType type, SIZE room, bool isInGrid, TextView date) {
    if (!context.selectFont(&font)) return {text, &font};
    const auto hasRoom = [&](TextView part) { return context.getTextExtent(part).cx <= room.cx; };
    // Ignores text after a line break, which a single line doesn't show.
    const bool hasOneLine = room.cy < 2 * font.height();
    const TextView shown =
        text.view().substr(0, hasOneLine ? text.view().find_first_of(u"\r\n") : TextView::npos);
    if (hasRoom(shown)) return {text, &font};
    if (isNumericType(type)) {
        LogicalFont* const smaller =
            mayBeSmaller(type, isInGrid) ? fontWithRoom(context, fonts, font, text, room.cx) : nullptr;
        return smaller ? WholeText{text, smaller} : WholeText{valueMarks(context, room.cx), &font};
    }

    const bool isName = type == ValueType::string;
    const TextView word = !date.empty()             ? widerPart(context, text, date)
                          : type == ValueType::time ? shown
                                                    : widestWord(context, text, isName);
    if (!hasOneLine && hasRoom(word)) return {text, &font};
    const TextView line = hasOneLine || type == ValueType::date ? shown : word;
    if (LogicalFont* const smaller = fontWithRoom(context, fonts, font, line, room.cx))
        return {text, smaller};
    // Returns a date as text instead of marks ("###") if each of its words fits, because its first line then
    // still shows whole words.
    const bool showsWords = isName || (type == ValueType::date && hasRoom(word));
    return {showsWords ? text : valueMarks(context, room.cx), &font};
}

}  // namespace varnock
