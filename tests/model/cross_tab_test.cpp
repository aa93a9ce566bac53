// Cross-tabs in the design of a report, before they have any data.

#include "fields/definitions/summary_field.h"
#include "foundation/archives/archive_fields.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/text/text_object.h"
#include "support/fonts.h"
#include "support/old_objects.h"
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
    crossTab->getEntry(GridAxis::columns, 0)->setBackColor(0x123456);
    const CountedPtr<StoredReport> again = document->savedAndLoaded();
    ASSERT_TRUE(again);
    ASSERT_EQ(again->report().grids().crossTabs().size(), 1u);
    const RDCrossTabObject& loaded = *asCrossTab(again->report().grids().crossTabs().front());
    EXPECT_EQ(loaded.getGroupOptions(GridAxis::rows, 1).conditionField(), &again->field(u"Orders.City"));
    EXPECT_EQ(loaded.getSummaryFieldCount(), 2);
    EXPECT_EQ(loaded.getEntry(GridAxis::columns, 0)->backColor(), 0x123456u);
    EXPECT_EQ(placesOfElements(loaded), placesOfElements(*crossTab));
}

TEST_F(CrossTabDesign, KeepsItsElementsApartAndInsideInEveryStyle) {
    const std::function<void()> changes[] = {
        [] {},
        [&] {
            crossTab->style().totalsFirst = {true, true};
        },
        [&] { EXPECT_EQ(crossTab->setShowSummaryLabels(true), errors::none); },
        [&] { EXPECT_EQ(crossTab->setSummaryOrientation(FieldArrangement::sideBySide), errors::none); },
        [&] {
            for (WORD line = 0; line < grid_line::count; ++line) crossTab->style().lines.setWidth(line, 40);
        },
        [&] { crossTab->setShowCellMargins(false); },
        [&] { EXPECT_EQ(crossTab->pivot(), errors::none); },
        [&] { crossTab->style().indentRowLabels = true; },
        [&] { crossTab->style().totalsFirst = {}; },
        [&] {
            crossTab->setRect({700, 300, 800, 400});
        },
        [&] { EXPECT_EQ(crossTab->pivot(), errors::none); },
    };
    for (const auto& change : changes) {
        change();
        crossTab->computeLayout();
        const RECT whole = crossTab->getRect();
        auto places = placesOfElements(*crossTab);
        // Ignores elements without a size: the innermost groups have no totals, so the captions of these are
        // empty.
        std::erase_if(places, [](const auto& rect) { return rect[0] == rect[2] || rect[1] == rect[3]; });
        for (auto one = places.begin(); one != places.end(); ++one) {
            const auto [left, top, right, bottom] = *one;
            SCOPED_TRACE(testing::Message()
                         << "change " << &change - changes << ", element " << one - places.begin());
            EXPECT_TRUE(left >= whole.left && top >= whole.top && right <= whole.right &&
                        bottom <= whole.bottom);
            EXPECT_TRUE(std::none_of(places.begin(), one, [&](const auto& other) {
                return other[0] < (*one)[2] && (*one)[0] < other[2] && other[1] < (*one)[3] &&
                       (*one)[1] < other[3];
            }));
        }
    }
}

TEST_F(CrossTabDesign, KeepsThePercentagesOfAGroupThatChangesPlacesWithColumns) {
    ASSERT_EQ(
        crossTab->addSummary(
            {.field = &document->field(u"Orders.Amount"), .percentageOfLevel = 1, .gridPercentageKind = 1}),
        errors::none);
    const auto& share = static_cast<const RDSummaryFieldDefinition&>(*crossTab->getSummaryField(2));
    const CString whole = share.getPercentageDenominatorText();
    EXPECT_EQ(whole, u"Sum ({Orders.Amount}, {Orders.Region})");
    EXPECT_EQ(crossTab->pivot(), errors::none);
    EXPECT_EQ(share.getPercentageDenominatorText(), whole);
}

TEST_F(CrossTabDesign, GrowsWithEachOfItsElements) {
    ASSERT_EQ(crossTab->setShowSummaryLabels(true), errors::none);
    const RDGridGroup& regions = *crossTab->getGroup(GridAxis::rows, 0);
    const RDGridGroup& dates = *crossTab->getGroup(GridAxis::columns, 0);
    RDReportObject* const elements[] = {crossTab->getCell(2, 1)->getObjectAt(1),
                                        regions.headerObject(),
                                        regions.totalHeaderObject(),
                                        regions.summaryLabels().back().get(),
                                        crossTab->getEntry(GridAxis::rows, 0)->totalHeaderObject(),
                                        dates.headerObject(),
                                        crossTab->getEntry(GridAxis::columns, 0)->totalHeaderObject()};
    const auto grown = [](SIZE size) { return SIZE{size.cx + 240, size.cy + 120}; };
    for (RDReportObject* const& element : elements) {
        const SIZE own = element->getSize();
        const SIZE whole = crossTab->getSize();
        element->setSize({60, 500});
        EXPECT_TRUE(element->getSize() == own) << "too small: " << &element - elements;
        element->setSize(grown(own));
        EXPECT_TRUE(element->getSize() == grown(own)) << &element - elements;
        EXPECT_TRUE(crossTab->getSize() == grown(whole)) << &element - elements;
    }
}

TEST_F(CrossTabDesign, LabelsSummariesWithTheirOperationInFull) {
    ASSERT_EQ(crossTab->setShowSummaryLabels(true), errors::none);
    for (const GridAxis axis : gridAxes) {
        for (const auto& label : crossTab->getGroup(axis, 0)->summaryLabels()) {
            EXPECT_NE(label->getText().view().find(u" of "), TextView::npos);
            EXPECT_GE(label->getWidth(), widthOfWords(*label));
        }
    }
}

TEST_F(CrossTabDesign, ShowsOnlyTotalsInBold) {
    const auto weights = [&] {
        std::string text;
        for (const auto& cell : crossTab->definition().cells())
            text += cell->getObjectAt(1)->getFontColour()->font->weight() > normalWeight ? 'B' : '.';
        return text;
    };
    EXPECT_EQ(weights(), "BBBBB.");
    ASSERT_EQ(crossTab->removeEntry(GridAxis::rows, 2), errors::none);
    EXPECT_EQ(weights(), "BBB.");
    ASSERT_EQ(crossTab->addColumn(document->field(u"Orders.City")), errors::none);
    EXPECT_EQ(weights(), "BBBBB.");
}

TEST(OldestCrossTabs, FindTheirCellsThroughTheirGroups) {
    const CObject* grid = nullptr;
    const auto cell = [&](LONG margin) {
        return OldObject("RDCrossTabCell", [&grid, margin](CArchive& out) {
            out.writeValue(firstArchiveVersion);
            writeNumbers(out, {margin, margin});
            writeWords(out, {0});
            writeNumbers(out, {0, 0, 0, 0});
            out.WriteObject(grid);
            out.writeValue(firstArchiveVersion);
            writeNumbers(out, {0, 0});
            writeWords(out, {0, 0});
        });
    };
    const auto list = [](CArchive& out, const std::vector<const CObject*>& objects) {
        out.writeValue(static_cast<DWORD>(objects.size()));
        for (const CObject* object : objects) out.WriteObject(object);
    };
    const auto group = [&](const char* kind, LONG colour, std::vector<const CObject*> cells) {
        return OldObject(kind, [&, colour, cells](CArchive& out) {
            out.writeValue(firstArchiveVersion);
            writeNumbers(out, {colour, 0, 0, 0, 0});
            list(out, cells);
            out.WriteObject(nullptr);
            // The group's options, without a field and with empty texts.
            out.writeValue(firstArchiveVersion);
            writeWords(out, {0, 0, 1, 0, 0, 0});
            out.writeValue(BYTE{0});
            writeWords(out, {0, 0});
            out.writeValue(BYTE{0});
            writeWords(out, {0, 0});
            out.WriteObject(nullptr);
            out.WriteObject(grid);
        });
    };
    const OldObject first = cell(11), second = cell(22);
    const OldObject total = group("RDCrossTabRow", -1, {&second});
    const OldObject row = group("RDCrossTabRow", 0x02123456, {&first});
    const auto read = [&](const OldObject& column) {
        const OldObject whole("RDCrossTabObject", [&](CArchive& out) {
            writeReportObjectPart(out);
            writeWords(out, {firstArchiveVersion, 1, 0});
            writeNumbers(out, {0, 0, 0, 0, 0});
            list(out, {&first, &second});
            list(out, {&total, &row});
            list(out, {&column});
        });
        grid = &whole;
        OldArchive archive([&](CArchive& out) { out.WriteObject(&whole); });
        ArchiveFields fields(archive.in());
        std::unique_ptr<RDCrossTabObject> made;
        fields.object(made);
        return fields.error() ? nullptr : std::move(made);
    };

    const auto crossTab = read(group("RDCrossTabColumn", -1, {&second, &first}));
    ASSERT_TRUE(crossTab);
    EXPECT_EQ(crossTab->getCell(0, 0)->margins().cx, 22);
    EXPECT_EQ(crossTab->getCell(1, 0)->margins().cx, 11);
    EXPECT_EQ(crossTab->getGroup(GridAxis::rows, 0)->backColor(), 0x123456u);
    EXPECT_EQ(crossTab->getGroupOptions(GridAxis::rows, 0).sortDirection(), QVSortDirection::descending);
    EXPECT_TRUE(!crossTab->style().showGrid && crossTab->style().gridLinesTakeSpace);
    EXPECT_FALSE(read(group("RDCrossTabColumn", -1, {&second}))) << "a cell without a column must be refused";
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
