#include "foundation/drawing/point_sizes.h"

#include <gtest/gtest.h>

namespace varnock {

TEST(PointSizes, ConvertToTwipsAndBack) {
    const auto points = [](std::int64_t tenThousandths) {
        CY value{};
        value.int64 = tenThousandths;
        return value;
    };
    EXPECT_EQ(pointsToTwips(points(125000)), 250);
    EXPECT_EQ(pointsToTwips(points(250)), 0);
    EXPECT_EQ(pointsToTwips(points(750)), 2);
    EXPECT_EQ(pointsToTwips(points(-751)), -2);
    EXPECT_EQ(twipsToPoints(250).int64, 125000);
}

}  // namespace varnock
