#include "fields/values/value_marks.h"

#include <algorithm>
#include <ranges>

#include "fields/formats/field_format.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/font_manager.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

LONG widestWord(CZDrawContext& context, TextView text) {
    LONG width = 0;
    for (const auto word : std::views::split(text, u' '))
        width = std::max(width, context.getTextExtent(TextView(word.begin(), word.end())).cx);
    return width;
}

}  // namespace

bool staysWhole(ValueType type, const RDFieldFormatInstance& format) {
    return isNumericType(type) ? !format.mayCutNumbers(type) : type == ValueType::date;
}

LogicalFont* fontWithRoom(CZDrawContext& context, FontManager* fonts, LogicalFont& font, TextView text,
                          LONG room) {
    const LONG width = context.getTextExtent(text).cx;
    const LONG least = font.size() * 5 / 8;
    if (!fonts || width * 5 / 8 > room) return nullptr;
    FontStyle style = font.style();
    // Letters are measured in dots, so their widths don't follow their size exactly.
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
    const auto isDigit = [&](std::size_t place) { return place < date.size() && isDigitChar(date[place]); };
    if (!isDigit(at)) return false;
    const LONG start = at > 0 ? ends[at - 1] : 0;
    const LONG shown = showsEnd ? ends[at] - cut : cut - start;
    const bool losesDigits = isDigit(showsEnd ? at + 1 : at - 1);
    // Half a digit is read as a whole one.
    const bool looksWhole = 2 * shown >= ends[at] - start && isDigit(showsEnd ? at - 1 : at + 1);
    if (showsEnd) return losesDigits || looksWhole;
    std::size_t first = at;
    while (first > 0 && isDigitChar(date[first - 1])) --first;
    if (std::ranges::any_of(date.substr(0, first), isDigitChar)) return losesDigits || looksWhole;
    // A day before the name of its month isn't taken for a date: "Friday, 1".
    return losesDigits && std::ranges::none_of(date.substr(at), isAlphaChar);
}

CString valueMarks(CZDrawContext& context, LONG room) {
    const LONG width = std::max<LONG>(context.getTextExtent(u"#").cx, 1);
    return CString(static_cast<std::size_t>(std::max<LONG>(room / width, 1)), u'#');
}

WholeText keptWhole(CZDrawContext& context, FontManager* fonts, LogicalFont& font, const CString& text,
                    ValueType type, SIZE room) {
    if (!context.selectFont(&font)) return {text, &font};
    const bool isNumber = isNumericType(type);
    const bool hasOneLine = isNumber || room.cy < 2 * font.height();
    const LONG width = hasOneLine ? context.getTextExtent(text).cx : widestWord(context, text);
    if (width <= room.cx) return {text, &font};
    if (isNumber) return {valueMarks(context, room.cx), &font};
    if (LogicalFont* const smaller = fontWithRoom(context, fonts, font, text, room.cx))
        return {text, smaller};
    // The first line of a date still shows whole words.
    const bool isCut = type != ValueType::string && widestWord(context, text) > room.cx;
    return {isCut ? valueMarks(context, room.cx) : text, &font};
}

}  // namespace varnock
