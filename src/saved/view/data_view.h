// A data source's saved records in the order in which they are printed, without those that it doesn't select.
// No record is copied: a view has a bit for each, and four bytes for each position that was asked for.
#pragma once

#include <functional>

#include "saved/saved_records/saved_records.h"

namespace varnock {

class BatchMerge;
class DSDataViewRecordFilter;
struct DataViewDirectory;

class DSDataView final : public Counted<DSDataView> {
public:
    DSDataView();
    ~DSDataView();
    DSDataView(const DSDataView&) = delete;
    DSDataView& operator=(const DSDataView&) = delete;

    // The records that it shows, or none. Other ones than before reset the view. Until its blocks are built
    // it shows them as they stand, also while more are added.
    void setSavedRecords(SRSavedRecords* records);
    // Forgets blocks, filter and order; also for records that were reset.
    void reset();
    // Only once the records are finished, and only once between resets.
    void buildBlocks();

    // --- Order. Batches that were stored under these keys need nothing more: they are merged as far as
    // positions are asked for. For other keys: `clearSortIndex`, then `loadBlockIndex` for each batch.
    void setKeyList(const DSKeyList& keys);
    void clearSortIndex();
    ErrorNumber loadBlockIndex(WORD batch);
    // After the last batch: frees what sorting needed.
    void finishSorting() noexcept;
    // Batches were sorted anew, or a merge has begun.
    bool hasSortOrder() const noexcept;
    // Positions go through the records in the order of their numbers.
    bool isInStoredOrder() const noexcept;
    bool isSortIndexComplete() const noexcept;

    // --- Selection. Without a filter all records are selected; a new one selects none.
    bool hasRecordFilter() const noexcept { return filter_ != nullptr; }
    void createRecordFilter();
    void clearRecordFilter();
    // These make the filter when there is none.
    void selectRecord(DWORD number) { selectRecordAt(findBlockForPosition(number)); }
    void selectRecordAt(BatchPlace place);
    void deselectRecordAt(BatchPlace place);
    // Fills each batch's bits, which are clear before: see `SRBurstingSelectionTree::getBatchRecordMask`.
    using BatchMasks = std::function<ErrorNumber(WORD batch, DWORD recordCount, std::span<BYTE> mask)>;
    ErrorNumber applyBlockSelections(const BatchMasks& masks);
    bool isRecordSelected(DWORD number) const noexcept { return isSelectedAt(findBlockForPosition(number)); }
    bool isSelectedAt(BatchPlace place) const noexcept;
    BatchPlace findBlockForPosition(DWORD number) const noexcept;

    // --- Reading. A position at or beyond the count is an error.
    DWORD getRecordCount() const noexcept;
    ErrorNumber readRecord(DWORD position, DSRecordValueBuffer& record, RecordParts parts = {});
    ErrorNumber mapViewPosition(DWORD position, DWORD& recordNumber);
    void freeBatchCaches() noexcept;

    // --- In the report's file. The saved records must be set first, where there are any. A stream without
    // the view's record answers recordNotFound.
    ErrorNumber store(TslvStream& stream);
    ErrorNumber load(TslvStream& stream);
    // Which records are selected isn't known: they must be selected again. So it is where the file's filter
    // can't be read, or was lost before the save.
    bool lostRecordFilter() const noexcept { return lostFilter_; }
    void loseRecordFilter();
    // Older files hold their records in one piece, and the order with them: `openStoredParts` follows when
    // they are loaded.
    bool areStoredPartsOpened() const noexcept { return !awaitsOpening_; }
    ErrorNumber openStoredParts();
    // Lets go of the file. `bringIn` reads the stored order first; else it is merged again when it is next
    // needed.
    ErrorNumber refresh(bool bringIn);

private:
    struct Streams;

    Streams& streams();
    ErrorNumber findPlace(DWORD position, BatchPlace& place);
    bool needsSortIndex() const noexcept;
    ErrorNumber appendToSortIndex(BatchPlace place);
    ErrorNumber mergeNext(BatchPlace& place);
    ErrorNumber mergeUpTo(DWORD position);
    void createSortIndex();
    void dropSortIndex();
    DSDataViewRecordFilter& filterToChange();
    ErrorNumber buildSortIndexFromRecords();

    ErrorNumber writeSortIndex(DataViewDirectory& directory);
    ErrorNumber writeRecordFilter(DataViewDirectory& directory);
    ErrorNumber takeDirectory(const DataViewDirectory& directory);
    ErrorNumber readRecordFilter(const DataViewDirectory& directory);
    bool blocksFitRecords() const noexcept;

    CountedPtr<SRSavedRecords> records_;
    // Those of the records, unless it was given its own.
    DSKeyList keys_;
    bool hasOwnKeys_ = false;
    std::vector<DSDataViewBlock> blocks_;
    bool blocksMade_ = false;
    bool hasIndexMaps_ = false;
    bool awaitsOpening_ = false;
    bool lostFilter_ = false;
    std::shared_ptr<const DataViewDirectory> unopened_;
    std::unique_ptr<Streams> streams_;
    std::unique_ptr<DSDataViewRecordFilter> filter_;
    // The place of each position's record, as far as the merge has come.
    std::unique_ptr<RecordBatchStore> sortIndex_;
    // What is merged in place of the blocks.
    std::shared_ptr<const SRSavedRecords::SortedRuns> runs_;
    std::unique_ptr<BatchMerge> merge_;
    std::unique_ptr<SortKeyMaker> keyMaker_;
};

}  // namespace varnock
