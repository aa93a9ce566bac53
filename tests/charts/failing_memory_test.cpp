// The behaviour of maps and charts if the memory is full for a moment.
#include "support/failing_memory.h"
#include "charted_sales.h"
#include "charts/maps/map_dispatcher.h"
#include "charts/maps/map_parts.h"
#include "mapped_sales.h"
#include "records/instances/grid_manager.h"
#include "records/instances/instance_manager.h"
#include "support/shown_messages.h"

namespace varnock::maps {

TEST(MapControl, IsNotReportedAsMissingWhenMemoryRunsOut) {
    ASSERT_TRUE(findMapControlModule());
    int failures = 0;
    bool isWhole = false;
    for (int last = 1; !isWhole; ++last) {
        allocationsLeft = last;
        const ErrorNumber error = guarded([] { EXPECT_TRUE(getMapJobDispatcher()); });
        isWhole = allocationsLeft > 0;
        allocationsLeft = 0;
        EXPECT_TRUE(!error || error == errors::memoryFull) << last;
        if (error) ++failures;
    }
    EXPECT_GT(failures, 10);
}

TEST(MapControl, ShowsAllValuesOrFailsThePageWhenMemoryRunsOut) {
    const MapFolder folder;
    pinFonts();
    PagedSales<> sales(20, 1);
    RDMapObject& map = addGroupMap(sales, sales.header(0));
    const auto picture = [&] {
        const BitmapPtr drawn = pictureOf(*mapsOn(*sales.page(1)).at(0));
        return drawn->hashOfPixels({0, 0, drawn->width(), drawn->height()});
    };
    const std::size_t sound = picture();
    int failures = 0;
    bool isWhole = false;
    for (int last = 1; !isWhole; last += 7) {
        map.removeInstances();
        sales.startAnew();
        std::size_t shown = 0;
        allocationsLeft = last;
        const ErrorNumber error = guarded([&] { shown = picture(); });
        isWhole = allocationsLeft > 0;
        allocationsLeft = 0;
        if (error) {
            ++failures;
        } else {
            EXPECT_EQ(shown, sound) << last;
        }
    }
    EXPECT_GT(failures, 10);
}

TEST(ObjectInstances, EndWithTheirObjectAlsoAfterMemoryRanOut) {
    PagedSales<> sales(20, 1);
    RDMapObject& map = addGroupMap(sales, sales.header(0));
    DSObjectInstanceManager& instances =
        sales.data().document->dataSourceManager().getObjectInstanceManager();
    RecordCursor cursor(sales.data().runToEnd());
    ASSERT_EQ(cursor.seek({}), errors::none);
    bool isWhole = false;
    for (int last = 1; !isWhole; ++last) {
        allocationsLeft = last;
        guarded([&] { instances.getInstance(cursor, map); }).ignore();
        isWhole = allocationsLeft > 0;
        allocationsLeft = 0;
        map.removeInstances();
        EXPECT_EQ(instances.instanceCount(), 0u) << last;
    }
}

}  // namespace varnock::maps

namespace varnock::charts {

TEST(ChartFiles, ContainAllGraphsOrFailWhenMemoryRunsOut) {
    const TempFolder folder;
    const ShownMessages unseen;
    PagedSales<> sales(5, 1);
    addGroupChart(sales, sales.header(0));
    const std::string path = folder.path("charts.rpt");
    const auto save = [&] { return sales.data().document->doSaveCopy(fromUtf8(path), false, 0); };
    ASSERT_TRUE(save());
    const auto whole = std::filesystem::file_size(path);
    int failures = 0;
    bool isWhole = false;
    for (int last = 1; !isWhole; last += 3) {
        allocationsLeft = last;
        bool isSaved = false;
        guarded([&] { isSaved = save(); }).ignore();
        isWhole = allocationsLeft > 0;
        allocationsLeft = 0;
        failures += !isSaved;
        EXPECT_TRUE(!isSaved || std::filesystem::file_size(path) == whole) << last;
    }
    EXPECT_GT(failures, 10);
}

// Uses values that are known only while printing, because they can't be computed again from the saved
// records.
TEST(ChartFiles, LoadAllSavedValuesOrFailWhenMemoryRunsOut) {
    const ShownMessages unseen;
    PagedSales<> sales(5, 1);
    sales.addFormula(u"Late", u"WhilePrintingRecords; {Orders.Amount}");
    addChart(sales, sales.header(0), detailValues(sales, u"Orders.Region", u"@Late"));
    sales.page(1);
    sales.data().saveWithData();
    const CString path = sales.data().folder.text("sales.rpt");
    int failures = 0;
    bool isWhole = false;
    for (int last = 1; !isWhole; last += 13) {
        const CountedPtr<PagedDocument> document(new PagedDocument);
        ErrorNumber error = errors::memoryFull;
        allocationsLeft = last;
        guarded([&] { error = document->openDocument(path, AccessMode::edit, false); }).ignore();
        isWhole = allocationsLeft > 0;
        allocationsLeft = 0;
        if (error) {
            ++failures;
        } else {
            EXPECT_EQ(document->dataSourceManager().getGridManager().gridCount(), 1u) << last;
        }
    }
    EXPECT_GT(failures, 10);
}

}  // namespace varnock::charts
