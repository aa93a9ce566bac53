// The builder of one field's index, which collects the values batch by batch in limited memory.
#pragma once

#include <map>
#include <optional>

#include "rows/layout/record_image.h"
#include "rows/values/text_order.h"
#include "saved/bursting/index_records.h"

namespace varnock {

class FilledBatches;

// Doesn't access the report, so that the batch thread can use it.
class BurstingIndexBuilder {
public:
    // Writes to `entries` which records of a batch have a value. Keeps the values in memory up to
    // `memoryBudget`, and then writes them to `runs`, sorted.
    BurstingIndexBuilder(const ValueSlot& slot, TextOrder texts, std::size_t memoryBudget,
                         LongValuePart& entries, LongValuePart runs);

    // Adds a batch. Entry i of `order` is the index of the record that moves to position i; if it is empty,
    // no record moves.
    ErrorNumber addBatch(FilledBatches& batch, std::span<const WORD> order);
    // Appends all values in order to `values`, and their offsets to `valueOffsets`.
    ErrorNumber finish(LongValuePart& values, std::vector<DWORD>& valueOffsets);
    bool hasNull() const noexcept { return hasNull_; }

private:
    // A sort key. Keys are in the same order as their values, with the null first.
    using Key = std::vector<BYTE>;
    struct Gathered {
        SRDistinctBurstingValue distinct;
        // The index of the value's entry for the current batch.
        std::optional<std::size_t> entry;
    };

    Gathered& findValue(const void* value);
    ErrorNumber spill();

    ValueSlot slot_;
    TextSortKeys texts_;
    std::size_t memoryBudget_;
    LongValuePart& entries_;
    Key key_;
    std::map<Key, Gathered> gathered_;
    std::size_t memoryUse_ = 0;
    bool hasNull_ = false;
    // Sorted runs, in which each value follows its key.
    LongValuePart runs_;
    std::vector<DWORD> runEnds_;
};

}  // namespace varnock
