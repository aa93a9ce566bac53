// A group while its totals are being computed.
#pragma once

#include "totals/cross_tabs/cross_tab_totaller.h"
#include "totals/spill/group_index.h"
#include "totals/tree/group_finder.h"

namespace varnock {

struct DSSubtotaller : GroupNode {
    // The data that only few groups need.
    struct Extras {
        // The records of an innermost group that was merged from several.
        std::vector<TotallerGroup::Range> ranges;
        // The IDs of a group and its parent in a hierarchy. Numbers are stored times 100, so that both fields
        // may have different numeric types.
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

    // The position of the group's first record in the data view. Known from the start only if records are
    // sorted.
    DWORD firstRecordNumber = 0;
    DWORD numRecords = 0;
    // The number among the siblings, if records come group by group.
    DWORD ordinal = 0;
    // Whether the group was merged from several, so that its records are in several ranges.
    bool isMerged = false;
    bool isOthersGroup = false;
    DSSummaryValues summaryValues;
    // The tree owns all groups.
    std::vector<DSSubtotaller*> children;
    std::unique_ptr<Extras> extras;
};

}  // namespace varnock
