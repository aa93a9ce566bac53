#include "saved/view/data_view.h"

#include <algorithm>
#include <array>

#include "foundation/errors/error_chain.h"
#include "saved/batches/batch_store.h"
#include "saved/view/batch_merge.h"
#include "saved/view/record_filter.h"
#include "saved/view/view_streams.h"

namespace varnock {

namespace {

constexpr BatchShape sortIndexShape{
    .kind = StoreKind::sortIndex, .recordSize = sizeof(DWORD), .capacity = 16000};
static_assert(bytesForBits(SRSavedRecords::batchCapacity) <= DSDataViewRecordFilter::rowBytes);

}  // namespace

DSDataView::DSDataView() = default;
DSDataView::~DSDataView() = default;

DSDataView::Streams& DSDataView::streams() {
    if (!streams_) streams_ = std::make_unique<Streams>(records_->context());
    return *streams_;
}

void DSDataView::setSavedRecords(SRSavedRecords* records) {
    if (records_ == records) return;
    reset();
    records_ = records;
}

void DSDataView::reset() {
    clearRecordFilter();
    clearSortIndex();
    blocks_.clear();
    unopened_.reset();
    streams_.reset();
    blocksMade_ = awaitsOpening_ = lostFilter_ = false;
}

void DSDataView::buildBlocks() {
    if (blocksMade_ || !records_ || !records_->isFinished()) return;
    if (!hasOwnKeys_) keys_ = records_->keys();
    // Uses the marks of equal keys only if the view has the records' own keys, for which they were made.
    const bool hasSameKeys = keys_.isEqual(records_->keys());
    blocks_.clear();
    DWORD firstRecord = 0;
    for (WORD batch = 0; batch < records_->getBatchCount(); ++batch) {
        DSDataViewBlock& block = blocks_.emplace_back();
        block.firstRecord = firstRecord;
        block.recordCount = static_cast<WORD>(records_->getBatchRecordCount(batch));
        const std::span<const BYTE> duplicates = records_->duplicateFlags(batch);
        if (hasSameKeys) block.duplicates.assign(duplicates.begin(), duplicates.end());
        firstRecord += block.recordCount;
    }
    blocksMade_ = true;
}

// --- Order

void DSDataView::setKeyList(const DSKeyList& keys) {
    if (!keys.isEqual(keys_)) {
        if (merge_) dropSortIndex();
        keyMaker_.reset();
    }
    keys_ = keys;
    hasOwnKeys_ = true;
}

void DSDataView::createSortIndex() {
    sortIndex_ = std::make_unique<RecordBatchStore>(streams().spilled, sortIndexShape,
                                                    RecordBatchStore::Sources{&streams().sortIndex});
}

void DSDataView::dropSortIndex() {
    merge_.reset();
    runs_.reset();
    if (!sortIndex_) return;
    sortIndex_.reset();
    streams_->sortIndexAdoption.cancel();
    streams_->sortIndex.discard();
    streams_->spilled.clear();
}

void DSDataView::clearSortIndex() {
    dropSortIndex();
    keyMaker_.reset();
    for (DSDataViewBlock& block : blocks_) block = {block.firstRecord, block.recordCount, {}, {}};
    hasIndexMaps_ = false;
}

ErrorNumber DSDataView::loadBlockIndex(WORD batch) {
    buildBlocks();
    if (batch >= blocks_.size()) return setError(savedErrors::sorting, batchErrors::outOfRange);
    dropSortIndex();
    if (!keyMaker_) keyMaker_ = std::make_unique<SortKeyMaker>(keys_);
    BatchOrder sorted;
    if (ErrorNumber error = records_->sortBatch(batch, keys_, *keyMaker_, sorted)) return error;
    blocks_[batch].indexMap = std::move(sorted.order);
    blocks_[batch].duplicates = std::move(sorted.duplicates);
    hasIndexMaps_ = true;
    return errors::none;
}

void DSDataView::finishSorting() noexcept {
    keyMaker_.reset();
}

bool DSDataView::hasSortOrder() const noexcept {
    return sortIndex_ || hasIndexMaps_;
}

bool DSDataView::isInStoredOrder() const noexcept {
    return !records_ ||
           (!hasSortOrder() && (records_->storeMode() == StoreMode::arrivalOrder || keys_.empty()));
}

bool DSDataView::needsSortIndex() const noexcept {
    return sortIndex_ ||
           (!isInStoredOrder() && blocksMade_ && (blocks_.size() > 1 || (filter_ && hasIndexMaps_)));
}

bool DSDataView::isSortIndexComplete() const noexcept {
    if (sortIndex_) return sortIndex_->recordCount() == getRecordCount();
    return blocks_.size() == 1 && !filter_ && hasIndexMaps_;
}

ErrorNumber DSDataView::appendToSortIndex(RecordAddress address) {
    BYTE entry[sizeof(DWORD)];
    storeLittle(entry, DWORD{address.batch} << 16 | address.index);
    if (ErrorNumber error = sortIndex_->addRecord(entry)) return error;
    return isSortIndexComplete() ? sortIndex_->finish() : errors::none;
}

ErrorNumber DSDataView::mergeNext(RecordAddress& address) {
    ErrorNumber error = merge_ ? merge_->next(address) : setError(batchErrors::outOfRange);
    if (!error) error = appendToSortIndex(address);
    if (error) dropSortIndex();
    return error;
}

ErrorNumber DSDataView::mergeUpTo(DWORD position) {
    if (!sortIndex_) {
        createSortIndex();
        if (!hasIndexMaps_ && keys_.isEqual(records_->keys())) runs_ = records_->sortedRuns();
        merge_ = std::make_unique<BatchMerge>(*records_, runs_ ? *runs_ : blocks_, filter_.get(), keys_);
    }
    if (sortIndex_->recordCount() > position) return errors::none;
    std::array<RecordAddress, 32> comingUp;
    while (sortIndex_->recordCount() <= position) {
        if (ErrorNumber error = mergeNext(comingUp[0])) return error;
    }
    // Loads several records at once into the processor's cache. They are far apart in memory, and loading
    // them together takes no longer than loading one.
    std::size_t count = 1;
    while (count < comingUp.size() && !isSortIndexComplete() && merge_->hasSameKeyNext()) {
        if (ErrorNumber error = mergeNext(comingUp[count++])) return error;
    }
    for (const RecordAddress address : std::span(comingUp).first(count)) records_->touchRecord(address);
    if (!isSortIndexComplete()) return errors::none;
    merge_.reset();
    runs_.reset();
    return errors::none;
}

ErrorNumber DSDataView::buildSortIndexFromRecords() {
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        createSortIndex();
        for (DWORD position = 0; position < records_->recordCount(); ++position) {
            RecordAddress address;
            if (ErrorNumber failed = records_->lookupIndex(position, address)) return failed;
            if (ErrorNumber failed = appendToSortIndex(address)) return failed;
        }
        return errors::none;
    });
    if (error)
        dropSortIndex();
    else
        records_->resetIndexStore();
    return error;
}

// --- Selection

DSDataViewRecordFilter& DSDataView::filterToChange() {
    dropSortIndex();
    if (streams_) {
        streams_->filterAdoption.cancel();
        if (streams_->filter.isStored()) streams_->filter.discard();
    }
    if (!filter_) filter_ = std::make_unique<DSDataViewRecordFilter>();
    return *filter_;
}

void DSDataView::createRecordFilter() {
    if (!filter_) filterToChange();
}

void DSDataView::loseRecordFilter() {
    clearRecordFilter();
    lostFilter_ = true;
}

void DSDataView::clearRecordFilter() {
    lostFilter_ = false;
    if (!filter_) return;
    filterToChange();
    filter_.reset();
}

void DSDataView::selectRecordAt(RecordAddress address) {
    if (records_ && records_->recordNumberAt(address)) filterToChange().setBit(address, true);
}

void DSDataView::deselectRecordAt(RecordAddress address) {
    filterToChange().setBit(address, false);
}

ErrorNumber DSDataView::applyBlockSelections(const BatchMasks& masks) {
    DSDataViewRecordFilter& filter = filterToChange();
    for (WORD batch = 0; records_ && batch < records_->getBatchCount(); ++batch) {
        const DWORD count = records_->getBatchRecordCount(batch);
        BatchBits mask(bytesForBits(count));
        if (ErrorNumber error = masks(batch, count, mask)) return error;
        filter.setRow(batch, mask, count);
    }
    return errors::none;
}

bool DSDataView::isSelectedAt(RecordAddress address) const noexcept {
    return !filter_ || filter_->testBit(address);
}

RecordAddress DSDataView::findBlockForPosition(DWORD number) const noexcept {
    return records_ ? records_->locateRecord(number) : RecordAddress();
}

// --- Reading

DWORD DSDataView::getRecordCount() const noexcept {
    if (!records_) return 0;
    return filter_ ? filter_->selectedCount() : records_->recordCount();
}

ErrorNumber DSDataView::findAddress(DWORD position, RecordAddress& address) {
    if (position >= getRecordCount()) return setError(savedErrors::locating, batchErrors::outOfRange);
    buildBlocks();
    if (!needsSortIndex()) {
        address = filter_ ? filter_->findNthSetBit(position) : records_->locateRecord(position);
        if (hasIndexMaps_ && address.batch < blocks_.size())
            address.index = blocks_[address.batch].recordAt(address.index);
        return errors::none;
    }
    BYTE entry[sizeof(DWORD)];
    ErrorNumber error = mergeUpTo(position);
    if (!error) error = sortIndex_->getRecord(position, entry);
    if (error) return records_->failToRead(savedErrors::locating, error);
    address = {loadLittle<WORD>(entry + sizeof(WORD)), loadLittle<WORD>(entry)};
    return errors::none;
}

ErrorNumber DSDataView::readRecord(DWORD position, DSRecordValueBuffer& record, RecordParts parts) {
    RecordAddress address;
    if (ErrorNumber error = findAddress(position, address)) return error;
    return records_->fetchRecordAt(address, record, parts);
}

ErrorNumber DSDataView::mapViewPosition(DWORD position, DWORD& recordNumber) {
    RecordAddress address;
    if (ErrorNumber error = findAddress(position, address)) return error;
    const std::optional<DWORD> number = records_->recordNumberAt(address);
    if (!number) return setError(savedErrors::locating, batchErrors::outOfRange);
    recordNumber = *number;
    return errors::none;
}

void DSDataView::freeBatchCaches() noexcept {
    if (sortIndex_) sortIndex_->resetReaders();
    if (records_) records_->clearBatchCaches();
}

}  // namespace varnock
