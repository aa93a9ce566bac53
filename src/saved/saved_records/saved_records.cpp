// The functions of `SRSavedRecords` that create its stores and write records to them.
#include "saved/saved_records/saved_records.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "rows/buffers/record_value_buffer.h"
#include "rows/context/report_context.h"
#include "rows/progress/status_sinks.h"
#include "saved/batches/memo_store.h"
#include "saved/bursting/index_set.h"
#include "saved/saved_records/batch_packer.h"
#include "saved/saved_records/saved_streams.h"
#include "saved/saved_records/stored_key_reader.h"

namespace varnock {

namespace {

// This is 524,288 bytes. It applies when the caller passes 0, and also to a formula store that
// `resetFormulaLayout` creates, whatever size `reset` was given.
constexpr DWORD defaultBatchBytes = 512 << 10;

// Appends the field's long text to `longValues`, and writes a marker with its slot into `slotBytes`. If
// `texts` doesn't have the text, it becomes empty.
ErrorNumber keepLongText(std::span<const DSMemoBlobValue> texts, DWORD slotOffset, BYTE* slotBytes,
                         LongValuePart& longValues) {
    const auto found = std::ranges::find(texts, slotOffset, &DSMemoBlobValue::slotOffset);
    if (found == texts.end()) {
        std::memset(slotBytes, 0, sizeof longValueMarker);
        return errors::none;
    }
    DSMemoBlobValue text = *found;
    if (ErrorNumber error = text.load()) return error;
    // Must come before the append, because the present size is the offset where the text will
    // start. With 1,200 bytes already there and a text of 300, the marker gets 1200 and 300, and
    // the next text starts at 1500.
    writeLongValueMarker(slotBytes, {longValues.size(), static_cast<DWORD>(text.bytes().size())});
    return longValues.append(text.bytes());
}

}  // namespace

// The layout must not be null, because `reset` takes the record sizes from it.
SRSavedRecords::SRSavedRecords(DSReportContext& context, RecordLayoutPtr layout, StoreMode mode)
    : context_(&context), mode_(mode) {
    reset(std::move(layout), mode);
}

SRSavedRecords::~SRSavedRecords() = default;

// Doesn't create the stores again, so their record sizes may differ from the new layout.
// `fitsLayout` detects this, and `loadSavedData` relies on it for records from a file.
void SRSavedRecords::setRecordLayout(RecordLayoutPtr layout) {
    if (layout == layout_) return;
    endPacker();
    layout_ = std::move(layout);
}

void SRSavedRecords::setProgressSink(DSStatusSink* sink) {
    sink_ = sink;
}

// The sorted runs and duplicate flags hold only for the keys they were made with, so other keys
// discard them. The packer was created with `keys_` and must end before they change.
void SRSavedRecords::setModeAndKeys(const DSKeyList& keys, bool chooseMode) {
    endPacker();
    if (!keys.isEqual(keys_)) forgetOrder();
    keys_ = keys;
    if (chooseMode) mode_ = keys_.empty() ? StoreMode::arrivalOrder : StoreMode::sortedInBatches;
}

// --- The stores

void SRSavedRecords::reset(RecordLayoutPtr layout, StoreMode mode, DWORD batchBytes) {
    layout_ = std::move(layout);
    mode_ = mode;
    createStores(layout_->databaseLength(), layout_->formulaLength(),
                 static_cast<WORD>(layout_->memoSlots().size()), batchBytes);
}

// Destroys the users before what they use: the packer refers to the bursting indexes and the spill
// streams, and the stores point into `streams_`, which therefore goes last and is created again
// first. The keys, mode and layout are left alone.
void SRSavedRecords::createStores(DWORD databaseSize, DWORD formulaSize, WORD memoCount, DWORD batchBytes) {
    packer_.reset();
    keyReader_.reset();
    bursting_.reset();
    older_.reset();
    memos_.reset();
    recordIndex_.reset();
    formula_.reset();
    database_.reset();
    streams_.reset();
    forgetOrder();
    recordCount_ = sortedCount_ = 0;
    finished_ = needsSorting_ = comesFromFile_ = awaitsLoading_ = false;
    failure_ = errors::none;
    reservedWords_ = {};

    streams_ = std::make_unique<SavedRecordStreams>(*context_);
    createBatchStores(databaseSize, formulaSize, memoCount, batchBytes);
    bursting_ = std::make_unique<SRBurstingIndexSet>(streams_->spilled);
}

// Is separate from `createStores` so that `expandOlderData` can get empty stores without losing
// the attached streams or the record count.
void SRSavedRecords::createBatchStores(DWORD databaseSize, DWORD formulaSize, WORD memoCount,
                                       DWORD batchBytes) {
    const auto& stored = streams_->stored;
    const DWORD budget = batchBytes ? batchBytes : defaultBatchBytes;
    database_ = std::make_unique<RecordBatchStore>(
        streams_->spilled,
        BatchShape{StoreKind::database, databaseSize, batchCapacity, budget, StoreKind::databaseLongValues},
        RecordBatchStore::Sources{&stored[databaseStream], &stored[databaseLongStream]});
    createFormulaStore(formulaSize, budget);
    memos_ = memoCount != 0 ? createMemoStore(memoCount) : nullptr;
}

void SRSavedRecords::createFormulaStore(DWORD size, DWORD batchBytes) {
    formula_.reset();
    if (size == 0) return;
    formula_ = std::make_unique<RecordBatchStore>(
        streams_->spilled,
        BatchShape{StoreKind::formula, size, batchCapacity, batchBytes, StoreKind::formulaLongValues},
        RecordBatchStore::Sources{&streams_->stored[formulaStream], &streams_->stored[formulaLongStream]});
}

// The memo items share `databaseStream` with the database records, while the values have a stream
// of their own. `storeStreams` must write them the same way.
std::unique_ptr<MemoValueStore> SRSavedRecords::createMemoStore(WORD count) const {
    return std::make_unique<MemoValueStore>(
        streams_->spilled, count,
        RecordBatchStore::Sources{&streams_->stored[databaseStream], &streams_->stored[memoStream]});
}

// Discards everything that depends on the old formulas: indexes, store, saved streams, and the
// sort order if a key is a formula. A pending adoption is cancelled, because it would bind the old
// formula batches to the new store.
void SRSavedRecords::resetFormulaLayout(RecordLayoutPtr layout) {
    endPacker();
    streams_->adoption.cancel();
    layout_ = std::move(layout);
    bursting_->discardIndexes(RecordArea::formula);
    createFormulaStore(layout_->formulaLength(), defaultBatchBytes);
    streams_->stored[formulaStream].discard();
    streams_->stored[formulaLongStream].discard();
    if (keys_.hasFormulaKey()) forgetOrder();
}

void SRSavedRecords::resetIndexStore() {
    recordIndex_.reset();
    streams_->stored[indexStream].discard();
}

RecordBatchStore* SRSavedRecords::storeOf(RecordArea area) const noexcept {
    return (area == RecordArea::formula ? formula_ : database_).get();
}

// --- Writing

void SRSavedRecords::forgetOrder() {
    // The packer works with the flags and runs replaced below, so it must end first.
    endPacker();
    duplicateFlags_.clear();
    // Creates a new object, because a view may still be merging the old runs.
    sortedRuns_ = std::make_shared<SortedRuns>();
}

// Creates the packer on first use and ties it to the present indexes, flags, runs and keys. Code
// that replaces one of these must end the packer first; the next call then creates a new one. It
// also gets `failure_`, to report errors of batches in work.
BatchPacker& SRSavedRecords::packer() {
    if (!packer_) {
        packer_ = std::make_unique<BatchPacker>(
            BatchPacker::Owner{streams_->spilled, *bursting_, duplicateFlags_, *sortedRuns_, failure_},
            keys_);
    }
    return *packer_;
}

// Returns no error: callers that need the result of the last batches must look at `failure_`
// afterwards.
void SRSavedRecords::endPacker() {
    if (packer_) packer_->waitForBatches();
    packer_.reset();
}

// A store that doesn't exist counts as length 0, so a layout without formulas fits a missing
// formula store.
bool SRSavedRecords::fitsLayout(RecordArea area) const noexcept {
    const RecordBatchStore* store = storeOf(area);
    return layout_->imageLength(area) == (store ? store->shape().recordSize : 0);
}

bool SRSavedRecords::fitsKeys(const DSKeyList& keys) const noexcept {
    return keys.fitsImages(database_->shape().recordSize, formula_ ? formula_->shape().recordSize : 0);
}

// Copies one image into the fill buffer, then replaces the long texts in the copy. Slots are
// looked up by their offset in the image but written at their stored offset, because the two may
// differ.
ErrorNumber SRSavedRecords::appendImage(RecordArea area, const DSRecordValueBuffer& record) {
    RecordBatchStore& store = *storeOf(area);
    const std::span<const BYTE> image = record.image(area);
    if (image.size() != store.shape().recordSize || !fitsLayout(area))
        return setError(batchErrors::outOfRange);
    RecordBatch& batch = store.fillBuffer();
    const std::span<const ValueSlot> texts = layout_->textSlots(area);
    BYTE* copy = batch.append(image, texts);
    // `recordCount_` is raised only after the whole record is added, so the first record gets 0.
    if (area == RecordArea::database) setSequenceNumber(copy, batch.plan().storedSize(), recordCount_);
    for (const ValueSlot& slot : texts) {
        if (!slot.holdsLongText(image.data())) continue;
        BYTE* const slotBytes = copy + batch.plan().storedOffset(slot.offset);
        if (ErrorNumber error =
                keepLongText(record.longTexts(area), slot.offset, slotBytes, batch.longValues()))
            return error;
    }
    return errors::none;
}

// Closes the formula batch together with the database batch, or alone when formulas are written
// later. The leading store decides whether there is anything to close and whether this is the
// first batch.
ErrorNumber SRSavedRecords::closeBatches(bool withDatabase, bool isLast) {
    const BatchPacker::Stores stores{withDatabase ? database_.get() : nullptr, formula_.get()};
    const RecordBatchStore* leading = withDatabase ? stores[0] : stores[1];
    if (!leading || leading->fillCount() == 0) return errors::none;
    // Creates the indexes before the first batch, because they are useful only if they include all batches.
    if (leading->batchCount() == 0) {
        if (withDatabase) bursting_->createIndexes(RecordArea::database, *layout_);
        bursting_->createIndexes(RecordArea::formula, *layout_);
    }
    // Clears the flag for the next batch. Closing only formulas never sorts, because the records
    // already have their final places.
    const bool sort = withDatabase && std::exchange(needsSorting_, false);
    if (sort && !fitsKeys(keys_)) return setError(savedErrors::sorting, batchErrors::outOfRange);
    return packer().closeBatches(stores, sort, isLast);
}

// Stores the error, so that nothing more can be added: after a partly written record, the stores no longer
// match each other.
ErrorNumber SRSavedRecords::failWriting(ErrorNumber number, ErrorNumber cause) {
    failure_ = cause;
    return setError(number, cause);
}

// Adds the database image, the formula image and the memo values in turn. An error in any of them
// blocks further records through `failWriting`.
ErrorNumber SRSavedRecords::addRecord(const DSRecordValueBuffer& record, bool keepSorted) {
    if (failure_ || finished_) return setError(savedErrors::addingRecord, failure_);
    // Closes both batches together, because both images of a record must be in batches with the same number.
    if (database_->isFillBufferFull() || (formula_ && formula_->isFillBufferFull())) {
        if (ErrorNumber error = closeBatches(true, false))
            return failWriting(savedErrors::addingRecord, error);
    }
    if (ErrorNumber error = appendImage(RecordArea::database, record))
        return failWriting(savedErrors::addingRecord, error);
    if (formula_) {
        if (ErrorNumber error = appendImage(RecordArea::formula, record))
            return failWriting(savedErrors::addingFormulas, error);
    }
    if (memos_) {
        if (ErrorNumber error = memos_->addValues(record.layout(), record.memoValues()))
            return failWriting(savedErrors::addingRecord, error);
    }
    ++recordCount_;
    // One such record is enough to have the whole batch sorted when it is closed.
    if (keepSorted && mode_ == StoreMode::sortedInBatches && !keys_.empty()) needsSorting_ = true;
    return errors::none;
}

// Adds formulas to records that are already finished, in the same order, and refuses more formula
// records than there are database records. Without a formula store there is nothing to do.
ErrorNumber SRSavedRecords::appendFormulaRecord(const DSRecordValueBuffer& record) {
    if (!formula_) return errors::none;
    if (failure_ || !finished_ || formula_->recordCount() >= recordCount_)
        return setError(savedErrors::appendingFormulas, failure_ ? failure_ : batchErrors::outOfRange);
    ErrorNumber error;
    // Follows the batch limits of the database instead of the buffer's own. If its batches have
    // 300 and 200 records, the first formula batch is closed when the 301st record arrives.
    // `finishFormulaWriting` closes the last one.
    if (formula_->fillCount() == database_->batchRecordCount(formula_->batchCount()))
        error = closeBatches(false, false);
    if (!error) error = appendImage(RecordArea::formula, record);
    return error ? failWriting(savedErrors::appendingFormulas, error) : errors::none;
}

ErrorNumber SRSavedRecords::finishStores(bool withDatabase) {
    ErrorNumber error = failure_ ? failure_ : closeBatches(withDatabase, true);
    // Batches may still be in work after `closeBatches` returns, so `failure_` is checked again
    // once they are done.
    endPacker();
    if (!error) error = failure_;
    if (!error && withDatabase) error = database_->finish();
    if (!error && formula_) error = formula_->finish();
    if (!error && withDatabase && memos_) error = memos_->finish();
    if (error) return setError(savedErrors::finishing, error);
    bursting_->finishIndexes();
    return errors::none;
}

ErrorNumber SRSavedRecords::finishWriting() {
    // Is set even if finishing fails. From here on `addRecord` refuses records, and
    // `appendFormulaRecord` can accept them.
    finished_ = true;
    return finishStores(true);
}

ErrorNumber SRSavedRecords::finishFormulaWriting() {
    return finishStores(false);
}

}  // namespace varnock
