// Makes one order of batches that are each in order.
#pragma once

#include "saved/view/data_view.h"

namespace varnock {

// Records with equal keys come in the order of their batches, which is that of their arrival. Nothing that it
// was given may change while it lives.
class BatchMerge {
public:
    BatchMerge(SRSavedRecords& records, std::span<const DSDataViewBlock> blocks,
               const DSDataViewRecordFilter* filter, const DSKeyList& keys);

    // After a failure the merge is of no further use.
    ErrorNumber next(BatchPlace& place);

private:
    // A batch's first selected record that hasn't come yet.
    struct Head {
        // In the batch's order; -1 before the first.
        LONG position = -1;
        bool ended = false;
        std::vector<BYTE> key;
    };

    ErrorNumber start();
    // `sameKey`: the head is as good as it was.
    ErrorNumber advance(WORD batch, bool& sameKey);
    bool comesFirst(WORD first, WORD second) const noexcept;
    void replay(WORD batch) noexcept;

    SRSavedRecords& records_;
    std::span<const DSDataViewBlock> blocks_;
    const DSDataViewRecordFilter* filter_;
    const DSKeyList& keys_;
    SortKeyMaker keyMaker_;
    std::vector<Head> heads_;
    // A tournament: node n has the children 2n and 2n + 1, and keeps the batch that lost there. The batches
    // themselves are the nodes from their count on, and node 0 has the winner.
    std::vector<WORD> tree_;
};

}  // namespace varnock
