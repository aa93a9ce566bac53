// Which records belong to a view: a row of bits for each batch.
#pragma once

#include <array>

#include "saved/batches/batch_basics.h"

namespace varnock {

class DSDataViewRecordFilter {
public:
    // Room for the records of any batch, in whole words.
    static constexpr std::size_t rowBytes = 128;

    DWORD selectedCount() const noexcept { return selectedCount_; }
    bool testBit(BatchPlace place) const noexcept {
        return place.batch < rows_.size() && place.index < rowBytes * 8 &&
               testBatchBit(rows_[place.batch].bits, place.index);
    }
    // The place must be that of a record.
    void setBit(BatchPlace place, bool selected);
    // Bits beyond the record count don't count.
    void setRow(WORD batch, std::span<const BYTE> bits, DWORD recordCount);
    // Empty for a batch of which nothing was ever selected.
    std::span<const BYTE> row(WORD batch) const noexcept;
    DWORD countRow(WORD batch) const noexcept { return batch < rows_.size() ? rows_[batch].count : 0; }
    // Counted from 0 over all rows; it must be below the selected count.
    BatchPlace findNthSetBit(DWORD n);

private:
    struct Row {
        std::array<BYTE, rowBytes> bits{};
        DWORD count = 0;
    };

    Row& rowToChange(WORD batch);

    std::vector<Row> rows_;
    DWORD selectedCount_ = 0;
    // The selected records up to the end of each row, as far as they were asked for since the row changed.
    std::vector<DWORD> runningCounts_;
};

}  // namespace varnock
