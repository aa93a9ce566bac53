// Which days of a period are business days. A host gives it to a document.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

struct BusinessCalendar {
    LONG firstDay = 0;
    std::vector<bool> days;  // true for business days

    bool covers(LONG day) const noexcept {
        return day >= firstDay && static_cast<std::uint64_t>(std::int64_t{day} - firstDay) < days.size();
    }
    // Of a day that the calendar covers.
    bool isBusinessDay(LONG day) const { return days[static_cast<std::size_t>(day - firstDay)]; }
    // The day itself, if it is one, and the ones after it; with a negative count the ones before it, nearest
    // first.
    std::vector<LONG> nextBusinessDays(LONG day, LONG count) const {
        std::vector<LONG> found;
        const std::size_t wanted = static_cast<std::size_t>(count < 0 ? -std::int64_t{count} : count);
        const LONG step = count < 0 ? -1 : 1;
        for (; found.size() < wanted && covers(day); day += step) {
            if (isBusinessDay(day)) found.push_back(day);
        }
        return found;
    }
};

}  // namespace varnock
