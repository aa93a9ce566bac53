#include "fields/values/value_periods.h"

#include <cstring>

#include "fields/formats/field_format.h"
#include "foundation/dates/date_periods.h"

namespace varnock {

bool groupValueByPeriod(const void* value, ValueType type, LONG period, bool wantsLast, LONG (&grouped)[2],
                        RDFieldFormat* format) {
    LONG words[2] = {noDay, noTime};
    if (!value || (type != ValueType::date && type != ValueType::time && type != ValueType::dateTime))
        return false;
    std::memcpy(words, value, storedLength(type));
    LONG first = 0;
    LONG last = 0;
    const auto bound = [&] { return wantsLast ? last : first; };

    if (type == ValueType::date) {
        getDateRangeBounds(words[0], static_cast<DatePeriod>(period), first, last);
        grouped[0] = words[0] == noDay ? noDay : bound();
        if (format && period >= static_cast<LONG>(DatePeriod::month) &&
            period <= static_cast<LONG>(DatePeriod::year)) {
            RDDateFieldFormatInstance& date = format->date();
            date.dayType = DayType::noDay;
            date.leadingDayType = LeadingDayType::noDay;
            if (period == static_cast<LONG>(DatePeriod::year)) date.monthType = MonthType::noMonth;
            // Groups are Gregorian months, which overlap two months of a lunar calendar.
            if (date.calendarType == DateCalendarType::hijri ||
                date.calendarType == DateCalendarType::hebrew) {
                date.calendarType = DateCalendarType::gregorian;
            }
        }
        return true;
    }
    if (type == ValueType::time) {
        getTimeRangeBounds(words[0], static_cast<TimePeriod>(period), first, last);
        grouped[0] = words[0] == noTime ? noTime : bound();
        if (format && period >= static_cast<LONG>(TimePeriod::minute) &&
            period <= static_cast<LONG>(TimePeriod::halfDay)) {
            format->time().secondType = TimeElementType::none;
        }
        return true;
    }
    if (period >= 0 && period <= 7) {
        getDateRangeBounds(words[0], datePrecisionFromCode(period), first, last);
        grouped[0] = words[0] == noDay ? noDay : bound();
        grouped[1] = noTime;
        if (format) format->dateTime().order = DateTimeOrder::dateOnly;
        return true;
    }
    if (period < 8 || period > 11) return false;
    getTimeRangeBounds(words[1], timePrecisionFromCode(period), first, last);
    grouped[0] = words[0];
    grouped[1] = words[1] == noTime ? noTime : bound();
    return true;
}

}  // namespace varnock
