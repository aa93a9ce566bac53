// The index of a totaller's groups in print order.
#pragma once

#include <deque>

#include "fields/values/data_value.h"
#include "totals/grid_stores/spilled_grids.h"
#include "totals/spill/spilled_level.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

// The name and value of a group whose records can't be read again.
struct GroupLabel {
    CString name;
    CountedPtr<DSFieldDataValue> value;
};

struct GroupIndex {
    GroupIndex(const DSTotallerInfo& info, RDReportDocument* document)
        : document(document), labels(info.getGroupCount() + 1u), grids(info, document) {
        for (DWORD level = 0; level <= info.getGroupCount(); ++level) {
            levels.emplace_back(info.getLevelInfo(static_cast<WORD>(level)), recordCount, document);
        }
    }

    RDReportDocument* document;
    // The number of records, which is the same for all levels.
    DWORD recordCount = 0;
    std::deque<SpilledLevel> levels;
    // The names and values of the groups on each level. Used only for charts and maps.
    std::vector<std::vector<GroupLabel>> labels;
    DSSpilledCrossTabGrids grids;
};

}  // namespace varnock
