// The common order of neighbouring batches, found while the keys of their records are still in memory.
#pragma once

#include "platform/memory/kept_blocks.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

// The batches stay as they are; a view then has fewer orders to merge, and fewer keys to read. Each run
// begins where the one before it has ended.
class BatchRun {
public:
    // `keys`: of a sorted batch, as `BatchSorter` has them. `duplicates`: by position, the records with the
    // key of the one before.
    void add(WORD recordCount, BatchBits duplicates, KeptVector<BYTE> keys);
    bool isFull() const noexcept;
    // Of the batches since the last call, one at least.
    DSDataViewBlock end();

private:
    struct Batch {
        WORD recordCount;
        BatchBits duplicates;
        KeptVector<BYTE> keys;
    };
    class Row;

    std::vector<Batch> batches_;
    std::size_t keyBytes_ = 0;
    DWORD firstRecord_ = 0;
    WORD recordCount_ = 0;
};

}  // namespace varnock
