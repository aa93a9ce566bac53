#include "fields/values/value_marks.h"

#include <algorithm>

#include "fields/formats/field_format.h"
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
    const LONG least = font.size() * 5 / 8;
    if (!fonts || width * 5 / 8 > room) return nullptr;
    FontStyle style = font.style();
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

bool needsMarks(CZDrawContext& context, LONG width, LONG room) {
    return width - room > context.getTextExtent(u"#").cx / 5;
}

bool isCutInNumber(CZDrawContext& context, TextView date, LONG room, bool showsEnd) {
    std::vector<LONG> ends(date.size());
    SIZE size;
    if (!context.getCharacterPositions(date, ends, size)) return true;
    const LONG cut = showsEnd ? size.cx - room : room;
    const auto at = static_cast<std::size_t>(std::ranges::upper_bound(ends, cut) - ends.begin());
    // Counts a lost AM or PM, or a lost hour, as a cut number, because nobody would notice it.
    if (date.substr(0, showsEnd ? at + 1 : at).find(u':') != date.npos) return true;
    const auto isDigit = [&](std::size_t place) { return place < date.size() && isDigitChar(date[place]); };
    if (!isDigit(at)) return false;
    const LONG start = at > 0 ? ends[at - 1] : 0;
    const LONG shown = showsEnd ? ends[at] - cut : cut - start;
    const bool losesDigits = isDigit(showsEnd ? at + 1 : at - 1);
    // Counts a digit as visible if half of it is, because it is then read as a whole one.
    const bool looksWhole = 2 * shown >= ends[at] - start && isDigit(showsEnd ? at - 1 : at + 1);
    if (showsEnd) return losesDigits || looksWhole;
    std::size_t first = at;
    while (first > 0 && isDigitChar(date[first - 1])) --first;
    if (std::ranges::any_of(date.substr(0, first), isDigitChar)) return losesDigits || looksWhole;
    // Accepts a day without the name of its month, such as "Friday, 1", because nobody takes it for a whole
    // date.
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
                    ValueType type, SIZE room, bool isInGrid) {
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
    // Accepts a date-time if its date fits into a single line, even without the time.
    const bool isFirst = hasOneLine && type == ValueType::dateTime;
    const TextView word = isFirst ? shown.substr(0, shown.find(u' ')) : widestWord(context, text, isName);
    if ((!hasOneLine || isFirst) && hasRoom(word)) return {text, &font};
    const TextView line = isFirst || (isName && !hasOneLine) ? word : shown;
    if (LogicalFont* const smaller = fontWithRoom(context, fonts, font, line, room.cx))
        return {text, smaller};
    // Keeps dates whose words fit, because their first line still shows whole words.
    return {isName || hasRoom(word) ? text : valueMarks(context, room.cx), &font};
}

}  // namespace varnock
