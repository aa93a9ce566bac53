// Cells and titles of cross-tabs, which are saved as parts of the cross-tab.
#include "foundation/errors/error_chain.h"
#include "model/grids/grid_field_object.h"
#include "model/grids/grid_object.h"
#include "model/grids/grid_text_object.h"
#include "model/objects/link_formulas.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

class CellGrid final : public RDGridObject {
public:
    using RDGridObject::RDGridObject;

    bool isOlapGrid() const override { return false; }
    RECT resizeElement(RDReportObject&, LONG width, LONG height) override {
        growth = {width, height};
        return {};
    }
    void layOutElements() override {}
    ReportGrid& reportGrid() override { return grid; }
    ErrorNumber loadBody(TslvStream&, RDSection&) override { return setError(errors::notSupported); }

    MemoryGrid grid{1};
    SIZE growth{};
};

class GridElements : public PlacedObjects {
protected:
    // Gives the element a link formula that uses the city.
    template <class Element>
    void link(Element& element) {
        auto links = std::make_unique<RDObjectLinkFormulas>(&element);
        links->setText(1, u"{Orders.City}");
        element.setLinkFormulas(std::move(links));
    }

    CellGrid grid_{&details()};
    TslvStream stream_{std::make_unique<CZMemoryFile>(), TslvStream::reportVersion};
};

TEST_F(GridElements, ComeBackFromTheirRecords) {
    RDFieldObjectInCrossTab cell(&details(), &document_->field(u"Orders.Amount"), font(), 0x123456, grid_);
    std::unique_ptr<RDTextObjectInCrossTab> title;
    ASSERT_EQ(RDTextObjectInCrossTab::create(details(), u"Total", grid_, &cell, title), errors::none);
    EXPECT_EQ(title->getTextColour(), 0x123456u);
    link(cell);
    link(*title);
    ASSERT_EQ(cell.save(stream_), errors::none);
    ASSERT_EQ(title->save(stream_), errors::none);
    ASSERT_EQ(stream_.rewind(), errors::none);

    std::unique_ptr<RDFieldObjectInCrossTab> readCell;
    ASSERT_EQ(RDFieldObjectInCrossTab::create(stream_, grid_, readCell), errors::none);
    EXPECT_EQ(readCell->getFieldDefinition(), cell.getFieldDefinition());
    EXPECT_EQ(readCell->getFontColour()->colour, 0x123456u);
    EXPECT_TRUE(readCell->storedName().empty());
    std::unique_ptr<RDTextObjectInCrossTab> readTitle;
    ASSERT_EQ(RDTextObjectInCrossTab::createFromRecords(stream_, grid_, readTitle), errors::none);
    EXPECT_EQ(readTitle->getText(), u"Total");
    for (const RDReportObject* read :
         {static_cast<RDReportObject*>(readCell.get()), static_cast<RDReportObject*>(readTitle.get())}) {
        EXPECT_EQ(read->getOwningGrid(), &grid_);
        ASSERT_NE(read->linkFormulas(), nullptr);
        EXPECT_NE(read->linkFormulas()->formula(1), nullptr);
    }
}

TEST_F(GridElements, AreNotSavedWithMoreThanTheirRecordsCanCount) {
    constexpr std::size_t tooMany = 0x10000;
    RDTextObjectInCrossTab title(&details(), u"Total", font(), 0, grid_);
    while (title.content().paragraphs().size() < tooMany)
        title.content().appendParagraph(std::make_unique<RDParagraph>(nullptr));
    EXPECT_EQ(title.save(stream_), errors::notSupported);
}

TEST_F(GridElements, KnowTheirGridByTheirPlace) {
    RDTextObject heading(&details(), u"Total", font(), 0);
    EXPECT_EQ(heading.getOwningGrid(), nullptr);
    heading.setContainerRef(std::make_unique<RDGridObjectContainerRef>(&grid_));
    EXPECT_EQ(heading.getOwningGrid(), &grid_);
}

TEST_F(GridElements, LeaveTheirSizeToTheGrid) {
    RDFieldObjectInCrossTab cell(&details(), &document_->field(u"Orders.Amount"), font(), 0, grid_);
    cell.setSizeInCell({1000, 200});
    cell.setSize({1300, 150});
    EXPECT_EQ(grid_.growth, (SIZE{300, -50}));
    EXPECT_EQ(cell.getSize(), (SIZE{1000, 200}));
}

}  // namespace
}  // namespace varnock
