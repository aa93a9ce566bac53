// One group while its totals are being made.
#pragma once

#include "totals/cross_tabs/cross_tab_totaller.h"
#include "totals/spill/group_index.h"
#include "totals/tree/group_finder.h"

namespace varnock {

struct DSSubtotaller : GroupNode {
    // What few groups need.
    struct Extras {
        // The records of an innermost group that was made of several.
        std::vector<TotallerGroup::Range> ranges;
        // Numbers as engine numbers, so that the fields of both IDs may differ in their types.
        KeptValue parentId;
        KeptValue instanceId;
        // The sequence number of the record that both IDs come from.
        DWORD idRecord = 0;
        SpilledLevel::HierarchyPlace hierarchy;
        GroupLabel label;
        std::vector<std::unique_ptr<DSCrossTabTotaller>> crossTabs;
    };

    DSSubtotaller* parentGroup() const noexcept { return static_cast<DSSubtotaller*>(parent); }
    Extras& more() {
        if (!extras) extras = std::make_unique<Extras>();
        return *extras;
    }

    // In the order of the data view; known from the start only for sorted records.
    DWORD firstRecordNumber = 0;
    DWORD numRecords = 0;
    // Among its siblings, where they come one after the other.
    DWORD ordinal = 0;
    // Its records lie in several ranges.
    bool isMerged = false;
    bool isOthersGroup = false;
    DSSummaryValues summaryValues;
    // The tree owns all groups.
    std::vector<DSSubtotaller*> children;
    std::unique_ptr<Extras> extras;
};

}  // namespace varnock
