// A calendar that says which days of a period are business days. The host program sets it on a document.
#pragma once

#include <cassert>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

struct BusinessCalendar {
    LONG firstDay = 0;
    std::vector<bool> days;  // from `firstDay` on; true for business days

    bool covers(LONG day) const noexcept {
        return day >= firstDay && static_cast<std::uint64_t>(std::int64_t{day} - firstDay) < days.size();
    }
    // Whether the day is a business day.
    bool isBusinessDay(LONG day) const {
        assert(covers(day));
        return days[static_cast<std::size_t>(day - firstDay)];
    }
    // Returns the next `count` business days, beginning with `day` if it is one, or fewer if the calendar
    // ends before. A negative count searches backwards, so that the days are in descending order.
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
