// Makes one order of blocks that are each in order.
#pragma once

#include "saved/batches/tournament.h"
#include "saved/view/data_view.h"

namespace varnock {

// Records with equal keys come in the order of their blocks, which is that of their arrival. Nothing that it
// was given may change while it lives.
class BatchMerge {
public:
    BatchMerge(SRSavedRecords& records, std::span<const DSDataViewBlock> blocks,
               const DSDataViewRecordFilter* filter, const DSKeyList& keys);

    // After a failure the merge is of no further use.
    ErrorNumber next(BatchPlace& place);
    // The next record's keys are those of the last: it costs next to nothing.
    bool hasSameKeyNext() const noexcept;

private:
    // A block's first selected record that hasn't come yet.
    struct Head {
        // In the block's order; -1 before the first.
        LONG position = -1;
        bool ended = false;
        std::vector<BYTE> key;
    };

    ErrorNumber start();
    // `sameKey`: the head's key is that of the last one, so the order of the blocks holds.
    ErrorNumber advance(WORD number, bool& sameKey);
    bool comesFirst(WORD first, WORD second) const noexcept;

    SRSavedRecords& records_;
    std::span<const DSDataViewBlock> blocks_;
    const DSDataViewRecordFilter* filter_;
    const DSKeyList& keys_;
    SortKeyMaker keyMaker_;
    std::vector<Head> heads_;
    Tournament order_;
};

}  // namespace varnock
