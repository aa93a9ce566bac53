// A store for any number of records of the same size. Only a few of them are in memory.
#pragma once

#include <memory>

#include "saved/batches/record_batch.h"

namespace varnock {

// Not thread-safe, except that another thread may pack the batch that `closeFillBuffer` returns.
class RecordBatchStore {
public:
    // The streams in the report's file that contain the store's batches. They must outlive the store.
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
    // Returns the number of closed batches, which is also the number of the batch being filled.
    WORD batchCount() const noexcept { return static_cast<WORD>(batches_.size()); }
    // Returns 0 if there is no such batch.
    DWORD batchRecordCount(WORD batch) const noexcept;
    DWORD firstRecordOf(WORD batch) const noexcept { return starts_[batch]; }
    DWORD fillCount() const noexcept { return filling_ ? filling_->count() : 0; }
    // Whether a batch before the last has more or fewer records than `BatchShape::capacity`.
    bool hasPartialBatches() const noexcept;
    std::size_t memoryInUse() const noexcept;

    // --- Writing by owners that leave everything to the store.
    // Adds a record. If the current batch is full, closes and spills it first.
    ErrorNumber addRecord(std::span<const BYTE> record);
    // Closes and spills the current batch if it is full. Afterwards, `fillBuffer` returns the batch for the
    // next record.
    ErrorNumber closeFullBatch();
    // Closes the last batch, and spills all data that is still in memory, unless the store is small.
    ErrorNumber finish();

    // --- Writing by owners that close and pack batches themselves.
    bool isFillBufferFull() const noexcept;
    RecordBatch& fillBuffer();
    // Closes the current batch and returns it in `closed`, or null if it has no records.
    ErrorNumber closeFillBuffer(RecordBatch*& closed);
    void markBatchWritten(RecordBatch& batch, PackedRecords packed);

    // --- Reading.
    // Returns the address of a record. A number after the last record gives an address without a record.
    RecordAddress locate(DWORD record) const noexcept;
    // Reads a record into `buffer`, which must have the size of a record.
    ErrorNumber getRecordAt(RecordAddress address, std::span<BYTE> buffer);
    ErrorNumber getRecord(DWORD record, std::span<BYTE> buffer) {
        return getRecordAt(locate(record), buffer);
    }
    // Returns the long values of a batch, which are valid as long as the batch.
    ErrorNumber getLongValues(WORD batch, const LongValuePart*& part);
    // Prefetches a record into the processor's cache.
    void touchRecord(RecordAddress address) const noexcept { windows_.touchRecord(address); }
    void resetReaders() noexcept { windows_.reset(); }

    // --- In files.
    // Fills an empty store with the batches that `states` describe.
    ErrorNumber loadBatchesFromStates(std::span<const RecordIndexState> states);
    // Fills an empty store with the batches in this part of `stream` that have the store's `StoreKind`. Their
    // records must not be compacted.
    ErrorNumber reloadFromSpillStream(SpillStream stream, DWORD start, DWORD size);
    // Loads all batches that are still in the report's file, so that the store no longer needs the file.
    ErrorNumber bringAllBatchesIn();
    // Returns the uncompressed size of all closed batches.
    std::uint64_t imageSize() const noexcept;
    // Returns the states of the closed batches if the current save can leave all of them where they are in
    // the file.
    std::optional<BatchStates> statesThatStay() const;
    // Copies or compresses the closed batches, and appends the state of each to `states`.
    ErrorNumber storeBatches(StoredStreamWriter& images, StoredStreamWriter* longValues, BatchStates& states);
    // Stores where `storeBatches` has written each batch. Called once the document uses the saved file.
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
    // The number of the first record in each batch, including the batch being filled.
    std::vector<DWORD> starts_{0};
    std::unique_ptr<RecordBatch> filling_;
    // Memory of packed batches, which new batches reuse.
    std::vector<std::vector<BYTE>> spareBuffers_;
    BatchWindowReader windows_;
};

}  // namespace varnock
