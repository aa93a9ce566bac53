// The parts of a report that have a state of their own, such as its page and its alerts, each without the
// rest.
#include <gmock/gmock.h>

#include "foundation/errors/error_chain.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/sort_field.h"
#include "model/objects/subreport_object.h"
#include "model/olap/olap_grid_object.h"
#include "model/report/alert_list.h"
#include "model/report/grid_registry.h"
#include "model/report/key_fields.h"
#include "model/report/object_names.h"
#include "model/report/report_alert.h"
#include "model/report/report_page.h"
#include "model/report/subreport_registry.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::ElementsAre;

// A report in memory that has a page, and measures text with the fonts of this page.
class PrintedReport : public MemoryReport {
public:
    explicit PrintedReport(PrintedReport* main = nullptr) : MemoryReport(main), main_(main) {
        page.setInitialPrinter(createUnPrinter(nullptr));
    }
    FontCache* getFontCache() const override { return main_ ? main_->getFontCache() : page.ownFonts(); }

    int timesAdapted = 0;
    ReportPage page{*this, [this](ReportChange change) { changes.push_back(static_cast<DWORD>(change)); },
                    [this] { ++timesAdapted; }};

private:
    PrintedReport* main_;
};

TEST(ReportPage, KeepsMarginsOverAChangeOfPaper) {
    PrintedReport report;
    ReportPage& page = report.page;
    constexpr LONG notSet = ReportPage::marginNotSet;
    page.setMargins({500, notSet, notSet, notSet});
    RECT margins{};
    page.getMargins(margins);
    EXPECT_EQ(margins.left, 500);
    EXPECT_GT(margins.right, 0);
    page.setMargins({720, 0, 720, 0});
    const LONG width = page.printer()->getPaperSize().cx;
    page.pagesAcross = 3;
    EXPECT_EQ(page.getPrintableSize().cx, 3 * (width - 1440) + 1440);
    page.pagesAcross = 10;
    EXPECT_EQ(page.getPrintableSize().cx, width);

    // Margins of 300 and 900 twips keep their proportion on other paper. Top and bottom are both 0 and have
    // no proportion, so these follow the printer's margins.
    page.scaleMarginsToPrinter = true;
    page.setMargins({300, 0, 900, 0});
    DEVMODEW legal{};
    legal.dmFields = pageField::paperSize;
    legal.dmPaperSize = 5;
    const Printer* before = page.printer();
    page.setPrinter(createUnPrinter(&legal), false, true);
    const RECT& stored = page.storedMargins();
    const LONG total = 1200 + page.printer()->getPaperSize().cx - width;
    EXPECT_EQ(stored.left, total / 4);
    EXPECT_EQ(stored.left + stored.right, total);
    EXPECT_GE(stored.top, 0);
    EXPECT_EQ(report.timesAdapted, 1);
    EXPECT_THAT(report.changes, Contains(1034u));
    EXPECT_EQ(page.printerToSave(), before);
}

TEST(ReportPage, OfASubreportHasTheMainReportsPrinter) {
    PrintedReport main;
    PrintedReport subreport(&main);
    EXPECT_EQ(subreport.page.printer(), main.page.printer());
    EXPECT_FALSE(subreport.page.ownFonts());
    subreport.page.setMargins({720, 720, 720, 720});
    EXPECT_EQ(main.page.storedMargins().left, ReportPage::marginNotSet);
}

TEST(ReportPage, KeepsItsPaperWhenThePrinterIsMadeAnew) {
    PrintedReport report;
    DEVMODEW legal;
    legal.dmFields = pageField::paperSize;
    legal.dmPaperSize = 5;
    report.page.setPrinter(createPrinterFromSettings(&legal), true, true);
    const Printer* before = report.page.printer();
    report.page.reloadPrinter();
    EXPECT_NE(report.page.printer(), before);
    EXPECT_EQ(report.page.printer()->getPaperSize(), (SIZE{12240, 20160}));
}

TEST(KeyFields, AreRemovedWithTheirFields) {
    MemoryReport report;
    RDFormulaFieldDefinition *key = nullptr, *other = nullptr;
    ASSERT_EQ(report.getFieldManager()->createFormulaField(u"Key", key), errors::none);
    ASSERT_EQ(report.getFieldManager()->createFormulaField(u"Other", other), errors::none);
    KeyFields<RDSortField> sort(report);
    sort.add(std::make_unique<RDSortField>(key));
    auto refused = std::make_unique<RDSortField>(key);
    EXPECT_FALSE(sort.set(2, std::move(refused)));
    ASSERT_TRUE(refused);
    EXPECT_TRUE(sort.set(1, std::move(refused)));
    sort.add(std::make_unique<RDSortField>(other));
    report.getFieldManager()->deleteField(*key);
    ASSERT_EQ(sort.all().size(), 1u);
    EXPECT_EQ(sort.at(0)->getField(), other);
    EXPECT_FALSE(sort.at(1));
    EXPECT_FALSE(sort.remove(1));
    EXPECT_TRUE(sort.remove(0));
}

TEST(AlertList, AsksTheInnermostGroupsFirst) {
    MemoryReport report;
    const SubreportRegistry subreports([](ReportChange) {});
    CountedPtr<RDReportAlert> fired;
    {
        AlertList alerts(report, subreports);
        const auto make = [&](const CString& name, bool asksRecords) {
            CountedPtr<RDReportAlert> alert(new RDReportAlert(&alerts));
            alert->setName(name);
            RDFormulaFieldDefinition* condition = nullptr;
            if (asksRecords) report.getFieldManager()->createFormulaField(name, condition).ignore();
            alert->setConditionFormula(condition);
            return alert;
        };
        const auto whole = make(u"Whole", false), first = make(u"First", true),
                   second = make(u"Second", true);
        for (const auto& alert : {whole, first, second}) EXPECT_TRUE(alerts.add(alert.get()));
        EXPECT_FALSE(alerts.add(make(u"WHOLE", true).get()));
        report.changes.clear();
        alerts.alertChanged();
        EXPECT_THAT(alerts.all(), ElementsAre(second, first, whole));
        EXPECT_THAT(report.changes, ElementsAre(1080u));
        WORD index = 3;
        EXPECT_FALSE(alerts.at(index, true));
        EXPECT_TRUE(alerts.remove(first.get()));
        EXPECT_FALSE(alerts.remove(first.get()));
        fired = second;
    }
    // An alert outlives its list, because hosts may still refer to an alert that has fired.
    EXPECT_EQ(fired->alertName(), u"Second");
    EXPECT_FALSE(fired->isDetailLevel());
}

TEST(SubreportRegistry, KnowsWhetherLinksAreConfirmed) {
    MemoryReport report, own;
    RDFormulaFieldDefinition* mainField = nullptr;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ParameterSettings settings;
    settings.name = u"Region";
    settings.valueType = ValueType::string;
    ASSERT_EQ(report.getFieldManager()->createFormulaField(u"Region", mainField), errors::none);
    ASSERT_EQ(own.getFieldManager()->createParameterField(settings, parameter), errors::none);
    std::vector<ReportChange> told;
    SubreportRegistry subreports([&](ReportChange change) { told.push_back(change); });
    RDSubreportObject object;
    subreports.add(object);
    subreports.add(object);
    EXPECT_THAT(subreports.all(), ElementsAre(&object));
    EXPECT_TRUE(subreports.areLinksComplete());
    subreports.setLink(*parameter, mainField, nullptr, object, -1);
    EXPECT_THAT(told, ElementsAre(ReportChange::subreportLinks));
    EXPECT_FALSE(subreports.areLinksComplete());
    subreports.removeIncompleteLinks();
    EXPECT_TRUE(subreports.areLinksComplete());
    EXPECT_EQ(object.links()->links().size(), 1u);
    subreports.remove(object);
    EXPECT_TRUE(subreports.all().empty());
}

TEST(ObjectNames, AreUnique) {
    ObjectNames names;
    EXPECT_EQ(names.makeUnique(u"Text", false), u"Text");
    EXPECT_TRUE(names.add(u"Text"));
    EXPECT_FALSE(names.add(u"Text"));
    EXPECT_EQ(names.makeUnique(u"Text", false), u"Text_1");
    names.add(u"Text_1");
    names.add(u"Text_2");
    EXPECT_EQ(names.makeUnique(u"Text", false), u"Text_3");
    EXPECT_EQ(names.makeUnique(u"Sum of {Orders.Amount}: total", true), u"SumofOrders.Amount");
}

TEST(GridRegistry, NumbersEachKindOfGridForItself) {
    GridRegistry grids;
    RDCrossTabObject first, second;
    RDOlapGridObject cube;
    for (RDGridObject* grid : std::initializer_list<RDGridObject*>{&first, &second, &cube}) {
        EXPECT_EQ(grids.assignId(*grid), errors::none);
        grids.add(*grid);
        grids.add(*grid);
    }
    EXPECT_THAT(grids.crossTabs(), ElementsAre(&first, &second));
    EXPECT_EQ(second.gridId(), 1);
    EXPECT_EQ(cube.gridId(), 0);
    EXPECT_EQ(grids.findCrossTab(0), &first);
    EXPECT_EQ(grids.find(0), &cube);

    grids.remove(first);
    RDCrossTabObject more[255];
    for (RDCrossTabObject& grid : more) {
        EXPECT_EQ(grids.assignId(grid), errors::none);
        grids.add(grid);
    }
    EXPECT_EQ(grids.findCrossTab(0), &more[0]);
    EXPECT_EQ(grids.assignId(first), errors::notSupported);
}

}  // namespace
}  // namespace varnock
