#include <gtest/gtest.h>

#include "fields/definitions/summary_field.h"
#include "fields/manager/saved_data_fields.h"
#include "foundation/dates/day_numbers.h"
#include "rows/context/report_context.h"
#include "rows/context/stream_caches.h"
#include "rows/progress/status_sinks.h"
#include "support/grouped_report.h"

namespace varnock {
namespace {

class ReportContextTest : public testing::Test, protected GroupedReport {
protected:
    CountedPtr<DSReportContext> context{new DSReportContext(report())};
};

TEST_F(ReportContextTest, TheWholeReportHasItsSectionsInTheOrderOfPrinting) {
    for (int time = 0; time < 2; ++time) {
        context->prepare(0, 3, true, true);
        EXPECT_EQ(context->sections(), report().sections());
        EXPECT_EQ(context->getLevelState(3), report().getDetailArea());
        EXPECT_EQ(context->fields().getFields(FieldKind::database).size(), 4u);
        // Groups in ascending order need no formula to sort them.
        EXPECT_TRUE(context->fields().getFields(FieldKind::formula).empty());
    }
    EXPECT_EQ(context->getLevelSection(AreaPairKind::group, 0, 1, false),
              &section(AreaPairKind::group, false, 1));
    EXPECT_EQ(context->getLevelSection(AreaPairKind::group, 1, 1, false), nullptr);
}

TEST_F(ReportContextTest, GroupedRecordsNeedTheOuterSummariesOnTheirOwnLevel) {
    report().toggleAreaHideForDrillDown(report().getDetailArea()->headerArea());
    RDFieldDefinition* largest = nullptr;
    const SummarySettings settings{.areaPair = report().getReportAreaPair(),
                                   .field = &document->field(u"Orders.Amount"),
                                   .operation = QVSummaryType::maximum};
    ASSERT_EQ(document->fieldsOf().getOrCreateSummaryField(settings, largest), errors::none);
    addField(section(AreaPairKind::report, false), *largest, {0, 0, 1000, 220});

    context->prepare(0, 1, false, true);
    EXPECT_EQ(context->fields().getFields(FieldKind::database),
              std::vector{&document->field(u"Orders.Region")});
    EXPECT_TRUE(context->hasMissingLevelSummaries());
    context->rebuildLevelSummaries();
    EXPECT_FALSE(context->hasMissingLevelSummaries());
    const DSReportContext::Summaries summaries = context->collectGroupSummaries(1);
    ASSERT_EQ(summaries.size(), 2u);
    EXPECT_EQ(summaries[1]->operation(), QVSummaryType::maximum);
}

TEST_F(ReportContextTest, StreamsAreSharedUntilTheirLastUseEnds) {
    TempStreamCache& temporary = context->getTempStreamCache();
    DWORD length = 0;
    CZFileBase* stream = temporary.openStream(1, length);
    ASSERT_EQ(stream->write("abc", 3), errors::none);
    EXPECT_EQ(temporary.openStream(1, length), stream);
    EXPECT_EQ(length, 3u);
    temporary.renumberKinds();
    EXPECT_NE(temporary.openStream(1, length), stream);
    for (const bool isKnown : {true, true, false}) EXPECT_EQ(temporary.releaseStream(stream, true), isKnown);

    SubStorageCache& stored = context->getSubStorageCache();
    const DWORD number = stored.assignStorageNumber(0, u"Totals");
    EXPECT_EQ(stored.assignStorageNumber(0, u"Totals"), number);
    ASSERT_NE(stored.openStorage(number, u"Totals", SubStorageCache::Mode::create), nullptr);
    for (int user = 0; user < 2; ++user) stored.addUse(number, u"Totals");
    ASSERT_EQ(stored.closeAll(), errors::none);
    EXPECT_NE(stored.assignStorageNumber(0, u"Totals"), number);
    for (const bool isThere : {true, false}) {
        EXPECT_EQ(stored.closeStorage(number, u"Totals", nullptr, true), errors::none);
        EXPECT_EQ(stored.openStorage(number, u"Totals", SubStorageCache::Mode::open) != nullptr, isThere);
    }
}

TEST(StatusSinks, ProgressStaysWithinItsTotalAndIsReadableWhilePolling) {
    std::vector<std::pair<DWORD, DWORD>> polled;
    CountedPtr<DSSyncStatusSink> sink;
    sink = new DSSyncStatusSink([&] { polled.emplace_back(sink->status().current, sink->status().total); });
    sink->reportScaledProgress(150, 100, 0, 0);
    sink->reportScaledProgress(50, 100, 1000, 0);
    sink->reportScaledProgress(5, 0, 0, 0);
    sink->gridCellProgress(5, 4);
    sink->pageOfPages(7, 5);
    EXPECT_EQ(polled, (decltype(polled){{150, 165}, {500, 1000}, {500, 1000}, {4, 5}}));
    sink->countProgress(3, 70'000);
    EXPECT_EQ(sink->status().text, u"3 of 70000");
}

TEST(StatusSinks, WithoutAUserIncompleteDataIsNotUsed) {
    EXPECT_FALSE(askUseDataReadSoFar());
}

TEST(StatusSinks, DataOfTodayIsNotDated) {
    EXPECT_EQ(narrow(formatDateTimeText(getTodayDayNumber(), makeTimeSeconds(14, 5, 9), true)),
              "Today  14:05:09");
    EXPECT_EQ(formatDateTimeText(makeDayNumber(2020, 2, 2), makeTimeSeconds(14, 5, 9), false).right(7),
              u"  14:05");
}

}  // namespace
}  // namespace varnock
