// A batch: records of the same size that are written, saved and read together.
#pragma once

#include <algorithm>
#include <cassert>
#include <optional>

#include "platform/crypto/aes.h"
#include "saved/batches/batch_cache.h"
#include "saved/batches/batch_state.h"
#include "saved/batches/compaction.h"
#include "saved/batches/long_values.h"

namespace varnock {

class StoredStream;
class StoredStreamWriter;

// The properties that all batches of a store share.
struct BatchShape {
    StoreKind kind = StoreKind::database;
    DWORD recordSize = 0;
    DWORD capacity = 0;
    // In bytes. A batch is full if one more record of the current size would exceed this. 0 means no limit.
    DWORD memoryBudget = 0;
    // Returns the most records that a batch may have. In very large stores, late batches may exceed
    // `capacity`.
    DWORD maxRecords() const noexcept { return std::max<DWORD>(capacity, 1000); }
    StoreKind longValueKind = StoreKind::databaseLongValues;
    // The initialisation vector for the cipher of long values. If unset, each batch uses the vector of its
    // records.
    std::optional<CipherBlock> longValueVector = std::nullopt;
};

// The header of a batch's image in a file. After it come two bytes for each record (see `hasSortIndex`), and
// then the records.
struct BatchImageHeader {
    static constexpr DWORD size = 18;

    StoreKind kind = StoreKind::database;
    DWORD count = 0;
    DWORD recordSize = 0;
    DWORD capacity = 0;
    // Whether the bytes between this header and the records store the sort order, as in older files: for each
    // position, the index of its record in two bytes. Otherwise, the bytes are unused.
    bool hasSortIndex = false;

    static BatchImageHeader read(const BYTE* bytes) noexcept;
    void write(BYTE* bytes) const noexcept;
    std::uint64_t recordsOffset() const noexcept { return size + std::uint64_t{count} * sizeof(WORD); }
};

// Combines four numbers into an initialisation vector.
CipherBlock makeIdentityBlock(DWORD first, DWORD second, DWORD third, DWORD fourth) noexcept;

// The records of a closed batch in their final order.
struct PackedRecords {
    CompactionPlan plan;
    // The records, until they are spilled.
    std::vector<BYTE> bytes;
    SpilledRecords spilled;

    // Moves the records from `bytes` to `stream`. They stay in `bytes` if this fails. Any thread may call
    // this function.
    ErrorNumber spillTo(SpillStream stream);
};

// A new batch is filled, packed and spilled. A batch from a file is expanded when it is first read.
class RecordBatch {
public:
    // `shape` and `streams` must outlive the batch.
    RecordBatch(const BatchShape& shape, KindEntryTable& streams, WORD number);
    ~RecordBatch();
    RecordBatch(const RecordBatch&) = delete;
    RecordBatch& operator=(const RecordBatch&) = delete;

    WORD number() const noexcept { return number_; }
    DWORD count() const noexcept { return count_; }
    const CompactionPlan& plan() const noexcept { return packed_.plan; }
    LongValuePart& longValues() noexcept { return longValues_; }
    const LongValuePart& longValues() const noexcept { return longValues_; }
    std::size_t memoryInUse() const noexcept;

    // --- Filling.
    // Reuses the memory of an earlier batch.
    void reuseBuffer(std::vector<BYTE> buffer) noexcept;
    // Adds a compacted copy of the record and returns it, valid until the next call. `textSlots` must be the
    // same for all records.
    BYTE* append(std::span<const BYTE> record, std::span<const ValueSlot> textSlots = {});
    // Returns the added records, one after the other, without the unused ends of their texts. Empty after
    // `replaceRecords`.
    std::span<const BYTE> filledRecords() const noexcept { return filled_; }
    // Sorts the records: entry i of `order` is the index of the record that moves to position i.
    void reorder(std::span<const WORD> order);
    // Returns the records in the given order, or in their current order if `order` is empty. Doesn't change
    // the batch, so that other threads can read it meanwhile.
    PackedRecords pack(std::span<const WORD> order) const;
    // Replaces the batch's records, and returns the memory that they used.
    std::vector<BYTE> replaceRecords(PackedRecords packed) noexcept;
    // Moves packed records and long values that are still in memory to the spill streams. With `mayStay`, a
    // small batch stays in memory if there is room.
    ErrorNumber putAway(bool mayStay);

    // --- Reading.
    // Returns a compacted record, which is valid until the next record of any batch is read.
    ErrorNumber readRecord(WORD index, BatchWindowReader& windows, const BYTE*& stored) {
        if (!sortIndex_.empty()) index = sortIndex_[index];
        if (packed_.spilled.stream) return windows.readRecord(packed_.spilled, {number_, index}, stored);
        stored =
            (filled_.empty() ? packed_.bytes : filled_).data() + std::size_t{index} * plan().storedSize();
        return errors::none;
    }

    // --- In files.
    // Sets up the batch from its description in a file. Returns false if the state isn't valid for this
    // store.
    bool bindToState(const RecordIndexState& state);
    // Sets up the batch from uncompacted records in a spill stream. Returns false if they aren't valid.
    bool bindToSpilled(const SpilledRecords& records, std::vector<WORD> sortIndex);
    // Stores where a save has written the batch.
    void bindCompressedSource(const RecordIndexState& state) { state_ = state; }
    // Forgets the batch's place in the file. The batch must be loaded.
    void forgetCompressedSource() noexcept {
        assert(loaded_ && longValuesLoaded_);
        state_.reset();
    }
    const std::optional<RecordIndexState>& storedState() const noexcept { return state_; }
    bool isLoaded() const noexcept { return loaded_; }
    ErrorNumber ensureLoaded(const StoredStream& images, bool mayStay);
    ErrorNumber loadLongValues(const StoredStream& longValues);
    bool hasLongValues() const noexcept { return !longValuesLoaded_ || !longValues_.empty(); }
    // Write a loaded batch, and store its place in `state`.
    ErrorNumber writeImage(StoredStreamWriter& writer, RecordIndexState& state) const;
    ErrorNumber writeLongValues(StoredStreamWriter& writer, RecordIndexState& state) const;
    std::uint64_t imageSize() const noexcept;

private:
    BatchImageHeader header() const noexcept;
    void widen(CompactionPlan wider);
    CipherBlock getIdentityBlock() const noexcept;
    CipherBlock longValueVector() const noexcept {
        return shape_.longValueVector.value_or(getIdentityBlock());
    }

    const BatchShape& shape_;
    KindEntryTable& streams_;
    WORD number_;
    DWORD count_ = 0;
    std::vector<BYTE> filled_;
    PackedRecords packed_;
    std::vector<WORD> sortIndex_;
    LongValuePart longValues_;
    std::size_t residentBytes_ = 0;
    std::optional<RecordIndexState> state_;
    bool loaded_ = true;
    bool longValuesLoaded_ = true;
};

}  // namespace varnock
