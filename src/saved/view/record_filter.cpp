#include "saved/view/record_filter.h"

#include <algorithm>
#include <bit>
#include <cassert>

#include "platform/base/byte_order.h"

namespace varnock {

DSDataViewRecordFilter::Row& DSDataViewRecordFilter::rowToChange(WORD batch) {
    if (batch >= rows_.size()) rows_.resize(batch + std::size_t{1});
    if (batch < runningCounts_.size()) runningCounts_.resize(batch);
    return rows_[batch];
}

void DSDataViewRecordFilter::setBit(RecordAddress address, bool selected) {
    assert(address.index < rowBytes * 8);
    if (testBit(address) == selected) return;
    Row& row = rowToChange(address.batch);
    if (selected) {
        setBatchBit(row.bits, address.index);
        ++row.count;
        ++selectedCount_;
    } else {
        clearBatchBit(row.bits, address.index);
        --row.count;
        --selectedCount_;
    }
}

void DSDataViewRecordFilter::setRow(WORD batch, std::span<const BYTE> bits, DWORD recordCount) {
    Row& row = rowToChange(batch);
    selectedCount_ -= row.count;
    row = {};
    std::copy_n(bits.begin(), std::min(bits.size(), bytesForBits(recordCount)), row.bits.begin());
    for (DWORD index = recordCount; index % 8 != 0; ++index) clearBatchBit(row.bits, index);
    for (const BYTE byte : row.bits) row.count += static_cast<DWORD>(std::popcount(byte));
    selectedCount_ += row.count;
}

std::span<const BYTE> DSDataViewRecordFilter::row(WORD batch) const noexcept {
    return batch < rows_.size() ? std::span<const BYTE>(rows_[batch].bits) : std::span<const BYTE>();
}

RecordAddress DSDataViewRecordFilter::findNthSetBit(DWORD n) {
    assert(n < selectedCount_);
    while (runningCounts_.empty() || runningCounts_.back() <= n)
        runningCounts_.push_back((runningCounts_.empty() ? 0 : runningCounts_.back()) +
                                 rows_[runningCounts_.size()].count);
    const auto found = std::ranges::upper_bound(runningCounts_, n);
    const auto batch = static_cast<WORD>(found - runningCounts_.begin());
    const Row& row = rows_[batch];
    int rest = static_cast<int>(n - (*found - row.count));
    for (std::size_t at = 0;; at += sizeof(std::uint64_t)) {
        auto word = loadLittle<std::uint64_t>(&row.bits[at]);
        if (rest >= std::popcount(word)) {
            rest -= std::popcount(word);
            continue;
        }
        for (; rest > 0; --rest) word &= word - 1;
        return {batch, static_cast<WORD>(at * 8 + static_cast<std::size_t>(std::countr_zero(word)))};
    }
}

}  // namespace varnock
