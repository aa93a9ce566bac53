#include "saved/saved_records/batch_run.h"

#include <cassert>
#include <cstring>
#include <string_view>

#include "saved/batches/tournament.h"

namespace varnock {

namespace {

constexpr std::size_t batchesInRun = 32;
constexpr std::size_t keyBytesInRun = 4 << 20;
// A run counts its records in 16 bits.
static_assert(batchesInRun * SRSavedRecords::batchCapacity <= 0xFFFF);

}  // namespace

// One batch during the merge, with its next record and that record's key.
class BatchRun::Row {
public:
    Row(const Batch& batch, WORD firstRecord) : batch_(&batch), firstRecord_(firstRecord) { readKey(); }

    bool hasEnded() const noexcept { return position_ == batch_->recordCount; }
    WORD record() const noexcept { return firstRecord_ + position_; }
    std::string_view key() const noexcept { return key_; }
    // Moves to the next record. Returns true if its key is equal to the previous record's.
    bool moveOn() noexcept {
        if (++position_ == batch_->recordCount) return false;
        if (testBatchBit(batch_->duplicates, position_)) return true;
        readKey();
        return false;
    }

private:
    void readKey() noexcept {
        DWORD size = 0;
        std::memcpy(&size, &batch_->keys[next_], sizeof size);
        key_ = {reinterpret_cast<const char*>(batch_->keys.data()) + next_ + sizeof size, size};
        next_ += sizeof size + size;
    }

    const Batch* batch_;
    WORD firstRecord_;
    WORD position_ = 0;
    std::size_t next_ = 0;
    std::string_view key_;
};

void BatchRun::add(WORD recordCount, BatchBits duplicates, KeptVector<BYTE> keys) {
    recordCount_ += recordCount;
    keyBytes_ += keys.capacity();
    batches_.push_back({recordCount, std::move(duplicates), std::move(keys)});
}

bool BatchRun::isFull() const noexcept {
    return batches_.size() == batchesInRun || keyBytes_ >= keyBytesInRun;
}

DSDataViewBlock BatchRun::end() {
    assert(!batches_.empty());
    std::vector<Row> rows;
    WORD first = 0;
    for (const Batch& batch : batches_)
        rows.emplace_back(batch, std::exchange(first, first + batch.recordCount));
    // Puts equal keys in the order of their batches, which is the order of arrival.
    const auto comesFirst = [&](WORD one, WORD other) {
        if (rows[one].hasEnded() || rows[other].hasEnded()) return rows[other].hasEnded();
        const int order = rows[one].key().compare(rows[other].key());
        return order != 0 ? order < 0 : one < other;
    };

    DSDataViewBlock run{firstRecord_, recordCount_, {}, BatchBits(bytesForBits(recordCount_))};
    run.indexMap.reserve(recordCount_);
    Tournament merge;
    merge.start(rows.size(), comesFirst);
    std::string_view lastKey;
    while (run.indexMap.size() < recordCount_) {
        Row& row = rows[merge.winner()];
        if (!run.indexMap.empty() && row.key() == lastKey) setBatchBit(run.duplicates, row.record());
        run.indexMap.push_back(row.record());
        lastKey = row.key();
        if (!row.moveOn()) merge.replay(comesFirst);
    }
    batches_.clear();
    keyBytes_ = 0;
    firstRecord_ += std::exchange(recordCount_, 0);
    return run;
}

}  // namespace varnock
