#include "formula/lexer/moment_text.h"

#include "foundation/dates/day_numbers.h"

namespace varnock {

std::optional<FLValue> readMomentText(TextView text, LCID locale, WantedMoment wanted) {
    const std::optional<DateFields> fields = parseDateText(text, locale, wanted);
    if (!fields) return std::nullopt;
    // Ignores 30 December 1899, which `parseDateText` returns for a text with only a time, unless the text
    // contains that year.
    const bool isTimeAlone = fields->year == 1899 && fields->month == 12 && fields->day == 30 &&
                             text.find(u"1899") == TextView::npos;
    return FLValue::dateTime(isTimeAlone ? noDay : makeDayNumber(fields->year, fields->month, fields->day),
                             makeTimeSeconds(fields->hour, fields->minute, fields->second));
}

}  // namespace varnock
