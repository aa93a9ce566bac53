// The stored form of one computed cross-tab.
#pragma once

#include "totals/cross_tabs/cross_tab_grid.h"
#include "totals/spill/value_record.h"

namespace varnock {

class DSCrossTabTotallerInfo;

struct GridRecordForm {
    static constexpr WORD currentVersion = 0x0901;
    static constexpr WORD firstWithGridIds = 0x0801;

    WORD version = currentVersion;
    ValueRecordForm values{};
};

// --- Shared with the records of OLAP grids.
inline constexpr WORD nonLeafHeaderFlag = 2;
// Writes the header's level, `groupValue`, `secondValue` and flags.
ErrorNumber writeGridHeader(const DSGridHeaderNode& header, SpillWriter& writer);
CountedPtr<DSFieldDataValue> readHeaderValue(SpillReader& reader, const GridRecordForm& form,
                                             const RDFieldDefinition* field, ValueType type);

// Writes a grid in the current format. Its cross-tab must still exist.
ErrorNumber writeGrid(const DSCrossTabGrid& grid, SpillWriter& writer);
// Reads a grid. The cross-tab must still exist. Fails if the record is damaged or doesn't fit `info`.
ErrorNumber readGrid(SpillReader& reader, const GridRecordForm& form, const DSCrossTabTotallerInfo& info,
                     CountedPtr<DSCrossTabGrid>& grid);

}  // namespace varnock
