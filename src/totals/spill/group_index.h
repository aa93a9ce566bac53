// All that a totaller keeps of its groups once they are in their places.
#pragma once

#include <deque>

#include "totals/grid_stores/spilled_grids.h"
#include "totals/spill/spilled_level.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

struct GroupIndex {
    GroupIndex(const DSTotallerInfo& info, RDReportDocument* document)
        : document(document), grids(info, document) {
        for (DWORD level = 0; level <= info.getGroupCount(); ++level) {
            levels.emplace_back(info.getLevelInfo(static_cast<WORD>(level)), recordCount, document);
        }
    }

    RDReportDocument* document;
    // Those that the blocks of every level cover.
    DWORD recordCount = 0;
    std::deque<SpilledLevel> levels;
    DSSpilledCrossTabGrids grids;
};

}  // namespace varnock
