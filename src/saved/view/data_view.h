// The view of a data source's saved records: in print order, and without the records that its selection
// rejects. A view doesn't copy records, but needs a bit for each record and four bytes for each position
// requested so far.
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

    // Sets the records to show, or null for none. Resets the view if they differ from the current ones. Until
    // `buildBlocks` is called, the view shows the records in their stored order, even while more are added.
    void setSavedRecords(SRSavedRecords* records);
    // Drops blocks, filter and order. Must also be called after the records themselves are reset.
    void reset();
    // Creates a block for each batch. Does nothing before the records are finished, or if there are blocks
    // already.
    void buildBlocks();

    // --- Order.
    // Sets the sort keys. If the batches are stored in this order, they are merged as positions are
    // requested. For other keys, callers must call `clearSortIndex`, and then `loadBlockIndex` for each
    // batch.
    void setKeyList(const DSKeyList& keys);
    void clearSortIndex();
    ErrorNumber loadBlockIndex(WORD batch);
    // Releases the memory that sorting needed. Called after the last batch.
    void finishSorting() noexcept;
    // Whether batches have been sorted by `loadBlockIndex`, merging has begun, or the order was loaded from a
    // file.
    bool hasSortOrder() const noexcept;
    // Whether positions follow the order of the record numbers.
    bool isInStoredOrder() const noexcept;
    bool isSortIndexComplete() const noexcept;

    // --- Selection. Without a filter, all records are selected. A new filter selects none.
    bool hasRecordFilter() const noexcept { return filter_ != nullptr; }
    void createRecordFilter();
    void clearRecordFilter();
    // Select or deselect a record. They create the filter if there is none.
    void selectRecord(DWORD number) { selectRecordAt(findBlockForPosition(number)); }
    void selectRecordAt(RecordAddress address);
    void deselectRecordAt(RecordAddress address);
    // Sets the bits of a batch's selected records in `mask`, which is initially clear. See
    // `SRBurstingSelectionTree::getBatchRecordMask`.
    using BatchMasks = std::function<ErrorNumber(WORD batch, DWORD recordCount, std::span<BYTE> mask)>;
    ErrorNumber applyBlockSelections(const BatchMasks& masks);
    bool isRecordSelected(DWORD number) const noexcept { return isSelectedAt(findBlockForPosition(number)); }
    bool isSelectedAt(RecordAddress address) const noexcept;
    RecordAddress findBlockForPosition(DWORD number) const noexcept;

    // --- Reading. Fails if the position isn't less than the record count.
    DWORD getRecordCount() const noexcept;
    ErrorNumber readRecord(DWORD position, DSRecordValueBuffer& record, RecordParts parts = {});
    ErrorNumber mapViewPosition(DWORD position, DWORD& recordNumber);
    void freeBatchCaches() noexcept;

    // --- In the report's file.
    ErrorNumber store(TslvStream& stream);
    // Loads the view. If there are saved records, they must be set first. Fails with recordNotFound if the
    // stream contains no view.
    ErrorNumber load(TslvStream& stream);
    // Whether the filter has been lost, so that the records must be selected again: `loseRecordFilter` was
    // called, or the file's filter can't be read or was lost before the save.
    bool lostRecordFilter() const noexcept { return lostFilter_; }
    void loseRecordFilter();
    // Whether the order and filter in the file have been read. In older files, they can be read only after
    // the records are loaded: callers then call `openStoredParts`.
    bool areStoredPartsOpened() const noexcept { return !awaitsOpening_; }
    ErrorNumber openStoredParts();
    // Releases the streams in the report's file. With `bringIn`, first reads the stored order; otherwise, the
    // order is merged again when needed.
    ErrorNumber refresh(bool bringIn);

private:
    struct Streams;

    Streams& streams();
    ErrorNumber findAddress(DWORD position, RecordAddress& address);
    bool needsSortIndex() const noexcept;
    ErrorNumber appendToSortIndex(RecordAddress address);
    ErrorNumber mergeNext(RecordAddress& address);
    ErrorNumber mergeUpTo(DWORD position);
    void createSortIndex();
    void dropSortIndex();
    DSDataViewRecordFilter& filterToChange();
    ErrorNumber buildSortIndexFromRecords();

    ErrorNumber writeSortIndex(DataViewDirectory& directory);
    ErrorNumber writeRecordFilter(DataViewDirectory& directory);
    ErrorNumber applyDirectory(const DataViewDirectory& directory);
    ErrorNumber readRecordFilter(const DataViewDirectory& directory);
    bool blocksFitRecords() const noexcept;

    CountedPtr<SRSavedRecords> records_;
    // The keys of the records, unless `setKeyList` has set others.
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
    // The address of the record at each position, as far as the records have been merged.
    std::unique_ptr<RecordBatchStore> sortIndex_;
    // If set, these runs are merged instead of the blocks.
    std::shared_ptr<const SRSavedRecords::SortedRuns> runs_;
    std::unique_ptr<BatchMerge> merge_;
    std::unique_ptr<SortKeyMaker> keyMaker_;
};

}  // namespace varnock
