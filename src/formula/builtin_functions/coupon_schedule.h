// Day counts and coupon dates, as the functions for securities share them.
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
// For those who divide by the days: months of 30 days have none between the 30th and the 31st, so that of the
// calendar counts.
DayCount countSomeDays(LONG first, LONG second, DayCountBasis basis);

// Coupons lie at whole periods before and after an anchor date, each at the end of its month if the anchor
// is.
class CouponSchedule {
public:
    CouponSchedule(LONG anchor, int frequency)
        : anchor_(anchor), frequency_(frequency), months_(12 / frequency) {}

    // The first coupon behind the day, and the one before a coupon. False beyond the years 1 to 9999.
    bool next(LONG day, LONG& coupon) const;
    bool previous(LONG coupon, LONG& earlier) const;
    // The coupons from the given one up to the anchor, both counted; 0 or less behind the anchor.
    LONG countUntilAnchor(LONG coupon) const;

    struct Place {
        double fraction = 0;  // elapsed or remaining part of the period around the day
        LONG coupons = 0;     // from the next one up to the anchor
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
