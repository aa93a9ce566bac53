// The values of an OLAP grid for one slice of its cube.
#pragma once

#include "totals/cross_tabs/value_grid.h"
#include "totals/spill/spill_file.h"

namespace varnock {

class RDOlapGridObject;
struct GridRecordForm;
struct OlapCellSet;

// Each member has a header, on the level of its entry in the design and before those below it. Only the
// leaves, which are members of the innermost dimension, have rows and columns of cells.
class DSOLAPGrid final : public DSValueGrid {
public:
    // From the cells of the grid's own view.
    static ErrorNumber build(RDOlapGridObject& object, const OlapCellSet& cells,
                             CountedPtr<DSOLAPGrid>& grid);

    bool hasCell(WORD row, WORD column) const override { return findValue(row, column) != nullptr; }
    const void* getValueSlot(WORD row, WORD column, const RDFieldDefinition&) const override {
        return findValue(row, column);
    }

    // --- olap_grid_record.cpp
    ErrorNumber write(SpillWriter& writer) const;
    // Whatever the record holds, the grid fits the object or there is an error.
    static ErrorNumber read(SpillReader& reader, const GridRecordForm& form, RDOlapGridObject& object,
                            CountedPtr<DSOLAPGrid>& grid);

private:
    class AxisBuilder;
    struct Cell {
        WORD column;
        // Times 100, as all numbers of a report.
        double value;
    };
    // The member's unique name, then how other programs have filtered and sorted its line.
    using MemberTexts = std::array<CString, 3>;

    explicit DSOLAPGrid(RDOlapGridObject& object);

    const double* findValue(WORD row, WORD column) const;
    void addHeader(GridAxis axis, WORD level, bool isNonLeaf, const CString& shown, MemberTexts texts);
    // Older files have each header behind those below it.
    void linkHeaders(bool parentsFirst);

    PerAxis<std::vector<MemberTexts>> texts_;
    // For each row header, by their columns.
    std::vector<std::vector<Cell>> rows_;
};

}  // namespace varnock
