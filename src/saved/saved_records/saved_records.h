// The records that a data source kept of its last run, so that the report can be sorted, formatted and shown
// again without the database. Any number of them fit: only a few batches are in memory.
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
    sortedInBatches = 0,  // each batch is in the order of the keys; a view merges them
    arrivalOrder = 1      // the records need no sorting
};

// What is wanted of a record. Long texts come with their image.
struct RecordParts {
    bool database = true;
    bool formula = true;
    bool memos = false;
};

// The order of one batch's records under some keys.
struct BatchOrder {
    // Entry i is the record that comes i-th.
    std::vector<WORD> order;
    // By record: its keys are those of the one that comes before it.
    BatchBits duplicates;
};

// Records in a row, of one batch or of a run of them, and what is known of their order.
struct DSDataViewBlock {
    DWORD firstRecord = 0;
    WORD recordCount = 0;
    // Entry i is the record that comes i-th; empty when they stand in order.
    std::vector<WORD> indexMap;
    // By record: its keys are those of the one that comes before it. Empty where that isn't known.
    BatchBits duplicates;

    WORD recordAt(WORD position) const noexcept { return indexMap.empty() ? position : indexMap[position]; }
};

// Counted: data sources that show the same data share it. For one thread at a time; full batches are sorted
// and written by a thread of its own. Records are numbered as they stand in the batches, which for sorted
// batches is not the order in which they came.
class SRSavedRecords final : public Counted<SRSavedRecords> {
public:
    static constexpr DWORD batchCapacity = 1000;

    // Empty, for records of this layout, or to be loaded.
    SRSavedRecords(DSReportContext& context, RecordLayoutPtr layout,
                   StoreMode mode = StoreMode::sortedInBatches);
    ~SRSavedRecords();

    DSReportContext& context() const noexcept { return *context_; }
    const RecordLayout& layout() const noexcept { return *layout_; }
    // That of a new analysis. What is stored stays, and is read only by a layout with images of its lengths:
    // otherwise `reset` or `resetFormulaLayout` must follow.
    void setRecordLayout(RecordLayoutPtr layout);
    // Learns how far loading and saving have come.
    void setProgressSink(DSStatusSink* sink);
    DSStatusSink* progressSink() const noexcept { return sink_.get(); }

    StoreMode storeMode() const noexcept { return mode_; }
    void setStoreMode(StoreMode mode) noexcept { mode_ = mode; }
    const DSKeyList& keys() const noexcept { return keys_; }
    // For records to come. `chooseMode`: sorted when there are keys, otherwise in their order of arrival.
    void setModeAndKeys(const DSKeyList& keys, bool chooseMode);
    // Somebody had sorted them when they came, so nothing tells the database's own order.
    bool cameSorted() const noexcept { return cameSorted_; }
    void setCameSorted(bool cameSorted) noexcept { cameSorted_ = cameSorted; }

    // --- Starting again. `batchBytes` bounds a batch; 0 for the usual size.
    void reset(RecordLayoutPtr layout, StoreMode mode, DWORD batchBytes = 0);
    // Only the formula images go. `appendFormulaRecord` brings new ones.
    void resetFormulaLayout(RecordLayoutPtr layout);

    // --- Writing. The copy gets the record count so far as its sequence number. Memos are taken from the
    // buffer as they are, so they must have been read.
    ErrorNumber addRecord(const DSRecordValueBuffer& record, bool keepSorted = true);
    ErrorNumber finishWriting();
    // Called once for each record, in the order of their numbers.
    ErrorNumber appendFormulaRecord(const DSRecordValueBuffer& record);
    ErrorNumber finishFormulaWriting();
    bool isFinished() const noexcept { return finished_; }

    // --- Reading, also while records are added.
    DWORD recordCount() const noexcept { return recordCount_; }
    // Of the closed batches; after `finishWriting` these are all.
    WORD getBatchCount() const noexcept;
    DWORD getBatchRecordCount(WORD batch) const noexcept;
    BatchPlace locateRecord(DWORD number) const noexcept;
    std::optional<DWORD> recordNumberAt(BatchPlace place) const noexcept;
    // Writes the wanted images into a buffer that holds no record (`forgetRecord`, `beginRecord`), and calls
    // its `setImagesLoaded`. A record that isn't there is an error.
    ErrorNumber fetchRecord(DWORD number, DSRecordValueBuffer& record, RecordParts parts = {}) {
        return fetchRecordAt(locateRecord(number), record, parts);
    }
    ErrorNumber fetchRecordAt(BatchPlace place, DSRecordValueBuffer& record, RecordParts parts = {});
    // These find the values by the sequence number in the buffer's database image: all memos and blobs, or
    // the memo, blob or long text of one field.
    ErrorNumber loadMemoValues(DSRecordValueBuffer& record);
    ErrorNumber loadLongValue(DSRecordValueBuffer& record, const FieldPlace& place);
    // For a record that will be read soon.
    void touchRecord(BatchPlace place) const noexcept;
    void clearBatchCaches() noexcept;
    std::size_t getMemoryUse() const noexcept;

    // --- For views.
    // Empty where they aren't known.
    std::span<const BYTE> duplicateFlags(WORD batch) const noexcept;
    // All records in the order of their keys, as runs of many batches, which leave less to merge; or none.
    using SortedRuns = std::vector<DSDataViewBlock>;
    std::shared_ptr<const SortedRuns> sortedRuns() const noexcept;
    bool fitsKeys(const DSKeyList& keys) const noexcept;
    // Appends the record's keys, as `maker` makes them. `keys` must fit the images.
    ErrorNumber readSortKey(BatchPlace place, const DSKeyList& keys, SortKeyMaker& maker,
                            std::vector<BYTE>& key);
    // By other keys than those it was stored under. Records with equal keys stay in their order of arrival.
    ErrorNumber sortBatch(WORD batch, const DSKeyList& keys, SortKeyMaker& maker, BatchOrder& order);
    ErrorNumber findArrivalOrder(WORD batch, BatchOrder& order);
    // Older files hold the order of all records themselves.
    bool hasRecordIndex() const noexcept { return recordIndex_ != nullptr; }
    ErrorNumber lookupIndex(DWORD position, BatchPlace& place);
    // Says what to do about records that a file has lost.
    ErrorNumber failToRead(ErrorNumber failed, ErrorNumber error) const;
    void resetIndexStore();
    SRBurstingIndexSet& burstingIndexes() const noexcept { return *bursting_; }

    // --- In the report's file. The streams are written with `store`; this object goes on with them only when
    // the document keeps that save.
    ErrorNumber verifyStores() const;
    ErrorNumber store(TslvStream& stream);
    // Into a new object. `format` is that of the document's saved data. No record is read yet.
    ErrorNumber load(TslvStream& stream, WORD format);
    // The oldest files. `records` stays as it is when the archive has none.
    static ErrorNumber loadFromArchive(CArchive& archive, DSReportContext& context, RecordLayoutPtr layout,
                                       CountedPtr<SRSavedRecords>& records);
    // False between a load and `loadSavedData`, which checks the records against the layout.
    bool isLoaded() const noexcept { return !awaitsLoading_; }
    // Older files hold their records in one piece, which is expanded on first use. When that fails, as
    // without their key, it may be tried again.
    bool awaitsExpansion() const noexcept { return older_ != nullptr; }
    ErrorNumber expandOlderData();
    // `formulasInvalid`: the formula images don't go with the records, and must be evaluated again.
    ErrorNumber loadSavedData(bool& formulasInvalid);
    // Lets go of the file. `bringIn` reads the stored records first; else they are gone.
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
    ErrorNumber readImage(RecordArea area, BatchPlace place, std::span<BYTE> image);
    ErrorNumber fetchImage(RecordArea area, BatchPlace place, DSRecordValueBuffer& record);
    ErrorNumber readLongText(WORD batch, const ValuePlace& place, DSRecordValueBuffer& record);

    // False when the save must write them.
    bool keepStreams(SavedRecordsDirectory& directory) const;
    ErrorNumber storeStreams(SavedRecordsDirectory& directory);
    void adoptStreams(const SavedRecordsDirectory& directory);
    ErrorNumber takeDirectory(const SavedRecordsDirectory& directory);
    ErrorNumber buildBatches(const SavedRecordsDirectory& directory);
    ErrorNumber loadOlderStreams(const SavedRecordsDirectory& directory);
    ErrorNumber loadOlderMemoData(const SavedRecordsDirectory& directory);
    // Why the formula images don't go with the records; empty when they do.
    TextView findFormulaMismatch() const;

    CountedPtr<DSReportContext> context_;
    RecordLayoutPtr layout_;
    CountedPtr<DSStatusSink> sink_;
    StoreMode mode_;
    DSKeyList keys_;
    bool cameSorted_ = false;
    DWORD recordCount_ = 0;
    bool finished_ = false;
    // Why no more can be written.
    ErrorNumber failure_;
    // The batch that is being filled is to be sorted; and the record count at which a reader last had that
    // done.
    bool needsSorting_ = false;
    DWORD sortedCount_ = 0;
    bool awaitsLoading_ = false;
    // Then nothing in an image is trusted.
    bool comesFromFile_ = false;
    // Kept for older readers.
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
    // Last, since its thread works on the others.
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
