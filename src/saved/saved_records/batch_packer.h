// The packer of saved records: it sorts, indexes, compacts and spills a batch once it is closed.
#pragma once

#include "saved/batches/batch_store.h"
#include "saved/saved_records/batch_run.h"
#include "saved/saved_records/batch_sorting.h"
#include "saved/saved_records/batch_thread.h"

namespace varnock {

// Stores its own copy of the sort keys, so that the batch thread doesn't access the report.
class BatchPacker {
public:
    // The members of the saved records that the packer uses and changes. They must outlive the packer.
    struct Owner {
        KindEntryTable& streams;
        SRBurstingIndexSet& bursting;
        std::vector<BatchBits>& duplicateFlags;
        SRSavedRecords::SortedRuns& sortedRuns;
        // Receives the first packing error. Failed writes aren't among these, because they are tried again.
        ErrorNumber& failure;
    };
    // Indexed by `RecordArea`. Null for a store that isn't written.
    using Stores = std::array<RecordBatchStore*, 2>;

    BatchPacker(Owner owner, const DSKeyList& keys) : owner_(owner), keys_(keys) {}

    // Closes the current batch of each store, and packs the batches on the batch thread. With `isLast`, packs
    // them on the calling thread and leaves writing them to the stores' `finish`, so that a report with a
    // single small batch needs neither thread nor file.
    ErrorNumber closeBatches(const Stores& stores, bool sort, bool isLast);
    // Sorts the stores' fill buffers without closing them.
    ErrorNumber sortFillBuffers(const Stores& stores);
    // Whether the batch is still to be sorted, so that its records will move.
    bool isBeingSorted(WORD batch) const noexcept { return batch >= completedEnd_ && batch < sortedEnd_; }
    void waitForBatches() { thread_.waitForBatches(); }

private:
    class Job;

    // Runs `step`, unless an earlier step has failed and left unusable data in `sorter_` and `run_`.
    template <class Step>
    ErrorNumber packUnlessFailed(Step&& step) noexcept;

    Owner owner_;
    DSKeyList keys_;
    // Used by whichever thread is packing.
    SortKeyMaker keyMaker_{keys_};
    BatchSorter sorter_;
    BatchRun run_;
    ErrorNumber packingError_;
    // The number after the last completed batch, and the number after the last batch that must be sorted.
    DWORD completedEnd_ = 0;
    DWORD sortedEnd_ = 0;
    // Declared last, so that the thread stops before the other members are destroyed.
    BatchThread thread_;
};

}  // namespace varnock
