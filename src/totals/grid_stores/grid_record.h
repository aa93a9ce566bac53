// The stored form of one computed cross-tab.
#pragma once

#include "totals/cross_tabs/cross_tab_grid.h"
#include "totals/spill/value_record.h"

namespace varnock {

class DSCrossTabTotallerInfo;

struct GridRecordForm {
    static constexpr WORD currentVersion = 0x0901;

    WORD version = currentVersion;
    ValueRecordForm values{};
};

// In the current form, for a grid whose cross-tab is there. A group value beyond 64 KB is an error.
ErrorNumber writeGrid(const DSCrossTabGrid& grid, SpillWriter& writer);
// For a cross-tab that is there. Whatever the record holds, the grid fits the descriptor or there is an
// error.
ErrorNumber readGrid(SpillReader& reader, const GridRecordForm& form, const DSCrossTabTotallerInfo& info,
                     CountedPtr<DSCrossTabGrid>& grid);

}  // namespace varnock
