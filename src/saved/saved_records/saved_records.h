// The saved records: what a data source has read, in batches that are sorted one by one and then merged.
//
// A report reads its records from the database once, but needs them several times and in sorted order: for
// totals, for pages, and again after a change of the sorting. They may not all fit into memory. They are
// therefore saved in batches of up to 1,000 records, and full batches are written to temporary files, even if
// the report itself is never saved. Each batch is sorted on its own, and the sorted batches are merged into
// one order. This order is a list of addresses: merging moves no records.
//
// Here, the letters are sort keys, and the digits show the order of arrival:
//
//     arrival          C0 A1 B2 | B3 A4 D5
//     sorted batches   A1 B2 C0 | A4 B3 D5
//     merged order     A1 A4 B2 B3 C0 D5        as addresses (batch:index): 0:0 1:0 0:1 1:1 0:2 1:2
//
// 1. `SRSavedRecords` collects records in a batch. A second thread sorts each full batch and spills it, which
//    means that it writes the batch to a temporary file.
// 2. While this thread has the sort keys in memory, it also merges the orders of up to 32 batches into one, a
//    sorted run. A million short records are in 1,000 batches, but only 32 sorted runs.
// 3. A view (saved/view/data_view.h) merges the sorted runs, but only as far as records are requested. It
//    leaves out the saved records that the report no longer selects. Several views can share the saved
//    records: a data source that shows only those that trigger alerts has its own view.
// 4. If the sort keys change later, the view can get a new order for each batch and merge these orders. The
//    records stay where they are.
//
// Without sort keys, the records stay in their order of arrival, and nothing is merged. A report that is
// saved with its records contains the same batches, each compressed separately, so that one can be read
// without the others.
//
// What must always hold:
// - Sorting moves a record only within its batch, and doesn't move its long texts, memos and blobs. The
//   sequence number that the record got on arrival therefore still finds them.
// - Both images of a record (rows/layout/record_image.h) have the same address, each in its own store of
//   batches.
// - Records with equal keys stay in their order of arrival.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "platform/base/counted.h"
#include "rows/layout/sort_keys.h"
#include "saved/batches/batch_basics.h"

namespace varnock {

class BatchPacker;
class CArchive;
class DSRecordValueBuffer;
class DSReportContext;
class DSStatusSink;
class MemoValueStore;
class RecordBatchStore;
class SRBurstingIndexSet;
class SavedRecordStreams;
struct SavedRecordsDirectory;

enum class StoreMode : WORD {
    sortedInBatches = 0,  // each batch is sorted by the keys; a view merges the batches
    arrivalOrder = 1      // the records need no sorting
};

// Which parts of a record to read. `database` and `formula` include long texts, but not memos.
struct RecordParts {
    bool database = true;
    bool formula = true;
    bool memos = false;
};

// The sort order of the records in one batch.
struct BatchOrder {
    // Entry i is the index of the record at position i.
    std::vector<WORD> order;
    // Marks, by index, the records with the same keys as the previous record in this order.
    BatchBits duplicates;
};

// Successive records, from one batch or from a run of batches, with what is known about their order.
struct DSDataViewBlock {
    DWORD firstRecord = 0;
    WORD recordCount = 0;
    // Entry i is the index of the record at position i. Empty if the records are stored in order.
    std::vector<WORD> indexMap;
    // Marks, by index, the records with the same keys as the previous record in this order. Empty if this
    // isn't known.
    BatchBits duplicates;

    WORD recordAt(WORD position) const noexcept { return indexMap.empty() ? position : indexMap[position]; }
};

// Reference-counted, because data sources that show the same data share it. Not thread-safe, but it has a
// thread of its own that sorts and writes full batches. Records are numbered by their position in the
// batches. In sorted batches this isn't the order of arrival.
class SRSavedRecords final : public Counted<SRSavedRecords> {
public:
    static constexpr DWORD batchCapacity = 1000;

    // Creates an empty object, which is then filled with records of this layout or loaded.
    SRSavedRecords(DSReportContext& context, RecordLayoutPtr layout,
                   StoreMode mode = StoreMode::sortedInBatches);
    ~SRSavedRecords();

    DSReportContext& context() const noexcept { return *context_; }
    const RecordLayout& layout() const noexcept { return *layout_; }
    // Sets a new record layout, but doesn't change the stored records. If records have another length in the
    // new layout, reading fails until `reset` or `resetFormulaLayout` is called.
    void setRecordLayout(RecordLayoutPtr layout);
    // Sets the sink that receives the progress of loading and saving.
    void setProgressSink(DSStatusSink* sink);
    DSStatusSink* progressSink() const noexcept { return sink_.get(); }

    StoreMode storeMode() const noexcept { return mode_; }
    void setStoreMode(StoreMode mode) noexcept { mode_ = mode; }
    const DSKeyList& keys() const noexcept { return keys_; }
    // Sets the sort keys for new records. With `chooseMode`, also sets the mode: sorted if there are keys,
    // otherwise in order of arrival.
    void setModeAndKeys(const DSKeyList& keys, bool chooseMode);
    // Whether the records were already sorted when they were added, so that the database's own order isn't
    // known.
    bool cameSorted() const noexcept { return cameSorted_; }
    void setCameSorted(bool cameSorted) noexcept { cameSorted_ = cameSorted; }

    // --- Resetting.
    // Deletes all records. `batchBytes` limits the size of a batch; 0 means the usual size.
    void reset(RecordLayoutPtr layout, StoreMode mode, DWORD batchBytes = 0);
    // Deletes only the formula values. New ones are added by `appendFormulaRecord`.
    void resetFormulaLayout(RecordLayoutPtr layout);

    // --- Writing.
    // Adds a copy of the record, with the number of records so far as its sequence number. The record's memos
    // must already have been read.
    ErrorNumber addRecord(const DSRecordValueBuffer& record, bool keepSorted = true);
    ErrorNumber finishWriting();
    // Adds the formula values of the next record. Called once for each record, in the order of their numbers.
    ErrorNumber appendFormulaRecord(const DSRecordValueBuffer& record);
    ErrorNumber finishFormulaWriting();
    bool isFinished() const noexcept { return finished_; }

    // --- Reading, also while records are added.
    DWORD recordCount() const noexcept { return recordCount_; }
    // Returns the number of closed batches. After `finishWriting`, all batches are closed.
    WORD getBatchCount() const noexcept;
    DWORD getBatchRecordCount(WORD batch) const noexcept;
    RecordAddress locateRecord(DWORD number) const noexcept;
    std::optional<DWORD> recordNumberAt(RecordAddress address) const noexcept;
    // Reads the wanted parts into `record`, which must be empty (see `forgetRecord` and `beginRecord`), and
    // calls its `setImagesLoaded`. Fails if there is no such record.
    ErrorNumber fetchRecord(DWORD number, DSRecordValueBuffer& record, RecordParts parts = {}) {
        return fetchRecordAt(locateRecord(number), record, parts);
    }
    ErrorNumber fetchRecordAt(RecordAddress address, DSRecordValueBuffer& record, RecordParts parts = {});
    // Load all memos and blobs, or the memo, blob or long text of one field. The sequence number in the
    // buffer's database image says which record is meant.
    ErrorNumber loadMemoValues(DSRecordValueBuffer& record);
    ErrorNumber loadLongValue(DSRecordValueBuffer& record, const FieldSlot& slot);
    // Prefetches a record into the processor's cache.
    void touchRecord(RecordAddress address) const noexcept;
    void clearBatchCaches() noexcept;
    std::size_t getMemoryUse() const noexcept;

    // --- For views.
    // Marks, by index, the batch's records with the same keys as the previous record. Empty if this isn't
    // known.
    std::span<const BYTE> duplicateFlags(WORD batch) const noexcept;
    // The order of all records by their keys, in runs of many batches, so that fewer orders must be merged.
    // `sortedRuns` returns null if it isn't known for all records.
    using SortedRuns = std::vector<DSDataViewBlock>;
    std::shared_ptr<const SortedRuns> sortedRuns() const noexcept;
    bool fitsKeys(const DSKeyList& keys) const noexcept;
    // Appends the record's sort key, which `maker` makes, to `key`. Requires `fitsKeys(keys)`.
    ErrorNumber readSortKey(RecordAddress address, const DSKeyList& keys, SortKeyMaker& maker,
                            std::vector<BYTE>& key);
    // Finds the order of a batch's records by keys other than those it is stored by. Records with equal keys
    // stay in their order of arrival.
    ErrorNumber sortBatch(WORD batch, const DSKeyList& keys, SortKeyMaker& maker, BatchOrder& order);
    ErrorNumber findArrivalOrder(WORD batch, BatchOrder& order);
    // Whether the order of all records is stored, as in older files. `lookupIndex` reads it.
    bool hasRecordIndex() const noexcept { return recordIndex_ != nullptr; }
    ErrorNumber lookupIndex(DWORD position, RecordAddress& address);
    // Records the error of a failed read. If a file's records are lost, the message says what the user can
    // do.
    ErrorNumber failToRead(ErrorNumber failed, ErrorNumber error) const;
    void resetIndexStore();
    SRBurstingIndexSet& burstingIndexes() const noexcept { return *bursting_; }

    // --- In the report's file.
    ErrorNumber verifyStores() const;
    // Saves the records. Until the document continues with the saved file, this object still reads the old
    // streams.
    ErrorNumber store(TslvStream& stream);
    // Loads the directory of the records into a new object, but no records yet. `format` is the format of the
    // document's saved data.
    ErrorNumber load(TslvStream& stream, WORD format);
    // Loads records from the oldest files. Leaves `records` unchanged if the archive has none.
    static ErrorNumber loadFromArchive(CArchive& archive, DSReportContext& context, RecordLayoutPtr layout,
                                       CountedPtr<SRSavedRecords>& records);
    // False after `load` until `loadSavedData` has checked the records against the layout.
    bool isLoaded() const noexcept { return !awaitsLoading_; }
    // Whether the records are from an older file and haven't been expanded yet. Such files store them in one
    // piece, which is expanded on first use. If this fails, for instance because the key to decipher them
    // isn't set, it can be tried again.
    bool awaitsExpansion() const noexcept { return older_ != nullptr; }
    ErrorNumber expandOlderData();
    // Checks the loaded records against the layout. Sets `formulasInvalid` if the formula values don't match
    // the records and must be evaluated again.
    ErrorNumber loadSavedData(bool& formulasInvalid);
    // Releases the streams in the report's file. With `bringIn`, first moves the records out of the file;
    // otherwise, they are lost.
    ErrorNumber discardAllStreams(bool bringIn);

private:
    class StoredKeyReader;

    void createStores(DWORD databaseSize, DWORD formulaSize, WORD memoCount, DWORD batchBytes);
    void createBatchStores(DWORD databaseSize, DWORD formulaSize, WORD memoCount, DWORD batchBytes);
    void createFormulaStore(DWORD size, DWORD batchBytes);
    void createIndexStore(const SavedRecordsDirectory& directory);
    void dropUnfitIndex();
    std::unique_ptr<MemoValueStore> createMemoStore(WORD count) const;
    RecordBatchStore* storeOf(RecordArea area) const noexcept;
    bool fitsLayout(RecordArea area) const noexcept;

    void forgetOrder();
    BatchPacker& packer();
    void endPacker();
    ErrorNumber appendImage(RecordArea area, const DSRecordValueBuffer& record);
    ErrorNumber closeBatches(bool withDatabase, bool isLast);
    ErrorNumber failWriting(ErrorNumber number, ErrorNumber cause);
    ErrorNumber finishStores(bool withDatabase);

    ErrorNumber awaitFinalOrder(WORD batch);
    ErrorNumber readImage(RecordArea area, RecordAddress address, std::span<BYTE> image);
    ErrorNumber fetchImage(RecordArea area, RecordAddress address, DSRecordValueBuffer& record);
    ErrorNumber readLongText(WORD batch, const ValueSlot& slot, DSRecordValueBuffer& record);

    // Describes the streams in the current file, which a save can leave as they are. Returns false if the
    // save must write the records.
    bool keepStreams(SavedRecordsDirectory& directory) const;
    ErrorNumber storeStreams(SavedRecordsDirectory& directory);
    void adoptStreams(const SavedRecordsDirectory& directory);
    ErrorNumber applyDirectory(const SavedRecordsDirectory& directory);
    ErrorNumber buildBatches(const SavedRecordsDirectory& directory);
    ErrorNumber loadOlderStreams(const SavedRecordsDirectory& directory);
    ErrorNumber loadOlderMemoData(const SavedRecordsDirectory& directory);
    // Returns why the formula values don't match the records, or an empty text if they do.
    TextView findFormulaMismatch() const;

    CountedPtr<DSReportContext> context_;
    RecordLayoutPtr layout_;
    CountedPtr<DSStatusSink> sink_;
    StoreMode mode_;
    DSKeyList keys_;
    bool cameSorted_ = false;
    DWORD recordCount_ = 0;
    bool finished_ = false;
    // The error after which nothing more can be written.
    ErrorNumber failure_;
    // Whether the current batch must be sorted, and the record count when it was last sorted for a reader.
    bool needsSorting_ = false;
    DWORD sortedCount_ = 0;
    bool awaitsLoading_ = false;
    // If true, record images may be damaged, so their texts are checked.
    bool comesFromFile_ = false;
    // Loaded and saved unchanged, for older programs.
    std::array<WORD, 2> reservedWords_{};

    std::unique_ptr<SavedRecordsDirectory> older_;
    std::unique_ptr<SavedRecordStreams> streams_;
    std::unique_ptr<RecordBatchStore> database_;
    std::unique_ptr<RecordBatchStore> formula_;
    std::unique_ptr<RecordBatchStore> recordIndex_;
    std::unique_ptr<MemoValueStore> memos_;
    std::unique_ptr<SRBurstingIndexSet> bursting_;
    std::vector<BatchBits> duplicateFlags_;
    std::shared_ptr<SortedRuns> sortedRuns_;
    std::unique_ptr<StoredKeyReader> keyReader_;
    // Declared last, so that its thread stops before the other members are destroyed.
    std::unique_ptr<BatchPacker> packer_;
};

namespace savedErrors {
inline constexpr ErrorNumber addingRecord{29636};
inline constexpr ErrorNumber addingFormulas{29637};
inline constexpr ErrorNumber finishing{29639};
inline constexpr ErrorNumber locating{29642};
inline constexpr ErrorNumber readingRecord{29643};
inline constexpr ErrorNumber readingFormulas{29644};
inline constexpr ErrorNumber unsoundRecords{29645};
inline constexpr ErrorNumber unsoundMemos{29647};
inline constexpr ErrorNumber appendingFormulas{29663};
inline constexpr ErrorNumber sorting{29666};
}  // namespace savedErrors

}  // namespace varnock
