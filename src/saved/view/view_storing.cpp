// The functions of `DSDataView` that save its record, sort index and filter in the report's file and load
// them.
#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/document/report_document.h"
#include "rows/context/report_context.h"
#include "rows/progress/status_sinks.h"
#include "saved/batches/batch_store.h"
#include "saved/view/record_filter.h"
#include "saved/view/view_streams.h"

namespace varnock {

namespace {

// Loading searches for the view's record only up to record 47, which ends the data source in the file.
constexpr RecordKind dataViewRecord{.tag = 95, .version = 0x0801, .width = LengthWidth::four, .stopTag = 47};
constexpr RecordKind viewBlockRecord{.tag = 94, .version = 0x0800};
constexpr RecordKind viewFilterRecord{.tag = 96, .version = 0x0801, .width = LengthWidth::one};
constexpr DWORD filterBlockBytes = 65536;

// The size of a filter in a file, which stores rows of equal length in blocks.
struct StoredFilterShape {
    bool isReadable = false;
    DWORD recordCount = 0;
    DWORD selectedCount = 0;
    DWORD bytesPerRow = 0;
    DWORD rowCount = 0;  // only for saving

    void fields(RecordFields& record) {
        isReadable = record.version() == viewFilterRecord.version;
        if (!isReadable) return;
        const DWORD rowsPerBlock = filterBlockBytes / std::max<DWORD>(bytesPerRow, 1);
        const DWORD blockCount = (rowCount + rowsPerBlock - 1) / rowsPerBlock;
        record.int32(recordCount);
        record.int32(selectedCount);
        record.spare32(rowsPerBlock * bytesPerRow);
        record.spare32(rowsPerBlock);
        record.int32(bytesPerRow);
        record.spare32(blockCount == 0 ? 0 : (rowCount - (blockCount - 1) * rowsPerBlock) * bytesPerRow);
        record.spare16(static_cast<WORD>(blockCount));
    }
};

void viewLocatorFields(RecordFields& record, SavedStreamLocator& locator) {
    record.int32(locator.storageNumber);
    record.int32(locator.baseOffset);
    record.int32(locator.length);
    record.int16(locator.version);
}

void viewBlockFields(RecordFields& record, DSDataViewBlock& block, WORD batch) {
    constexpr WORD unknown = 0xFFFF;
    record.spare16(batch);
    record.int32(block.firstRecord);
    record.spare16(block.recordCount);  // the number of merged records, which loading ignores
    record.int16(block.recordCount);
    record.spare16(unknown);  // the number of selected records, which loading ignores
    bool hasIndexMap = !block.indexMap.empty();
    record.int16(hasIndexMap);
    if (hasIndexMap)
        record.elements(block.indexMap, block.recordCount, [&](WORD& index) { record.int16(index); });
    record.check(isPermutation(block.indexMap));
    record.whileBytesRemain();
    bool hasDuplicates = !block.duplicates.empty();
    record.int16(hasDuplicates);
    if (!hasDuplicates) return;
    block.duplicates.resize(bytesForBits(block.recordCount));
    record.raw(block.duplicates.data(), static_cast<DWORD>(block.duplicates.size()));
}

}  // namespace

struct DataViewDirectory {
    std::vector<DSDataViewBlock>& blocks;
    bool blocksMade = false;
    bool hasSortIndex = false;
    SavedStreamLocator sortIndex = {};
    BatchStates sortIndexBatches = {};
    bool hasFilter = false;
    StoredFilterShape filterShape = {};
    SavedStreamLocator filter = {};

    void fields(RecordFields& record) {
        auto blockCount = static_cast<WORD>(blocks.size());
        record.int16(blockCount);
        viewLocatorFields(record, sortIndex);
        WORD batch = 0;
        record.elements(blocks, blockCount, [&](DSDataViewBlock& block) {
            record.record(viewBlockRecord,
                          [&](RecordFields& inner) { viewBlockFields(inner, block, batch++); });
        });
        // The batches of an unfinished merge. They are ignored, because the merge starts again.
        std::vector<WORD> merging;
        record.list16(merging, [&](WORD& index) { record.int16(index); });
        record.int16(hasFilter);
        bool hasFilterRecord = hasFilter;
        if (hasFilter) record.optionalRecord(viewFilterRecord, hasFilterRecord, filterShape);
        record.int16(hasSortIndex);
        record.spare16(hasSortIndex);  // whether the sort index is complete, which loading checks itself
        if (record.loading()) blocksMade = blockCount != 0;
        record.whileBytesRemain();
        record.int16(blocksMade);
        if (hasSortIndex)
            record.list16(sortIndexBatches, [&](RecordIndexState& state) { record.object(state); });
        if (hasFilter) viewLocatorFields(record, filter);
    }
};

// --- Saving

ErrorNumber DSDataView::store(TslvStream& stream) {
    buildBlocks();
    // Completes the order before the save, so that a page of the loaded report needs only its own records.
    // Ignores errors, because the order can always be made again.
    if (needsSortIndex() && getRecordCount() > 0 && mergeUpTo(getRecordCount() - 1)) clearCurrentError();

    DataViewDirectory directory{.blocks = blocks_, .blocksMade = blocksMade_};
    directory.sortIndex.version = Streams::version;
    if (sortIndex_) {
        if (ErrorNumber error = writeSortIndex(directory)) return setError(batchErrors::storedStream, error);
    }
    if (filter_ && records_) {
        if (ErrorNumber error = writeRecordFilter(directory))
            return setError(batchErrors::storedStream, error);
    } else {
        // Saves a lost filter as a filter without a stream, which can't be read.
        directory.hasFilter = lostFilter_;
    }
    return saveRecord(stream, dataViewRecord, directory);
}

ErrorNumber DSDataView::writeSortIndex(DataViewDirectory& directory) {
    directory.hasSortIndex = true;
    if (std::optional<BatchStates> states = sortIndex_->statesThatStay()) {
        directory.sortIndexBatches = std::move(*states);
        directory.sortIndex = streams().sortIndex.locator();
        return errors::none;
    }
    DSStatusSink* sink = records_->progressSink();
    if (sink) sink->stageNotice(StatusStage::savingSortIndex);
    CZBatchStreamCodec codec(sink, getRecordCount());
    codec.setOverallTotal(sortIndex_->imageSize());
    StoredStreamWriter writer(streams().sortIndex, codec);
    if (ErrorNumber error = sortIndex_->storeBatches(writer, nullptr, directory.sortIndexBatches))
        return error;
    directory.sortIndex = writer.locator();
    streams().sortIndexAdoption.expect(
        *records_->context().getDocument(),
        [this, locator = directory.sortIndex, states = directory.sortIndexBatches] {
            streams_->sortIndex.attachWritten(locator);
            sortIndex_->bindCompressedSources(states);
        });
    return errors::none;
}

ErrorNumber DSDataView::writeRecordFilter(DataViewDirectory& directory) {
    directory.hasFilter = true;
    StoredFilterShape& shape = directory.filterShape;
    shape = {true, records_->recordCount(), filter_->selectedCount(), 0, records_->getBatchCount()};
    for (WORD batch = 0; batch < shape.rowCount; ++batch)
        shape.bytesPerRow = std::max(shape.bytesPerRow,
                                     static_cast<DWORD>(bytesForBits(records_->getBatchRecordCount(batch))));
    BatchBits bits(std::size_t{shape.rowCount} * shape.bytesPerRow);
    for (WORD batch = 0; batch < shape.rowCount; ++batch) {
        const std::span<const BYTE> row = filter_->row(batch);
        if (!row.empty())
            std::copy_n(row.begin(), shape.bytesPerRow, &bits[std::size_t{batch} * shape.bytesPerRow]);
    }

    CZBatchStreamCodec codec(nullptr, 0);
    StoredStreamWriter writer(streams().filter, codec);
    if (ErrorNumber error =
            writer.compressWhole(static_cast<DWORD>(bits.size()), CZBatchStreamCodec::sourceOf(bits)))
        return error;
    directory.filter = writer.locator();
    streams().filterAdoption.expect(*records_->context().getDocument(), [this, locator = directory.filter] {
        streams_->filter.attachWritten(locator);
    });
    return errors::none;
}

ErrorNumber DSDataView::refresh(bool bringIn) {
    if (!streams_) return errors::none;
    if (sortIndex_ && streams_->sortIndex.isStored() && (!bringIn || sortIndex_->bringAllBatchesIn()))
        dropSortIndex();
    streams_->sortIndexAdoption.cancel();
    streams_->filterAdoption.cancel();
    streams_->sortIndex.discard();
    streams_->filter.discard();
    return errors::none;
}

// --- Loading

ErrorNumber DSDataView::load(TslvStream& stream) {
    reset();
    if (records_ && !hasOwnKeys_) keys_ = records_->keys();
    auto directory = std::make_shared<DataViewDirectory>(DataViewDirectory{.blocks = blocks_});
    ErrorNumber error = loadRecord(stream, dataViewRecord, *directory);
    // The directory is checked later if the records of an older file haven't been expanded yet.
    const bool isEarly = records_ && records_->awaitsExpansion();
    if (!error && records_ && !isEarly) error = applyDirectory(*directory);
    if (error || !records_) reset();
    if (!error && isEarly) unopened_ = std::move(directory);
    awaitsOpening_ = records_ && (isEarly || records_->hasRecordIndex());
    return error;
}

bool DSDataView::blocksFitRecords() const noexcept {
    if (blocks_.size() != (blocksMade_ ? records_->getBatchCount() : 0)) return false;
    for (WORD batch = 0; batch < blocks_.size(); ++batch) {
        const DSDataViewBlock& block = blocks_[batch];
        if (block.recordCount != records_->getBatchRecordCount(batch) ||
            block.firstRecord != records_->recordNumberAt({batch, 0}))
            return false;
    }
    return true;
}

ErrorNumber DSDataView::applyDirectory(const DataViewDirectory& directory) {
    blocksMade_ = directory.blocksMade;
    if (!blocksFitRecords()) return setError(batchErrors::storedStream, errors::invalidRecord);
    hasIndexMaps_ =
        std::ranges::any_of(blocks_, [](const DSDataViewBlock& block) { return !block.indexMap.empty(); });

    if (directory.hasFilter) {
        streams().filter.attachLoaded(directory.filter);
        lostFilter_ = !directory.filterShape.isReadable || !streams_->filter.isStored() ||
                      directory.filter.version > Streams::version;
        if (lostFilter_) {
            streams_->filter.discard();
        } else if (ErrorNumber error = readRecordFilter(directory)) {
            return setError(batchErrors::storedStream, error);
        }
    }
    if (directory.hasSortIndex) {
        createSortIndex();
        streams_->sortIndex.attachLoaded(directory.sortIndex);
        const bool isReadable =
            !lostFilter_ && streams_->sortIndex.isStored() && directory.sortIndex.version <= Streams::version;
        if (isReadable) {
            if (ErrorNumber error = sortIndex_->loadBatchesFromStates(directory.sortIndexBatches))
                return error;
        }
        if (!isReadable || !isSortIndexComplete()) dropSortIndex();
    }
    if (directory.hasSortIndex || hasIndexMaps_) records_->setStoreMode(StoreMode::sortedInBatches);
    return errors::none;
}

ErrorNumber DSDataView::readRecordFilter(const DataViewDirectory& directory) {
    const std::size_t rowSize = directory.filterShape.bytesPerRow;
    if (rowSize > DSDataViewRecordFilter::rowBytes ||
        directory.filterShape.recordCount != records_->recordCount())
        return setError(errors::invalidRecord);
    const std::size_t size = rowSize * records_->getBatchCount();
    BatchBits bits;
    const auto sink = [&](std::span<const BYTE> piece) {
        if (bits.size() + piece.size() > size) return setError(errors::invalidRecord);
        bits.insert(bits.end(), piece.begin(), piece.end());
        return errors::none;
    };
    if (ErrorNumber error = streams_->filter.expandWhole(sink, [&] { bits.clear(); })) return error;
    if (bits.size() != size) return setError(errors::invalidRecord);

    filter_ = std::make_unique<DSDataViewRecordFilter>();
    for (WORD batch = 0; batch < records_->getBatchCount(); ++batch)
        filter_->setRow(batch, std::span(bits).subspan(batch * rowSize, rowSize),
                        records_->getBatchRecordCount(batch));
    return filter_->selectedCount() == directory.filterShape.selectedCount ? errors::none
                                                                           : setError(errors::invalidRecord);
}

ErrorNumber DSDataView::openStoredParts() {
    if (unopened_) {
        if (ErrorNumber error = applyDirectory(*unopened_)) return error;
        unopened_.reset();
    }
    if (!sortIndex_ && !filter_ && records_ && records_->hasRecordIndex()) {
        if (ErrorNumber error = buildSortIndexFromRecords()) return error;
    }
    awaitsOpening_ = false;
    return errors::none;
}

}  // namespace varnock
