// Gathers the values of one field, batch by batch, within a bounded memory.
#pragma once

#include <map>
#include <optional>

#include "rows/layout/record_image.h"
#include "rows/values/text_order.h"
#include "saved/bursting/index_records.h"

namespace varnock {

class FilledBatches;

// Reads nothing of the report, so that the batch thread may use it.
class BurstingIndexBuilder {
public:
    // Entries go to `entries` at once. Values wait in memory up to the budget, then as sorted runs in a
    // stream.
    BurstingIndexBuilder(const ValuePlace& place, TextOrder texts, std::size_t memoryBudget,
                         LongValuePart& entries, LongValuePart runs);

    // Entry i of the order is the record that comes to stand at i; without one they stay where they are.
    ErrorNumber addBatch(FilledBatches& batch, std::span<const WORD> order);
    // Appends all values in their order, and answers where each begins.
    ErrorNumber finish(LongValuePart& values, std::vector<DWORD>& valueOffsets);
    bool hasNull() const noexcept { return hasNull_; }

private:
    // Keys order as the values do, the null first.
    using Key = std::vector<BYTE>;
    struct Gathered {
        SRDistinctBurstingValue distinct;
        // Its place among the entries of the batch at hand.
        std::optional<std::size_t> entry;
    };

    Gathered& findValue(const void* value);
    ErrorNumber spill();

    ValuePlace place_;
    TextSortKeys texts_;
    std::size_t memoryBudget_;
    LongValuePart& entries_;
    Key key_;
    std::map<Key, Gathered> gathered_;
    std::size_t memoryUse_ = 0;
    bool hasNull_ = false;
    // Each value with its key before it.
    LongValuePart runs_;
    std::vector<DWORD> runEnds_;
};

}  // namespace varnock
