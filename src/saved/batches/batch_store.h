// A long row of records of one size, of which only a few are in memory.
#pragma once

#include <memory>

#include "saved/batches/record_batch.h"

namespace varnock {

// For one thread at a time. Only what `closeFillBuffer` hands out may be packed by another.
class RecordBatchStore {
public:
    // Where the store's batches are in the report's file; the streams outlive the store.
    struct Sources {
        const StoredStream* images = nullptr;
        const StoredStream* longValues = nullptr;
    };

    RecordBatchStore(KindEntryTable& streams, BatchShape shape, Sources sources);
    ~RecordBatchStore();
    RecordBatchStore(const RecordBatchStore&) = delete;
    RecordBatchStore& operator=(const RecordBatchStore&) = delete;

    const BatchShape& shape() const noexcept { return shape_; }
    DWORD recordCount() const noexcept { return closedCount() + fillCount(); }
    // The count of closed batches. The batch that is being filled has the next number.
    WORD batchCount() const noexcept { return static_cast<WORD>(batches_.size()); }
    // 0 for a batch that isn't there.
    DWORD batchRecordCount(WORD batch) const noexcept;
    DWORD firstRecordOf(WORD batch) const noexcept { return starts_[batch]; }
    DWORD fillCount() const noexcept { return filling_ ? filling_->count() : 0; }
    // A batch other than the last has fewer records than it could.
    bool hasPartialBatches() const noexcept;
    std::size_t memoryInUse() const noexcept;

    // --- Writing, for owners that leave all to the store: a full batch is closed and spilled first.
    ErrorNumber addRecord(std::span<const BYTE> record);
    // Closes and spills a full batch; afterwards `fillBuffer` is the batch of the next record.
    ErrorNumber makeRoom();
    // Closes the last batch, and spills what hasn't been. A small store stays in memory.
    ErrorNumber finish();

    // --- Writing, for owners that close and pack batches themselves.
    bool isFillBufferFull() const noexcept;
    RecordBatch& fillBuffer();
    // `closed` is none when there was no record.
    ErrorNumber closeFillBuffer(RecordBatch*& closed);
    void markBatchWritten(RecordBatch& batch, PackedRecords packed);

    // --- Reading. A number beyond the last gets a place that no record has.
    BatchPlace locate(DWORD record) const noexcept;
    // The room has the size of a record.
    ErrorNumber getRecordAt(BatchPlace place, std::span<BYTE> room);
    ErrorNumber getRecord(DWORD record, std::span<BYTE> room) { return getRecordAt(locate(record), room); }
    // Valid as long as the batch.
    ErrorNumber getLongValues(WORD batch, const LongValuePart*& part);
    // For a record that will be read soon.
    void touchRecord(BatchPlace place) const noexcept { windows_.touchRecord(place); }
    void resetReaders() noexcept { windows_.reset(); }

    // --- In files. The store must be empty for these two.
    ErrorNumber loadBatchesFromStates(std::span<const RecordIndexState> states);
    // Takes the batches of the store's kind from the uncompacted images in this part of `stream`.
    ErrorNumber reloadFromSpillStream(SpillStream stream, DWORD start, DWORD size);
    // Afterwards the sources aren't needed any more.
    ErrorNumber bringAllBatchesIn();
    // Of all closed batches, uncompressed.
    std::uint64_t imageSize() const noexcept;
    // The states of the closed batches, when all are in sources that the save under way can leave as they
    // are.
    std::optional<BatchStates> statesThatStay() const;
    // Copies or compresses the closed batches; `states` gets one more for each.
    ErrorNumber storeBatches(StoredStreamWriter& images, StoredStreamWriter* longValues, BatchStates& states);
    // Once the save that `storeBatches` wrote for is kept.
    void bindCompressedSources(std::span<const RecordIndexState> states);

private:
    DWORD closedCount() const noexcept { return starts_.back(); }
    RecordBatch* findBatch(WORD batch) const noexcept;
    bool isSmall() const noexcept { return batches_.size() == 1 && !filling_; }
    void appendBatch(std::unique_ptr<RecordBatch> batch);
    ErrorNumber closeAndPack(RecordBatch*& closed);
    ErrorNumber storeBatch(RecordBatch& batch, StoredStreamWriter& images, StoredStreamWriter* longValues,
                           RecordIndexState& state);

    KindEntryTable& streams_;
    BatchShape shape_;
    Sources sources_;
    DWORD recordsPerBatch_;
    DWORD bytesPerBatch_;
    std::vector<std::unique_ptr<RecordBatch>> batches_;
    // The first record of each batch, and of the one being filled.
    std::vector<DWORD> starts_{0};
    std::unique_ptr<RecordBatch> filling_;
    // Memory of packed batches, for those to come.
    std::vector<std::vector<BYTE>> spareRoom_;
    BatchWindowReader windows_;
};

}  // namespace varnock
