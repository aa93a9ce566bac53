// The design of the cells where one row group and one column group of a grid cross.
#pragma once

#include "model/grids/field_grid.h"
#include "model/grids/grid_axis.h"

namespace varnock {

class ArchiveFields;
class RDFieldFormat;
class RDFieldObject;
class RDGridGroup;
class RDGridObject;

// Has one field object for each summary of the grid. Lengths are in twips.
class RDGridCell : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDGridCell)

    static constexpr LONG defaultMargin = 100;

    explicit RDGridCell(FieldArrangement arrangement = FieldArrangement::belowOneAnother)
        : objects_(arrangement) {}

    RDGridGroup& group(GridAxis axis) const noexcept { return *groups_[axis]; }
    RDGridGroup& row() const noexcept { return *groups_.rows; }
    RDGridGroup& column() const noexcept { return *groups_.columns; }

    // --- The summaries.
    WORD getObjectCount() const noexcept { return static_cast<WORD>(objects_.entryCount()); }
    // Returns null past the end.
    RDFieldObject* getObjectAt(WORD index) const;
    std::optional<WORD> findObject(const RDReportObject& object) const;
    // Returns the object's position relative to the cell's corner.
    POINT getObjectOffset(const RDReportObject& object) const;
    FieldArrangement getSummaryOrientation() const noexcept { return objects_.arrangement(); }

    // --- Place and size, with the margins, as the grid has laid them out.
    POINT position() const noexcept { return position_; }
    SIZE size() const noexcept { return size_; }
    // The space between the cell's edges and its objects. `paddings` is the space around each object, for its
    // border.
    SIZE margins() const noexcept { return margins_; }
    SIZE paddings() const noexcept { return objects_.margins(); }

    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    // Reads the fields that cells of cross-tabs and of OLAP grids have in common. Returns the cell's grid.
    RDGridObject* archiveFields(ArchiveFields& fields);

    RDFieldGrid objects_;

private:
    friend class GridLayout;
    friend class RDCrossTabObject;
    friend class RDGridGroup;
    friend class RDGridObject;
    friend class RDGridObjectDefinition;
    friend class RDOlapGridObject;

    // Adds an object for a summary. If `format` is null, the object gets the usual format of the field's
    // values.
    ErrorNumber addSummaryObject(RDGridObject& grid, RDFieldDefinition& field,
                                 const RDFieldFormat* format = nullptr);
    void recomputeSize();
    // Moves the cell's top edge for rows, or its left edge for columns.
    void setEdge(GridAxis axis, LONG edge);
    // Resizes the object at `index`, and those in the same row or column of the cell.
    void setThickness(GridAxis axis, WORD index, LONG thickness);
    // `place` is the cell's row and column, counting only groups that have cells.
    void placeRecord(RecordFields& record, PerAxis<WORD>& place);
    // Reads or writes all that a report file stores of a cross-tab's cell.
    void fields(RecordFields& record, RDGridObject& grid, PerAxis<WORD>& place);

    PerAxis<RDGridGroup*> groups_;
    POINT position_{};
    SIZE size_{};
    SIZE margins_{defaultMargin, defaultMargin};
};

}  // namespace varnock
