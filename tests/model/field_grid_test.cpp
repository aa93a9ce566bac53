// The arrangement of the fields in a cross-tab cell.
#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "model/grids/field_grid.h"
#include "support/text.h"

namespace varnock {
namespace {

constexpr WORD entryTag = 300;

// An object that saves only its width.
class GridEntry final : public RDReportObject {
public:
    explicit GridEntry(LONG width, LONG height = 100) : RDReportObject(nullptr) {
        RDReportObject::setSize({width, height});
    }
    ErrorNumber save(TslvStream& stream) const override {
        return saveRecord(stream, {.tag = entryTag}, [this](RecordFields& record) {
            LONG width = getWidth();
            record.int32(width);
        });
    }
    ErrorNumber loadBody(TslvStream&, RDSection&) override { return errors::notSupported; }
};

class FieldGrid : public testing::Test {
protected:
    static RDReportObject& add(RDFieldGrid& grid, LONG width, LONG height = 100) {
        auto entry = std::make_unique<GridEntry>(width, height);
        RDReportObject& added = *entry;
        grid.addEntry(std::move(entry));
        return added;
    }
    static std::string widths(const RDFieldGrid& grid) {
        std::string result;
        for (std::size_t row = 0; row < grid.getRowCount(); ++row) {
            for (std::size_t column = 0; column < grid.getColumnCount(); ++column) {
                result += std::to_string(grid.getAt(row, column)->getWidth()) + ' ';
            }
            result += "/ ";
        }
        return result;
    }
    // Loads a grid from a record, with entries that are 100, 200, 300 ... twips wide.
    static ErrorNumber load(RDFieldGrid& grid, LONG horizontalMargin, LONG verticalMargin, WORD count,
                            WORD length, WORD breadth, int arrangement, int entries) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        EXPECT_EQ(saveRecord(stream, {.tag = 219, .width = LengthWidth::one},
                             [&](RecordFields& record) {
                                 record.int32(horizontalMargin);
                                 record.int32(verticalMargin);
                                 for (const WORD number : {count, length, breadth}) record.spare16(number);
                                 if (arrangement >= 0) record.packed15(arrangement);
                             }),
                  errors::none);
        for (int i = 1; i <= entries; ++i) EXPECT_EQ(GridEntry(100 * i).save(stream), errors::none);
        EXPECT_EQ(saveMark(stream, 220), errors::none);
        EXPECT_EQ(stream.rewind(), errors::none);
        return grid.load(stream, readEntry);
    }
    static ErrorNumber readEntry(TslvStream& stream, RDFieldGrid::Entry& entry) {
        LONG width = 0;
        const ErrorNumber error = loadRecord(stream, {.tag = entryTag, .stopTag = 220},
                                             [&](RecordFields& record) { record.int32(width); });
        if (!error) entry = std::make_unique<GridEntry>(width);
        return error;
    }
};

TEST_F(FieldGrid, KeepsTheOrderOfItsEntries) {
    RDFieldGrid grid;
    EXPECT_EQ(grid.getSize().cx + grid.getSize().cy, 0);
    add(grid, 1);
    RDReportObject& middle = add(grid, 2);
    add(grid, 3);
    EXPECT_EQ(widths(grid), "1 / 2 / 3 / ");
    EXPECT_EQ(grid.setArrangement(FieldArrangement::none), errors::notSupported);
    EXPECT_EQ(grid.setArrangement(FieldArrangement::sideBySide), errors::none);
    EXPECT_EQ(widths(grid), "1 2 3 / ");
    std::size_t row = 9;
    std::size_t column = 9;
    EXPECT_TRUE(grid.findEntry(middle, row, column));
    EXPECT_EQ(row, 0u);
    EXPECT_EQ(column, 1u);
    const RDFieldGrid::Entry removed = grid.removeEntry(middle);
    EXPECT_EQ(removed.get(), &middle);
    EXPECT_FALSE(grid.contains(middle));
    EXPECT_FALSE(grid.removeEntry(middle));
    EXPECT_EQ(grid.setArrangement(FieldArrangement::belowOneAnother), errors::none);
    EXPECT_EQ(widths(grid), "1 / 3 / ");
}

TEST_F(FieldGrid, MeasuresAndPlacesItsEntries) {
    struct Case {
        LONG margin;
        LONG width;
        LONG secondLeft;
    };
    for (const Case& c : {Case{0, 316, 1116}, Case{10, 346, 1126}, Case{20, 380, 1140}}) {
        SCOPED_TRACE(c.margin);
        RDFieldGrid grid;
        ASSERT_EQ(load(grid, c.margin, 5, 2, 2, 1, 1, 2), errors::none);
        EXPECT_EQ(grid.getSize().cx, c.width);
        EXPECT_EQ(grid.getSize().cy, 110);
        grid.setLeft(1000);
        EXPECT_EQ(grid.getAtIndex(0)->getPosition().x, 1000 + c.margin);
        EXPECT_EQ(grid.getAtIndex(1)->getPosition().x, c.secondLeft);
    }

    RDFieldGrid grid;
    ASSERT_EQ(load(grid, 10, 5, 2, 2, 1, 0, 2), errors::none);
    std::size_t row = 0;
    std::size_t column = 0;
    EXPECT_TRUE(grid.resizeEntry(*grid.getAtIndex(1), {0, 0, 150, 300}, row, column));
    EXPECT_EQ(row, 1u);
    grid.getAtIndex(0)->setWidth(70);
    EXPECT_EQ(grid.getColumnWidth(0), 170);
    EXPECT_EQ(widths(grid), "150 / 150 / ");
    EXPECT_EQ(grid.getSize().cy, 420);
    grid.setTop(0);
    EXPECT_EQ(grid.getAtIndex(0)->getPosition().y, 5);
    EXPECT_EQ(grid.getAtIndex(1)->getPosition().y, 115);
}

TEST_F(FieldGrid, LoadsWhatFilesHold) {
    struct Case {
        WORD count, length, breadth;
        int arrangement;  // -1 if the record ends before this field
        const char* widths;
    };
    const Case cases[]{{3, 3, 1, 0, "100 / 200 / 300 / "},
                       {3, 9, 9, 1, "100 200 300 / "},
                       {3, 3, 1, -1, "100 200 300 / "},
                       {0, 3, 1, 2, "100 / 200 / 300 / "}};
    for (const Case& c : cases) {
        RDFieldGrid grid(FieldArrangement::sideBySide);
        ASSERT_EQ(load(grid, 0, 0, c.count, c.length, c.breadth, c.arrangement, 3), errors::none);
        EXPECT_EQ(widths(grid), c.widths);

        TslvStream saved(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        ASSERT_EQ(grid.save(saved), errors::none);
        ASSERT_EQ(saved.rewind(), errors::none);
        RDFieldGrid again;
        ASSERT_EQ(again.load(saved, readEntry), errors::none);
        EXPECT_EQ(widths(again), c.widths);
    }
    RDFieldGrid damaged;
    EXPECT_NE(load(damaged, 0, 0, 0xFFFF, 1, 1, 0, 3), errors::none);
    EXPECT_EQ(damaged.entryCount(), 3u);
}

}  // namespace
}  // namespace varnock
