// Day counts and coupon dates for the functions about securities.
#pragma once

#include "platform/base/types.h"

namespace varnock {

enum class DayCountBasis { us30360, actualActual, actual360, actual365, european30360 };

struct DayCount {
    LONG days;
    double yearLength;
    double fraction() const noexcept { return days / yearLength; }
};

DayCount countDays(LONG first, LONG second, DayCountBasis basis);
// Like `countDays`, but for callers that divide by the days. With months of 30 days, there are none from the
// 30th to the 31st: counts calendar days then.
DayCount countSomeDays(LONG first, LONG second, DayCountBasis basis);

// The dates of coupons. They are whole periods before and after an anchor date, and at the end of their month
// if the anchor is at the end of its month.
class CouponSchedule {
public:
    CouponSchedule(LONG anchor, int frequency)
        : anchor_(anchor), frequency_(frequency), months_(12 / frequency) {}

    // `next` finds the first coupon after `day`, and `previous` the one before `coupon`. Both return false if
    // the result isn't in the years 1 to 9999.
    bool next(LONG day, LONG& coupon) const;
    bool previous(LONG coupon, LONG& earlier) const;
    // Returns the number of coupons from `coupon` to the anchor, including both. It is 0 or less if `coupon`
    // is after the anchor.
    LONG countUntilAnchor(LONG coupon) const;

    struct Place {
        double fraction = 0;  // elapsed or remaining part of the coupon period, depending on `Part`
        LONG coupons = 0;     // number of coupons from the next one to the anchor
    };
    enum class Part { elapsed, remaining };
    bool locate(LONG day, DayCountBasis basis, Part part, Place& place) const;

private:
    LONG aligned(LONG day) const;
    bool moved(LONG day, LONG months, LONG& result) const;

    LONG anchor_;
    int frequency_;
    LONG months_;
};

}  // namespace varnock
