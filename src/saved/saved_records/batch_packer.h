// What becomes of a batch of saved records when it closes: it is sorted, indexed, compacted and spilled.
#pragma once

#include "saved/batches/batch_store.h"
#include "saved/saved_records/batch_run.h"
#include "saved/saved_records/batch_sorting.h"
#include "saved/saved_records/batch_thread.h"

namespace varnock {

// Has its own copy of all that the batch thread reads of the report.
class BatchPacker {
public:
    // What it works for; all of it outlives the packer.
    struct Owner {
        KindEntryTable& streams;
        SRBurstingIndexSet& bursting;
        std::vector<BatchBits>& duplicateFlags;
        SRSavedRecords::SortedRuns& sortedRuns;
        // Gets the first failure that can't be made good.
        ErrorNumber& failure;
    };
    // By their areas; none for one that isn't written.
    using Stores = std::array<RecordBatchStore*, 2>;

    BatchPacker(Owner owner, const DSKeyList& keys) : owner_(owner), keys_(keys) {}

    // Closes the stores' fill buffers, which hold the same records. The last batch is packed at once and left
    // to the stores' `finish`, so that a store of one batch needs neither thread nor file.
    ErrorNumber closeBatches(const Stores& stores, bool sort, bool isLast);
    // Sorts the fill buffers, which stay open.
    ErrorNumber sortFillBuffers(const Stores& stores);
    // The batch's records will still change their places.
    bool isBeingSorted(WORD batch) const noexcept { return batch >= completedEnd_ && batch < sortedEnd_; }
    void waitForBatches() { thread_.waitForBatches(); }

private:
    class Job;

    // After a failure the sorter and the run still hold what failed, so that nothing more can be packed.
    template <class Step>
    ErrorNumber packUnlessFailed(Step&& step) noexcept;

    Owner owner_;
    DSKeyList keys_;
    // For whichever thread packs.
    SortKeyMaker keyMaker_{keys_};
    BatchSorter sorter_;
    BatchRun run_;
    ErrorNumber packingError_;
    // One more than the last completed batch, and than the last one that was to be sorted.
    DWORD completedEnd_ = 0;
    DWORD sortedEnd_ = 0;
    // Last, so that it ends first.
    BatchThread thread_;
};

}  // namespace varnock
