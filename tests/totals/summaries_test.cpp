// The results of each summary operation, calculated from records or from the totals of inner groups.
#include <map>
#include <numeric>
#include <random>

#include "fields/definitions/running_total_field.h"
#include "foundation/dates/day_numbers.h"
#include "support/totalled_report.h"
#include "totals/summaries/counted_values.h"

namespace varnock {
namespace {

using enum QVSummaryType;

struct OperationCase {
    QVSummaryType operation;
    WORD parameter;
    const char16_t* field;
    const char* expected;
};

// Expected results for the amounts 1, 2, 2, 4, 7, 8 and a null, which are weighted by the day.
const OperationCase operationCases[] = {
    {sum, 0, u"Orders.Amount", "24"},
    {average, 0, u"Orders.Amount", "4"},
    {sampleVariance, 0, u"Orders.Amount", "8.4"},
    {sampleStandardDeviation, 0, u"Orders.Amount", "2.89828"},
    {populationVariance, 0, u"Orders.Amount", "7"},
    {populationStandardDeviation, 0, u"Orders.Amount", "2.64575"},
    {maximum, 0, u"Orders.Amount", "8"},
    {minimum, 0, u"Orders.Amount", "1"},
    {count, 0, u"Orders.Amount", "6"},
    {distinctCount, 0, u"Orders.Amount", "5"},
    {covariance, 0, u"Orders.Amount", "4.33333"},
    {correlation, 0, u"Orders.Amount", "0.959024"},
    {weightedAverage, 0, u"Orders.Amount", "5.2381"},
    {median, 0, u"Orders.Amount", "3"},
    {percentile, 0, u"Orders.Amount", "1"},
    {percentile, 75, u"Orders.Amount", "7.5"},
    {percentile, 100, u"Orders.Amount", "8"},
    {nthLargest, 2, u"Orders.Amount", "7"},
    {nthLargest, 5, u"Orders.Amount", "2"},
    {nthLargest, 7, u"Orders.Amount", "-"},
    {nthSmallest, 3, u"Orders.Amount", "2"},
    {mode, 0, u"Orders.Amount", "2"},
    {nthMostFrequent, 3, u"Orders.Amount", "4"},
    {nthMostFrequent, 6, u"Orders.Amount", "-"},
    {maximum, 0, u"Orders.City", "Rome"},
    {minimum, 0, u"Orders.City", "bern"},
    {distinctCount, 0, u"Orders.City", "3"},
    {mode, 0, u"Orders.City", "OSLO"},
    {nthLargest, 2, u"Orders.City", "OSLO"},
    {maximum, 0, u"Orders.Date", "7"},
    {nthSmallest, 2, u"Orders.Date", "2"},
};

TEST(Summaries, AreTheSameFromRecordsAndFromTheGroupsBelow) {
    for (const WORD deepest : {0, 1, 2}) {
        TotalledReport run;
        run.report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
        run.addGroup(u"Orders.Region");
        run.addGroup(u"Orders.City");
        RDFieldDefinition& weight = run.addFormula(u"Weight", u"Day ({Orders.Date})");
        std::string expected;
        for (const OperationCase& one : operationCases) {
            for (WORD level = 0; level <= deepest; ++level) {
                run.addSummary(level, {.field = &run.field(one.field),
                                       .operation = one.operation,
                                       .secondField = takesSecondField(one.operation) ? &weight : nullptr,
                                       .operationParameter = one.parameter});
            }
            expected += std::string(one.expected) + " ";
        }
        const LONG dayBefore = makeDayNumber(2000, 1, 1) - 1;
        run.addOrder(u"N", u"bern", 1, dayBefore + 1);
        run.addOrder(u"S", u"Oslo", 2, dayBefore + 2);
        run.addOrder(u"N", u"OSLO", 2, dayBefore + 3);
        run.addOrder(u"S", u"Rome", 4, dayBefore + 4);
        run.addOrder(u"S", u"Oslo", 7, dayBefore + 5);
        run.addOrder(u"N", nullptr, 8, dayBefore + 6);
        run.addOrder(u"W", u"bern", std::nullopt, dayBefore + 7);
        const std::string all = TotalledReport::describe(*run.total());
        EXPECT_EQ(all.substr(0, all.find('(')), expected) << deepest;
    }
}

TEST(Summaries, OfOnlyNullsAreNullButCountsAre0) {
    TotalledReport run;
    run.addGroup(u"Orders.Region");
    for (const QVSummaryType operation : {median, distinctCount, count, sum, mode, percentile, maximum}) {
        for (const WORD level : {0, 1}) run.addSummary(level, {.operation = operation});
    }
    for (const char16_t* region : {u"N", u"N", u"S"}) run.addOrder(region, nullptr, std::nullopt);
    const std::string nulls = "- 0 0 - - - -";
    EXPECT_EQ(TotalledReport::describe(*run.total()), nulls + " (N " + nulls + ", S " + nulls + ")");
}

// Gives a field the value type that its record in the file has.
struct TypeOfField : RDFieldDefinition {
    static void set(RDFieldDefinition& field, ValueType type) { (field.*&TypeOfField::storeValueType)(type); }
};

TEST(Summaries, HaveUnsignedCountsIfTheirFileDoes) {
    TotalledReport run;
    run.addGroup(u"Orders.Region");
    for (const WORD level : {0, 1})
        TypeOfField::set(run.addSummary(level, {.operation = count}), ValueType::int32u);
    for (int i = 0; i < 66000; ++i) run.addOrder(i % 66 == 0 ? u"S" : u"N", nullptr, 1);
    const std::unique_ptr<DSTotaller> totals = run.total();
    EXPECT_EQ(TotalledReport::describe(*totals), "66000 (N 65000, S 1000)");
    EXPECT_EQ(TotalledReport::describe(*run.storedAndLoaded(*totals)), "66000 (N 65000, S 1000)");
}

TEST(Summaries, KeepTheSpreadOfLargeAndOfManyValues) {
    TotalledReport large;
    large.addSummary(0, {.operation = sampleVariance});
    for (const double amount : {1e9 + 1, 1e9 + 2, 1e9 + 3}) large.addOrder(u"N", u"Oslo", amount);
    EXPECT_EQ(TotalledReport::describe(*large.total()), "1");

    TotalledReport many;
    many.addSummary(0, {.operation = populationVariance});
    for (int i = 0; i < 70000; ++i) many.addOrder(nullptr, nullptr, i % 10);
    EXPECT_EQ(TotalledReport::describe(*many.total()), "8.25");
}

TEST(Summaries, AddManyValuesOfThreeDecimalsWithoutARemainder) {
    TotalledReport run;
    run.addGroup(u"Orders.Region");
    for (const WORD level : {0, 1}) run.addSummary(level, {.operation = sum});
    for (int i = 1; i <= 5000; ++i) {
        run.addOrder(u"N", nullptr, i + 0.123);
        run.addOrder(u"S", nullptr, -(5001 - i) - 0.123);
    }
    for (const double amount : {1.101, 2.202, -3.303}) run.addOrder(u"W", nullptr, amount);
    // Divided by 12, some of these amounts are exact decimals and others aren't.
    for (const double months : {12, -12}) {
        for (const double amount : {752.46, 313.84, 64.09}) {
            run.addOrder(u"X", nullptr, amount / months);
            run.addOrder(months > 0 ? u"Y" : u"Z", nullptr, amount / months);
        }
    }
    EXPECT_EQ(TotalledReport::describe(*run.total()),
              "0 (N 1.25031e+07, S -1.25031e+07, W 0, X 0, Y 94.1992, Z -94.1992)");
}

TEST(Summaries, AreNothingWhereInfiniteValuesLeaveNoNumber) {
    TotalledReport run;
    RDFieldDefinition& amount = run.field(u"Orders.Amount");
    run.addSummary(0, {.field = &run.field(u"Orders.Date"), .operation = mode});
    for (const QVSummaryType operation : {sum, average, correlation, covariance, weightedAverage, maximum})
        run.addSummary(
            0, {.operation = operation, .secondField = takesSecondField(operation) ? &amount : nullptr});
    for (const double sign : {1, -1})
        run.addOrder(u"North", u"Oslo", sign * HUGE_VAL, makeDayNumber(2000, 1, 7));
    EXPECT_EQ(run.describe(*run.total()), "7 - - - inf - inf");
}

TEST(Summaries, RankThousandsOfValuesInAnyOrder) {
    TotalledReport run;
    run.addGroup(u"Orders.Region");
    for (const WORD level : {0, 1}) {
        run.addSummary(level, {.operation = median});
        run.addSummary(level, {.operation = distinctCount});
        run.addSummary(level, {.operation = nthLargest, .operationParameter = 700});
    }
    std::vector<int> amounts(3001);
    std::iota(amounts.begin(), amounts.end(), -1000);
    std::ranges::shuffle(amounts, std::mt19937(1));
    for (const int amount : amounts) run.addOrder(amount % 2 ? u"Odd" : u"Even", nullptr, amount);
    EXPECT_EQ(TotalledReport::describe(*run.total()), "500 3001 1301 (Even 500 1501 602, Odd 500 1500 601)");
}

TEST(Summaries, FindTheMostFrequentOfThousandsThatComeAndGo) {
    struct IntegerOrder {
        using Key = int;
        using View = int;
        static int compare(int first, int second) { return first - second; }
        static void unite(int, int) {}
    };
    CountedValues<IntegerOrder> values{{}};
    std::map<int, int> counts;
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        // Most values are rare. The frequent values change after 5000 steps.
        const int value = random() % 4 ? static_cast<int>(random() % 3000) : i / 5000 * 700 + i % 3;
        const bool goes = i % 5000 > 4000 && counts.contains(value);
        if (goes)
            values.remove(value);
        else
            values.add(value);
        if ((counts[value] += goes ? -1 : 1) == 0) counts.erase(value);
        if (i % 100 != 0) continue;
        std::vector<std::pair<int, int>> ranking;
        for (const auto& [known, count] : counts) ranking.emplace_back(-count, known);
        std::ranges::sort(ranking);
        for (const WORD place : {1, 2, 9}) {
            const int* found = values.atFrequencyRank(place);
            ASSERT_EQ(found ? *found : -1, place <= ranking.size() ? ranking[place - 1].second : -1) << i;
        }
    }
}

TEST(Summaries, OfRunningTotalsContinueFromEachCopy) {
    TotalledReport run;
    RDFieldDefinition* field = nullptr;
    RunningTotalSettings settings;
    settings.name = u"Middle";
    settings.field = &run.field(u"Orders.Amount");
    settings.operation = median;
    ASSERT_EQ(run.document->fieldsOf().getOrCreateRunningTotalField(settings, field), errors::none);
    for (const double amount : {10, 20, 90, 1, 2}) run.addOrder(nullptr, nullptr, amount);
    run.prepare();
    const CountedPtr<DSSummaryInfoList> list = DSSummaryInfoList::create();
    list->add(DSSummaryInfo(static_cast<RDSummaryFieldDefinitionBase&>(*field), TextOrder()));
    const auto after = [&](DSSummaryValues& values, std::initializer_list<std::size_t> rows) {
        for (const std::size_t row : rows) EXPECT_EQ(values.addValue(0, run.records[row]), errors::none);
        DSSummaryValues::Scratch scratch;
        return describeValue(ValueType::number, values.getResult(0, scratch));
    };

    DSSummaryValues values(list.get());
    EXPECT_EQ(after(values, {0}), "10");
    const DSSummaryValues pageStart = values;
    EXPECT_EQ(after(values, {1, 2}), "20");
    DSSummaryValues samePage = pageStart;
    EXPECT_EQ(after(samePage, {1}), "15");
    DSSummaryValues otherPage = pageStart;
    EXPECT_EQ(after(otherPage, {3, 4}), "2");
    EXPECT_EQ(after(values, {}), "20");
}

}  // namespace
}  // namespace varnock
