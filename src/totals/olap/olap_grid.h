// The values of an OLAP grid for one slice of its cube.
#pragma once

#include "totals/cross_tabs/value_grid.h"
#include "totals/spill/spill_file.h"

namespace varnock {

class RDOlapGridObject;
struct GridRecordForm;
struct OlapCellSet;

// The headers and cells of an OLAP grid. Each header shows a member and comes before the headers below it.
// Only the innermost headers, the leaves, have a row or column of cells.
class DSOLAPGrid final : public DSValueGrid {
public:
    // Makes a grid from cells that were read with the view of `object`.
    static ErrorNumber build(RDOlapGridObject& object, const OlapCellSet& cells,
                             CountedPtr<DSOLAPGrid>& grid);

    bool hasCell(WORD row, WORD column) const override { return findValue(row, column) != nullptr; }
    const void* getValueSlot(WORD row, WORD column, const RDFieldDefinition&) const override {
        return findValue(row, column);
    }

    // --- olap_grid_record.cpp
    ErrorNumber write(SpillWriter& writer) const;
    // Reads a grid. Fails if the record is damaged or doesn't fit the object.
    static ErrorNumber read(SpillReader& reader, const GridRecordForm& form, RDOlapGridObject& object,
                            CountedPtr<DSOLAPGrid>& grid);

private:
    class AxisBuilder;
    struct Cell {
        WORD column;
        // Multiplied by 100, like all numbers in a report.
        double value;
    };
    // The member's unique name, and texts that say how other programs have filtered and sorted its row or
    // column.
    using MemberTexts = std::array<CString, 3>;

    explicit DSOLAPGrid(RDOlapGridObject& object);

    const double* findValue(WORD row, WORD column) const;
    void addHeader(GridAxis axis, WORD level, bool isNonLeaf, const CString& shown, MemberTexts texts);
    // Sets the parents of all headers. In older files, each header comes after the headers below it.
    void linkHeaders(bool parentsFirst);

    PerAxis<std::vector<MemberTexts>> texts_;
    // The cells for each row header, sorted by column.
    std::vector<std::vector<Cell>> rows_;
};

}  // namespace varnock
