// A grid on a page. It ends at the last row that fits, and the next page goes on below new column headings.
// Columns beyond the width of the page stand in further pieces, one for each sheet to the right.
#pragma once

#include <optional>

#include "format/grids/grid_content.h"
#include "format/grids/grid_piece.h"
#include "format/objects/formatted_object.h"

namespace varnock {

struct GridCellPlace;

class PFFormattedGridObject : public PFFormattedReportObject {
public:
    ErrorNumber format(const FormatArguments& arguments) final;
    std::unique_ptr<PFFormattedReportObject> takeNextPiece() final;
    bool needsNewPage() const final { return needsNewPage_; }
    bool isShownOnPage() const final { return isVisible() && !isSplitAtTop(); }
    bool hasContentOnPage() const final { return true; }
    bool isLeafObject() const final { return false; }
    bool isGridObject() const final { return true; }
    // `position` is the number of a field or text in the grid, those of the headings first.
    bool findText(const TextSearch& search, LONG& position) const override;

    // None when it has no values to show.
    const GridPiece* piece() const noexcept { return piece_ ? &*piece_ : nullptr; }
    // The fields and texts in it count their positions from its corner; the point is one of the section.
    virtual const PFFormattedReportObject* findObjectAt(POINT point) const;
    // The one whose field or text holds the point.
    const PFGridHeadingCell* findHeadingCellAt(POINT point) const;
    // All that were made from one of the grid's elements.
    virtual std::vector<const PFFormattedReportObject*> collectObjectsOf(const RDReportObject& element) const;

    // --- grid_drawing.cpp
    void drawContent(CZDrawContext& context, POINT origin) const override;

    // --- grid_records.cpp
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

protected:
    explicit PFFormattedGridObject(RDGridObject& grid) noexcept;

    RDGridObject& gridObject() const noexcept;
    // For the group that the cursor stands in; none when there is nothing to show.
    virtual ErrorNumber fetchValueGrid(const FormatArguments& arguments,
                                       CountedPtr<DSValueGrid>& values) const = 0;
    virtual bool isHidden(const DSValueGrid& values, const DSGridHeaderNode& header) const = 0;
    // A further piece of the same kind, not yet formatted.
    virtual std::unique_ptr<PFFormattedGridObject> createPiece() const = 0;

    // --- What stands on this page, once there are values.
    static constexpr SIZE sizeOfEmptyGrid{1500, 400};
    virtual ErrorNumber placeContent(const FormatArguments& arguments);
    static GridProgress progressOf(const FormatArguments& arguments);
    bool isEmpty() const noexcept;
    LONG roomOnPage(const FormatArguments& arguments) const;
    // As many as have room, from `row` on, which becomes that of the next page. `fits` is false when none
    // has.
    ErrorNumber placeRows(const FormatArguments& arguments, DWORD& row, bool& fits);
    // Nothing stays on this page; an error where no other page has more room.
    ErrorNumber waitForNextPage(const FormatArguments& arguments);
    // Called between `placeRows` and `placeColumns`. The grid takes at least `height` on this page.
    void continueAt(GridProgress progress, LONG height = 0);
    ErrorNumber placeColumns(const FormatArguments& arguments);

    // From the object's corner to that of its piece.
    POINT bodyOffset_{};

private:
    struct CellObject {
        std::unique_ptr<PFFormattedReportObject> object;
        PerAxis<WORD> line;
    };

    ErrorNumber findContent(const FormatArguments& arguments);
    POINT getBodyCorner() const noexcept {
        return {getBounds().left + bodyOffset_.x, getBounds().top + bodyOffset_.y};
    }
    // What rows, the headings of columns, and names need beyond their designed height so that names can go on
    // in further lines.
    ErrorNumber findGrowthOfRow(std::vector<WORD>::const_iterator row, const FormatArguments& arguments,
                                LONG& growth) const;
    ErrorNumber findGrowthOfHeadings(GridContent& content, const FormatArguments& arguments) const;
    ErrorNumber findGrowthForName(const DSGridHeaderNode& header, SIZE room, const FormatArguments& arguments,
                                  LONG& growth) const;
    ErrorNumber fillPiece(const FormatArguments& arguments);
    ErrorNumber formatHeading(const PFGridHeadingCell& cell, FormatArguments arguments,
                              std::unique_ptr<PFFormattedReportObject>& formatted) const;
    ErrorNumber formatCell(std::size_t row, std::size_t column, FormatArguments arguments);
    // Calls `visit` for the objects of headings first.
    template <class Visit>
    void forEachObject(Visit visit) const {
        for (const auto& object : headingObjects_) {
            if (object) visit(*object);
        }
        for (const CellObject& cell : cellObjects_) visit(*cell.object);
    }

    void drawBackgrounds(CZDrawContext& context, POINT corner) const;
    ErrorNumber writeBandRecords(FormatRegistry& registry) const;
    ErrorNumber writeHeadingRecords(FormatRegistry& registry, std::size_t index) const;
    ErrorNumber writeLineRecords(FormatRegistry& registry) const;

    // The bands of `piece_` point into it.
    std::shared_ptr<const GridContent> content_;
    std::optional<GridPiece> piece_;
    // One for each heading cell; none for those that show nothing.
    std::vector<std::unique_ptr<PFFormattedReportObject>> headingObjects_;
    // Row by row.
    std::vector<CellObject> cellObjects_;
    // The pieces to the right, in reverse order: the section takes them from the back.
    std::vector<std::unique_ptr<PFFormattedGridObject>> laterPieces_;
    bool needsNewPage_ = false;
};

}  // namespace varnock
