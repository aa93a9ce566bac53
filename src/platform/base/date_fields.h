// A date and a time of day as the calendar writes them.
#pragma once

namespace varnock {

struct DateFields {
    int year = 0;
    int month = 0;      // 1 to 12
    int day = 0;        // 1 to 31
    int dayOfWeek = 0;  // 0: Sunday; an answer only, never read
    int hour = 0;
    int minute = 0;
    int second = 0;

    friend bool operator==(const DateFields&, const DateFields&) = default;
};

}  // namespace varnock
