// Averages, variances and covariances of random decimals, compared with exact fractions.
#include <gtest/gtest.h>

#include <random>

#include "platform/base/moments.h"

namespace varnock {
namespace {

struct Decimals {
    int places = 0;
    int largest = 0;
    double from = 0;  // a whole number that is added to every value
};

class Moment : public testing::TestWithParam<Decimals> {
protected:
    // Returns `whole` with as many decimals as the parameter says: 123 becomes 1.23 for two.
    double numberOf(int whole) const { return GetParam().from + whole / std::pow(10, GetParam().places); }
    int any() { return std::uniform_int_distribution(-GetParam().largest, GetParam().largest)(random_); }

private:
    std::mt19937 random_{1};
};

void expectNumber(double number, double expected) {
    EXPECT_NEAR(number, expected, std::abs(expected) * 2e-15);
}

TEST_P(Moment, IsExactForAllValuesAndForMergedGroups) {
    const double unit = std::pow(100, GetParam().places);
    for (int trial = 0; trial < 50; ++trial) {
        std::vector<std::pair<int, int>> pairs;
        // Pairs each value of one column with each of the other, so that the columns are uncorrelated.
        const int other[] = {any(), any(), any()};
        for (int i = 0; i < 5; ++i) {
            const int one = any();
            for (const int each : other) pairs.emplace_back(one, each);
        }
        if (trial % 2) pairs.emplace_back(any(), any());
        MomentsSum all;
        MomentsSum groups[2];
        __int128 sumX = 0, sumY = 0, squares = 0, products = 0;
        for (const auto& [x, y] : pairs) {
            all.add(numberOf(x), numberOf(y));
            groups[x & 1].add(numberOf(x), numberOf(y));
            sumX += x;
            sumY += y;
            squares += __int128{x} * x;
            products += __int128{x} * y;
        }
        groups[0].add(groups[1]);
        const auto count = static_cast<int>(pairs.size());
        for (const MomentsSum& sum : {all, groups[0]}) {
            const Moments moments = sum.result();
            EXPECT_EQ(moments.count, count);
            expectNumber(moments.squaresX, static_cast<double>(squares * count - sumX * sumX) / count / unit);
            expectNumber(moments.products,
                         static_cast<double>(products * count - sumX * sumY) / count / unit);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Of, Moment,
                         testing::Values(Decimals{0, 10'000'000}, Decimals{1, 1'000'000}, Decimals{2, 500},
                                         Decimals{4, 2'000'000'000}, Decimals{6, 99'999'999},
                                         Decimals{1, 50, 1e8}, Decimals{0, 10'000'000, 1e12}));

TEST(Moments, KeepSmallDifferencesBesideLargeNumbersAndFractions) {
    MomentsSum large;
    for (const double step : {1, 2, 3, 4, 5}) large.add(1e14 + step);
    EXPECT_EQ(large.result().squaresX, 10);
    MomentsSum besideFractions;
    for (const double step : {1, 2, 3, 4, 5}) besideFractions.add(4e12 + step, step / 3);
    EXPECT_DOUBLE_EQ(besideFractions.result().squaresX, 10);
    // A constant column has no variance or covariance, whatever the other column contains.
    MomentsSum constant;
    for (const double step : {1, 2, 3, 4, 5}) constant.add(0.1 + 0.2, step / 3);
    EXPECT_EQ(constant.result().squaresX, 0);
    EXPECT_EQ(constant.result().products, 0);
}

TEST(WeightedSums, OfEqualValuesHaveThatValueAsTheirAverage) {
    for (const double value : {0.612345, 110.1, 9.1, 2402.1, 1e14 / 3}) {
        WeightedSum all;
        all.add(1e10, 0);
        for (int i = 1; i < 2000; ++i) all.add(value, i * 10011 / 100.0);
        EXPECT_DOUBLE_EQ(all.average().value_or(0), value);
        for (int i = 1; i < 2000; ++i) all.add(value * 2, i * -10011 / 100.0);
        EXPECT_EQ(all.average(), std::nullopt);
    }
}

}  // namespace
}  // namespace varnock
