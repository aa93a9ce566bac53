// The design of the cells in which one row group and one column group of a grid cross.
#pragma once

#include "model/grids/field_grid.h"
#include "model/grids/grid_axis.h"

namespace varnock {

class ArchiveFields;
class RDFieldFormat;
class RDFieldObject;
class RDGridGroup;
class RDGridObject;

// Holds one field object for each summary of the grid. Lengths are twips.
class RDGridCell : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDGridCell)

    static constexpr LONG usualMargin = 100;

    explicit RDGridCell(FieldArrangement arrangement = FieldArrangement::belowOneAnother)
        : objects_(arrangement) {}

    RDGridGroup& group(GridAxis axis) const noexcept { return *groups_[axis]; }
    RDGridGroup& row() const noexcept { return *groups_.rows; }
    RDGridGroup& column() const noexcept { return *groups_.columns; }

    // --- The summaries.
    WORD getObjectCount() const noexcept { return static_cast<WORD>(objects_.entryCount()); }
    // None past the end.
    RDFieldObject* getObjectAt(WORD index) const;
    std::optional<WORD> findObject(const RDReportObject& object) const;
    // From the cell's corner.
    POINT getObjectOffset(const RDReportObject& object) const;
    FieldArrangement getSummaryOrientation() const noexcept { return objects_.arrangement(); }

    // --- Place and size, with the margins, as the grid has laid them out.
    POINT position() const noexcept { return position_; }
    SIZE size() const noexcept { return size_; }
    // On each side: around all objects, and around each of them for their borders.
    SIZE margins() const noexcept { return margins_; }
    SIZE paddings() const noexcept { return objects_.margins(); }

    ErrorNumber loadArchive(CArchive& archive) override;

protected:
    // What the cells of all grids begin with; answers the cell's grid.
    RDGridObject* archiveFields(ArchiveFields& fields);

    RDFieldGrid objects_;

private:
    friend class GridLayout;
    friend class RDCrossTabObject;
    friend class RDGridGroup;
    friend class RDGridObject;
    friend class RDGridObjectDefinition;
    friend class RDOlapGridObject;

    // With the usual format of the field's values where none is given.
    ErrorNumber addSummaryObject(RDGridObject& grid, RDFieldDefinition& field,
                                 const RDFieldFormat* format = nullptr);
    void recomputeSize();
    // The top edge for rows, the left edge for columns.
    void setEdge(GridAxis axis, LONG edge);
    // Of the object at that index, and of those beside it.
    void setThickness(GridAxis axis, WORD index, LONG thickness);
    // `place`: among the groups that take cells.
    void placeRecord(RecordFields& record, PerAxis<WORD>& place);
    // All that a report file has of a cell in a cross-tab.
    void fields(RecordFields& record, RDGridObject& grid, PerAxis<WORD>& place);

    PerAxis<RDGridGroup*> groups_;
    POINT position_{};
    SIZE size_{};
    SIZE margins_{usualMargin, usualMargin};
};

}  // namespace varnock
