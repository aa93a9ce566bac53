/*
 * Writes a value as text in the notation of formulas. toFormulaText picks the form by the kind of
 * the value, and ranges and arrays call it again for their bounds and elements. Dates, times and
 * date-times share momentText, which leaves out the half that is absent. A value without a kind,
 * or a number that can't be converted, gives "<>".
 */
#include "formula/evaluator/value_text.h"

#include <cstdlib>

#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"

namespace varnock {

namespace {

CString numberText(double engineNumber) {
    constexpr int decimals = 10;
    CString text;
    bool negative = false;
    if (!doubleToDigits(text, engineNumber, negative, decimals, false)) return u"<>";
    if (text.find(u'.') >= 0) {
        // Strips trailing zeros and then a point that is left bare: "2.5000" becomes "2.5" and
        // "3.0" becomes "3". Without the test for a point, "100" would lose its zeros too.
        LONG length = text.length();
        while (length > 2 && text[length - 1] == u'0') --length;
        if (text[length - 1] == u'.') --length;
        text.truncate(length);
    }
    return negative ? u"-" + text : text;
}

CString padded(LONG number, int width) {
    CString text;
    formatULong(text, static_cast<DWORD>(std::abs(number)), true, width);
    // The sign goes in front of the padded digits and doesn't count towards the width.
    return number < 0 ? u"-" + text : text;
}

CString dateText(LONG day) {
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    return padded(year, 4) + u"-" + padded(month, 2) + u"-" + padded(dayOfMonth, 2);
}

CString timeText(LONG seconds) {
    const auto [hour, minute, second] = splitTimeSeconds(seconds);
    return padded(hour, 2) + u":" + padded(minute, 2) + u":" + padded(second, 2);
}

// A day alone gives "#2024-11-25#", and a day with a time gives "#2024-11-25 13:45:10#". The blank
// appears only between two halves.
CString momentText(LONG day, LONG seconds) {
    if (day == noDay && seconds == noTime) return u"<null>";
    CString text = u"#";
    if (day != noDay) text += dateText(day);
    if (day != noDay && seconds != noTime) text += u' ';
    if (seconds != noTime) text += timeText(seconds);
    return text += u'#';
}

// An underscore marks an excluded bound and stands on its side of the word: above 1 up to and
// including 5 is "1 _to 5", and below 5 is "upto_5".
CString rangeText(const FLRange& range) {
    const bool lowerExcluded = !(range.flags & rangeFlag::lowerIncluded);
    const bool upperExcluded = !(range.flags & rangeFlag::upperIncluded);
    if (range.flags & rangeFlag::noLower) {
        return CString(upperExcluded ? u"upto_" : u"upto") + toFormulaText(range.upper);
    }
    if (range.flags & rangeFlag::noUpper) {
        return CString(lowerExcluded ? u"upfrom_" : u"upfrom") + toFormulaText(range.lower);
    }
    return toFormulaText(range.lower) + (lowerExcluded ? u" _to" : u" to") + (upperExcluded ? u"_ " : u" ") +
           toFormulaText(range.upper);
}

CString arrayText(const FLArray& array) {
    CString text = u"[";
    for (const FLValue& element : array.elements) {
        // The length is 1 while the text is just the bracket, so the first element gets no comma.
        if (text.length() > 1) text += u", ";
        text += toFormulaText(element);
    }
    return text += u']';
}

}  // namespace

CString toFormulaText(const FLValue& value) {
    switch (value.kind()) {
        case FLValueKind::number:
        case FLValueKind::currency:
            return numberText(value.engineNumber());
        case FLValueKind::integer: {
            CString text;
            formatLong(text, value.integerValue());
            return text;
        }
        case FLValueKind::boolean:
            return value.truth() ? u"true" : u"false";
        case FLValueKind::date:
            return momentText(value.day(), noTime);
        case FLValueKind::time:
            return momentText(noDay, value.seconds());
        case FLValueKind::dateTime:
            return momentText(value.day(), value.seconds());
        case FLValueKind::string:
            return u"\"" + value.text() + u"\"";
        case FLValueKind::range:
            return rangeText(value.asRange());
        case FLValueKind::array:
            return arrayText(value.asArray());
        case FLValueKind::none:
            break;
    }
    return u"<>";
}

}  // namespace varnock
