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

// --- What the records of OLAP grids have, too.
inline constexpr WORD nonLeafHeaderFlag = 2;
// Its level, two values and its flags.
ErrorNumber writeGridHeader(const DSGridHeaderNode& header, SpillWriter& writer);
CountedPtr<DSFieldDataValue> readHeaderValue(SpillReader& reader, const GridRecordForm& form,
                                             const RDFieldDefinition* field, ValueType type);

// In the current form, for a grid whose cross-tab hasn't been deleted.
ErrorNumber writeGrid(const DSCrossTabGrid& grid, SpillWriter& writer);
// For a cross-tab that hasn't been deleted. Whatever the record holds, the grid fits `info` or there is an
// error.
ErrorNumber readGrid(SpillReader& reader, const GridRecordForm& form, const DSCrossTabTotallerInfo& info,
                     CountedPtr<DSCrossTabGrid>& grid);

}  // namespace varnock
