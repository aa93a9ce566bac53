// What a totaller and its groups share.
#pragma once

#include "totals/spill/group_index.h"
#include "totals/tree/totaller.h"

namespace varnock {

class GroupTree;

struct DSTotaller::State {
    State(const DSTotallerInfo& descriptor, TotalsHost& totalsHost);
    ~State();

    // The records of a group in print order, each as it was read.
    ErrorNumber walkRecords(const TotallerGroup& group, const PrintedRecords::Visit& visit);

    CountedPtr<const DSTotallerInfo> info;
    TotalsHost& host;
    GroupIndex index;
    // Until the last record has come.
    std::unique_ptr<GroupTree> tree;
};

}  // namespace varnock
