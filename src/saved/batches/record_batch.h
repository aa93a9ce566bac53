// Records of one size that are written, saved and read back together.
#pragma once

#include <algorithm>
#include <optional>

#include "platform/crypto/aes.h"
#include "saved/batches/batch_cache.h"
#include "saved/batches/batch_state.h"
#include "saved/batches/compaction.h"
#include "saved/batches/long_values.h"

namespace varnock {

class StoredStream;
class StoredStreamWriter;

// What all batches of a store have in common.
struct BatchShape {
    StoreKind kind = StoreKind::database;
    DWORD recordSize = 0;
    DWORD capacity = 0;
    // A batch is full once another record like its last would make it larger; 0 for no such limit.
    DWORD memoryBudget = 0;
    // Late batches of a long row may hold more than the first ones do.
    DWORD mostRecords() const noexcept { return std::max<DWORD>(capacity, 1000); }
    StoreKind longValueKind = StoreKind::databaseLongValues;
    // The initial vector of long values in files, where it isn't that of their batch.
    std::optional<CipherBlock> longValueVector = std::nullopt;
};

// A batch's image is this header, two bytes for each record, and the records.
struct BatchImageHeader {
    static constexpr DWORD size = 18;

    StoreKind kind = StoreKind::database;
    DWORD count = 0;
    DWORD recordSize = 0;
    DWORD capacity = 0;
    // Whether the two bytes say which record stands at each position, as in older files.
    bool hasSortIndex = false;

    static BatchImageHeader read(const BYTE* bytes) noexcept;
    void write(BYTE* bytes) const noexcept;
    std::uint64_t recordsOffset() const noexcept { return size + std::uint64_t{count} * sizeof(WORD); }
};

// Four numbers as an initial vector.
CipherBlock makeIdentityBlock(DWORD first, DWORD second, DWORD third, DWORD fourth) noexcept;

// A closed batch's records as they are put away: in their final order.
struct PackedRecords {
    CompactionPlan plan;
    // Until they are spilled.
    std::vector<BYTE> bytes;
    SpilledRecords spilled;

    // Any thread may do this. After a failure the bytes are still there.
    ErrorNumber spillTo(SpillStream stream);
};

// It is filled, then packed and spilled; or it comes from a file, and is expanded when it is first read.
class RecordBatch {
public:
    // Shape and streams outlive the batch.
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

    // --- Filling. `room` is the memory of an earlier batch.
    void useRoom(std::vector<BYTE> room) noexcept;
    // Where the copy stands until the next one comes, as `plan` leaves it. `textSlots`: those of all records.
    BYTE* append(std::span<const BYTE> record, std::span<const ValuePlace> textSlots = {});
    // In a row, as `plan` leaves them, until the batch is packed.
    std::span<const BYTE> filledRecords() const noexcept { return filled_; }
    // Entry i of the order names the record that comes to stand at i.
    void reorder(std::span<const WORD> order);
    // Leaves the batch as it is, so that one thread may pack while another reads. An empty `order` keeps the
    // present one.
    PackedRecords pack(std::span<const WORD> order) const;
    // Replaces the batch's records, and answers the memory that they had.
    std::vector<BYTE> takePacked(PackedRecords packed) noexcept;
    // Moves what is packed but still in memory to the spill streams; a small batch may stay while there is
    // room.
    ErrorNumber putAway(bool mayStay);

    // --- Reading. The record is as `plan` leaves it, and stands until any batch is read again.
    ErrorNumber readRecord(WORD index, BatchWindowReader& windows, const BYTE*& stored) {
        if (!sortIndex_.empty()) index = sortIndex_[index];
        if (packed_.spilled.stream) return windows.readRecord(packed_.spilled, {number_, index}, stored);
        stored =
            (filled_.empty() ? packed_.bytes : filled_).data() + std::size_t{index} * plan().storedSize();
        return errors::none;
    }

    // --- In files.
    // False for a state that can't be one of this store's batches.
    bool bindToState(const RecordIndexState& state);
    // Uncompacted records that lie behind their header in a spill stream.
    bool bindToSpilled(const SpilledRecords& records, std::vector<WORD> sortIndex);
    // After a save, which has written the batch where `state` tells.
    void bindCompressedSource(const RecordIndexState& state) { state_ = state; }
    // The batch must be loaded.
    void forgetCompressedSource() noexcept { state_.reset(); }
    const std::optional<RecordIndexState>& storedState() const noexcept { return state_; }
    bool isLoaded() const noexcept { return loaded_; }
    ErrorNumber ensureLoaded(const StoredStream& images, bool mayStay);
    ErrorNumber loadLongValues(const StoredStream& longValues);
    bool hasLongValues() const noexcept { return !longValuesLoaded_ || !longValues_.empty(); }
    // Both for a loaded batch. `state` tells where it went.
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
