// Cross-tabs as they are designed.

#include "fields/definitions/summary_field.h"
#include "model/grids/cross_tab_object.h"
#include "support/fonts.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

class CrossTabDesign : public testing::Test {
protected:
    void SetUp() override {
        pinFonts();
        RDSection& section = *document->report().getAreaPairForLevel(0)->headerArea().sections().front();
        crossTab = &document->report().insertObject(RDCrossTabObject::create(section), section, {});
        ASSERT_EQ(crossTab->addRow(document->field(u"Orders.Region")), errors::none);
        ASSERT_EQ(crossTab->addRow(document->field(u"Orders.City")), errors::none);
        ASSERT_EQ(crossTab->addColumn(document->field(u"Orders.Date")), errors::none);
        for (const QVSummaryType operation : {QVSummaryType::sum, QVSummaryType::maximum}) {
            ASSERT_EQ(
                crossTab->addSummary({.field = &document->field(u"Orders.Amount"), .operation = operation}),
                errors::none);
        }
    }
    static std::vector<std::array<LONG, 4>> placesOfElements(const RDGridObject& grid) {
        std::vector<std::array<LONG, 4>> places;
        grid.forEachElement([&](RDReportObject& element) {
            const RECT rect = element.getRect();
            places.push_back({rect.left, rect.top, rect.right, rect.bottom});
        });
        return places;
    }

    CountedPtr<StoredReport> document = StoredReport::create();
    RDCrossTabObject* crossTab = nullptr;
};

TEST_F(CrossTabDesign, IsTheSameWhenSavedAndLoaded) {
    ASSERT_EQ(crossTab->setShowSummaryLabels(true), errors::none);
    crossTab->setRowGrandTotalColor(0x123456);
    const CountedPtr<StoredReport> again = document->savedAndLoaded();
    ASSERT_TRUE(again);
    ASSERT_EQ(again->report().crossTabs().size(), 1u);
    const RDCrossTabObject& loaded = *asCrossTab(again->report().crossTabs().front());
    EXPECT_EQ(loaded.getGroupOptions(GridAxis::rows, 1).conditionField(), &again->field(u"Orders.City"));
    EXPECT_EQ(loaded.getSummaryFieldCount(), 2);
    EXPECT_EQ(loaded.getRowGrandTotalColor(), 0x123456u);
    EXPECT_EQ(placesOfElements(loaded), placesOfElements(*crossTab));
}

TEST_F(CrossTabDesign, ExchangesRowsAndColumns) {
    const RDGridCell* cell = crossTab->getCell(2, 1);
    ASSERT_EQ(crossTab->pivot(), errors::none);
    EXPECT_EQ(crossTab->getRowCount(), 1);
    EXPECT_EQ(crossTab->getGroupOptions(GridAxis::columns, 1).conditionField(),
              &document->field(u"Orders.City"));
    EXPECT_EQ(crossTab->getCell(1, 2), cell);
    EXPECT_TRUE(document->savedAndLoaded());
}

TEST_F(CrossTabDesign, ShrinksWithoutAGroupButKeepsItsGrandTotals) {
    const RECT before = crossTab->getRect();
    EXPECT_EQ(crossTab->removeEntry(GridAxis::rows, 0), errors::notSupported);
    ASSERT_EQ(crossTab->removeEntry(GridAxis::rows, 1), errors::none);
    crossTab->computeLayout();
    EXPECT_EQ(crossTab->getGroupOptions(GridAxis::rows, 0).conditionField(),
              &document->field(u"Orders.City"));
    EXPECT_FALSE(crossTab->getCell(2, 0));
    EXPECT_LT(crossTab->getRect().bottom, before.bottom);
}

}  // namespace
}  // namespace varnock
