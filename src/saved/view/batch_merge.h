// The merge of several sorted blocks of records into one order.
#pragma once

#include "saved/batches/tournament.h"
#include "saved/view/data_view.h"

namespace varnock {

// Records with equal keys come in the order of their blocks, which is the order of arrival. The constructor's
// arguments must not change during the merge.
class BatchMerge {
public:
    BatchMerge(SRSavedRecords& records, std::span<const DSDataViewBlock> blocks,
               const DSDataViewRecordFilter* filter, const DSKeyList& keys);

    // Returns the address of the next record. After an error, the merge can't be continued.
    ErrorNumber next(RecordAddress& address);
    // Whether the next record is known to have the same keys as the last one. `next` is then very fast.
    bool hasSameKeyNext() const noexcept;

private:
    // The next selected record of a block.
    struct Head {
        // The position in the block's order; -1 before the first record.
        LONG position = -1;
        bool ended = false;
        std::vector<BYTE> key;
    };

    ErrorNumber start();
    // Moves to the block's next selected record. Sets `sameKey` if its key hasn't changed, so that the blocks
    // needn't be compared again.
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
