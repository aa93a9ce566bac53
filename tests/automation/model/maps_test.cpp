// Maps in report files, as hosts place, format and export them.
#include "charts/mapped_sales.h"
#include "host_commands.h"
#include "support/common_modules.h"
#include "support/forked_child.h"
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

class HostMaps : public ModelTest {
protected:
    // Saves a report with a map of two regions from the library's sample layer.
    HostMaps() {
        sales.query("UPDATE Orders SET Region = iif(Id % 2, 'Glenmarch', 'Aldermoor')");
        maps::addGroupMap(sales, sales.header(0)).mapDefinition()->style().mapTitle = u"The island";
        sales.addField(sales.field(u"Orders.Id"), sales.details(), {0, 0, 1000, 240});
        EXPECT_TRUE(sales.data().document->doSaveCopy(folder.text("map.rpt"), true, 0));
    }

    PagedSales<> sales{10, 1};
    std::string file = folder.path("map.rpt");
};

TEST_F(HostMaps, ArePlacedFormattedDrilledAndExported) {
    const auto report = opened(file);
    const auto map = objectOf<MapObject>(report, "RH", 1);
    EXPECT_EQ(map.Kind(), qvMapObject);
    EXPECT_EQ(map.Name(), "Map1");
    map.Width(10000).ConditionFormula(60, "False");
    EXPECT_EQ(failureOf([&] { map.ConditionFormula(66); }).result, E_INVALIDARG);
    EXPECT_EQ(objectOf<MapObject>(reopened(report), "RH", 1).Width(), 10000);

    const auto whole = report.PageEngine().CreatePageGenerator(arrayOf());
    EXPECT_EQ(whole.DrillOnMap(1, 3900, 3100).GroupName(), "Glenmarch");

    report.ExportOptions().HTMLFileName(folder.path("map.html"));
    exportTo(report, folder.path("map.html"), qvEFTHTML40);
    EXPECT_THAT(folder.read("map.html"), HasSubstr("image/png"));
}

TEST_F(HostMaps, AreDrawnInAForkedChildToo) {
    if (!childrenCanHaveThreads) GTEST_SKIP();
    Report report = opened(file);
    exportTo(report, pdf);
    const ForkedChild child([&] {
        report = nullptr;
        exportTo(opened(file), folder.path("child.pdf"));
    });
    ASSERT_TRUE(child.succeeds());
    EXPECT_TRUE(folder.read("child.pdf") == folder.read("report.pdf"));
}

TEST_F(HostMaps, FindTheSampleLayerOfAnInstalledLibrary) {
    const std::string prefix = folder.path("installed");
    runShell("cmake --install " PROJECT_BUILD " --prefix " + prefix);
    const std::string print = "env -i PYTHONPATH=" + prefix +
                              "/lib/varnock " PYTHON_HOST " " PROJECT_IN_SHELL "/examples/export_report.py " +
                              file + " " + pdf;
    runShell(print);
    EXPECT_THAT(textOfPdf(pdf), testing::AllOf(HasSubstr("The island"), HasSubstr("Hollowmere")));

    if (hasCommonModules()) GTEST_SKIP();
    // Without the map control, the rest of the page must still be printed.
    std::filesystem::remove(prefix + "/lib/varnock/map_control.so");
    runShell(print);
    EXPECT_THAT(rowsOfText(textOfPdf(pdf)), testing::AllOf(testing::SizeIs(10), testing::Contains("9.00")));
}

}  // namespace
}  // namespace varnock
