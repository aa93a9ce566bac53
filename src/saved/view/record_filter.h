// The selection of records that a view shows, as a row of bits for each batch.
#pragma once

#include <array>

#include "saved/batches/batch_basics.h"

namespace varnock {

class DSDataViewRecordFilter {
public:
    // Enough bits for the records of any batch, rounded up to whole words.
    static constexpr std::size_t rowBytes = 128;

    DWORD selectedCount() const noexcept { return selectedCount_; }
    bool testBit(RecordAddress address) const noexcept {
        return address.batch < rows_.size() && address.index < rowBytes * 8 &&
               testBatchBit(rows_[address.batch].bits, address.index);
    }
    // `address` must be that of a record.
    void setBit(RecordAddress address, bool selected);
    // Replaces the bits of a batch. Ignores bits after the record count.
    void setRow(WORD batch, std::span<const BYTE> bits, DWORD recordCount);
    // Returns the bits of a batch. May be empty if no record of the batch was ever selected.
    std::span<const BYTE> row(WORD batch) const noexcept;
    DWORD countRow(WORD batch) const noexcept { return batch < rows_.size() ? rows_[batch].count : 0; }
    // Returns the address of selected record `n`, counted from 0, which must be less than the selected count.
    RecordAddress findNthSetBit(DWORD n);

private:
    struct Row {
        std::array<BYTE, rowBytes> bits{};
        DWORD count = 0;
    };

    Row& rowToChange(WORD batch);

    std::vector<Row> rows_;
    DWORD selectedCount_ = 0;
    // For each batch, the number of selected records up to its end. Extended on demand, and shortened when
    // the selection in a batch changes.
    std::vector<DWORD> runningCounts_;
};

}  // namespace varnock
