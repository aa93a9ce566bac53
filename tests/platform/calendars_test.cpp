#include "platform/locale/calendars.h"

#include <gtest/gtest.h>

#include <chrono>
#include <tuple>

namespace varnock {
namespace {

TEST(Calendars, ReadBackTheDaysThatTheyWrite) {
    using namespace std::chrono;
    // The days include the Hebrew year 5784, which has the additional month of a leap year.
    for (const DWORD calendar : {calendar::hebrew, calendar::hijri, calendar::thai}) {
        for (sys_days at = 2023y / September / 1; at < 2025y / October / 1; at += days(1)) {
            const year_month_day day(at);
            const DateFields date{.year = static_cast<int>(day.year()),
                                  .month = static_cast<int>(static_cast<unsigned>(day.month())),
                                  .day = static_cast<int>(static_cast<unsigned>(day.day()))};
            const auto shown = dayInCalendar(calendar, date);
            ASSERT_TRUE(shown);
            const DateFields read =
                dateAsWritten(calendar, {.year = shown->year, .month = shown->month, .day = shown->day});
            ASSERT_EQ(std::tuple(read.year, read.month, read.day),
                      std::tuple(date.year, date.month, date.day))
                << calendar << ": " << shown->day << '.' << shown->month << '.' << shown->year;
        }
    }
}

}  // namespace
}  // namespace varnock
