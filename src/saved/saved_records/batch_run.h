// The common sort order of several successive batches, found while the keys of their records are in memory.
#pragma once

#include "platform/memory/kept_blocks.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

// Merges the orders of successive batches into one order, a sorted run, without moving records. Views then
// have fewer orders to merge and fewer keys to read. Each run begins where the previous one has ended.
class BatchRun {
public:
    // Adds a sorted batch. `keys` are the distinct keys that `BatchSorter` returns. `duplicates` marks, by
    // position, the records with the same key as the previous record.
    void add(WORD recordCount, BatchBits duplicates, KeptVector<BYTE> keys);
    bool isFull() const noexcept;
    // Returns the common order of all records in the batches added since the last call. There must be at
    // least one.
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
