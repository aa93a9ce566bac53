// A cross-tab or OLAP grid on a page. It ends with the last row that fits, and continues on the next page
// below new column headings. Columns beyond the width of the page are in further pieces, one for each sheet
// of paper to the right.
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
    // Searches from `position`, which is the number of a field or text in the grid. The headings come first.
    bool findText(const TextSearch& search, LONG& position) const override;

    // Returns null if this page shows no values of the grid.
    const GridPiece* piece() const noexcept { return piece_ ? &*piece_ : nullptr; }
    // Returns the field or text at the point, or null. The point is relative to the section's corner, but the
    // positions of fields and texts are relative to the grid's.
    virtual const PFFormattedReportObject* findObjectAt(POINT point) const;
    // Returns the heading cell whose field or text is at the point, or null.
    const PFGridHeadingCell* findHeadingCellAt(POINT point) const;
    // Returns all fields and texts that were made from the given element of the grid.
    virtual std::vector<const PFFormattedReportObject*> collectObjectsOf(const RDReportObject& element) const;

    // --- grid_drawing.cpp
    void drawContent(CZDrawContext& context, POINT origin) const override;

    // --- grid_records.cpp
    void recordFormatUse(FormatRegistry& registry) const override;
    ErrorNumber writePageRecord(FormatRegistry& registry) const override;

protected:
    explicit PFFormattedGridObject(RDGridObject& grid) noexcept;

    RDGridObject& gridObject() const noexcept;
    // Gets the values for the cursor's current group; null if there is nothing to show.
    virtual ErrorNumber fetchValueGrid(const FormatArguments& arguments,
                                       CountedPtr<DSValueGrid>& values) const = 0;
    virtual bool isHidden(const DSValueGrid& values, const DSGridHeaderNode& header) const = 0;
    // Creates a further piece of the same kind, which isn't formatted yet.
    virtual std::unique_ptr<PFFormattedGridObject> createPiece() const = 0;

    // --- Placing the values on this page.
    static constexpr SIZE sizeOfEmptyGrid{1500, 400};
    virtual ErrorNumber placeContent(const FormatArguments& arguments);
    static GridProgress progressOf(const FormatArguments& arguments);
    bool isEmpty() const noexcept;
    LONG roomOnPage(const FormatArguments& arguments) const;
    // Places as many rows as fit, beginning with `row`, and sets `row` to the first row of the next page.
    // Clears `fits` if none fits.
    ErrorNumber placeRows(const FormatArguments& arguments, DWORD& row, bool& fits);
    // Moves everything to the next page. Fails if no other page has more room.
    ErrorNumber waitForNextPage(const FormatArguments& arguments);
    // Makes the grid continue on the next page. Called between `placeRows` and `placeColumns`. The grid is at
    // least `height` high on this page.
    void continueAt(GridProgress progress, LONG height = 0);
    ErrorNumber placeColumns(const FormatArguments& arguments);

    // The position of `piece_`, with its headings, relative to the object's corner.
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
    // Find how much higher than designed a row, the column headings or a name must be, so that long names can
    // wrap to further lines.
    ErrorNumber findGrowthOfRow(std::vector<WORD>::const_iterator row, const FormatArguments& arguments,
                                LONG& growth) const;
    ErrorNumber findGrowthOfHeadings(GridContent& content, const FormatArguments& arguments) const;
    ErrorNumber findGrowthForName(const DSGridHeaderNode& header, SIZE room, const FormatArguments& arguments,
                                  LONG& growth) const;
    ErrorNumber fillPiece(const FormatArguments& arguments);
    ErrorNumber formatHeading(const PFGridHeadingCell& cell, FormatArguments arguments,
                              std::unique_ptr<PFFormattedReportObject>& formatted) const;
    ErrorNumber formatCell(std::size_t row, std::size_t column, FormatArguments arguments);
    // Calls `visit` for all fields and texts, beginning with those of the headings.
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

    // The grid's values, and its visible rows and columns. `piece_` points into the values.
    std::shared_ptr<const GridContent> content_;
    std::optional<GridPiece> piece_;
    // One object for each heading cell; null for cells that show nothing.
    std::vector<std::unique_ptr<PFFormattedReportObject>> headingObjects_;
    // The fields in the cells, row by row.
    std::vector<CellObject> cellObjects_;
    // The pieces to the right, in reverse order: the section takes them from the back.
    std::vector<std::unique_ptr<PFFormattedGridObject>> laterPieces_;
    bool needsNewPage_ = false;
};

}  // namespace varnock
