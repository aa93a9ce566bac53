// The data that a totaller and its groups share.
#pragma once

#include "totals/spill/group_index.h"
#include "totals/tree/totaller.h"

namespace varnock {

class GroupTree;

struct DSTotaller::State {
    State(const DSTotallerInfo& descriptor, TotalsHost& totalsHost);
    ~State();

    CountedPtr<const DSTotallerInfo> info;
    TotalsHost& host;
    GroupIndex index;
    // Collects the groups while records are added. Null after the last record, when `index` has all groups.
    std::unique_ptr<GroupTree> tree;
};

}  // namespace varnock
