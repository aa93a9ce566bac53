// The functions of `SRSavedRecords` that read records, their long values and their keys.
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "rows/buffers/record_value_buffer.h"
#include "saved/batches/memo_store.h"
#include "saved/saved_records/batch_packer.h"
#include "saved/saved_records/stored_key_reader.h"

namespace varnock {

WORD SRSavedRecords::getBatchCount() const noexcept {
    return database_->batchCount();
}

DWORD SRSavedRecords::getBatchRecordCount(WORD batch) const noexcept {
    return database_->batchRecordCount(batch);
}

RecordAddress SRSavedRecords::locateRecord(DWORD number) const noexcept {
    return database_->locate(number);
}

std::optional<DWORD> SRSavedRecords::recordNumberAt(RecordAddress address) const noexcept {
    if (address.index >= getBatchRecordCount(address.batch)) return std::nullopt;
    return database_->firstRecordOf(address.batch) + address.index;
}

std::span<const BYTE> SRSavedRecords::duplicateFlags(WORD batch) const noexcept {
    return batch < duplicateFlags_.size() ? std::span<const BYTE>(duplicateFlags_[batch])
                                          : std::span<const BYTE>();
}

std::shared_ptr<const SRSavedRecords::SortedRuns> SRSavedRecords::sortedRuns() const noexcept {
    DWORD end = 0;
    for (const DSDataViewBlock& run : *sortedRuns_) {
        if (run.firstRecord != end) return nullptr;
        end += run.recordCount;
    }
    return end == recordCount_ ? sortedRuns_ : nullptr;
}

void SRSavedRecords::touchRecord(RecordAddress address) const noexcept {
    database_->touchRecord(address);
    if (formula_) formula_->touchRecord(address);
}

void SRSavedRecords::clearBatchCaches() noexcept {
    database_->resetReaders();
    if (formula_) formula_->resetReaders();
    if (recordIndex_) recordIndex_->resetReaders();
    if (memos_) memos_->items().resetReaders();
    keyReader_.reset();
}

std::size_t SRSavedRecords::getMemoryUse() const noexcept {
    return database_->memoryInUse() + (formula_ ? formula_->memoryInUse() : 0) +
           (recordIndex_ ? recordIndex_->memoryInUse() : 0) + (memos_ ? memos_->items().memoryInUse() : 0);
}

// --- Records

ErrorNumber SRSavedRecords::awaitFinalOrder(WORD batch) {
    if (packer_ && packer_->isBeingSorted(batch)) packer_->waitForBatches();
    if (!needsSorting_ || batch != getBatchCount() || recordCount_ == sortedCount_) return errors::none;
    if (failure_ || !fitsKeys(keys_)) return setError(savedErrors::sorting, failure_);
    if (ErrorNumber error = packer().sortFillBuffers({database_.get(), formula_.get()}))
        return setError(savedErrors::sorting, error);
    sortedCount_ = recordCount_;
    return errors::none;
}

ErrorNumber SRSavedRecords::failToRead(ErrorNumber failed, ErrorNumber error) const {
    const CZErrorInfoPtr reason = ensureCurrentError(error);
    const ErrorNumber cause = reason->rootCode();
    // Includes hardware errors, because reading causes one if the file has become shorter since it was
    // opened.
    const bool isLost =
        cause == errors::hardwareError || (!reason->isOfMachine() && cause != errors::diskFull);
    if (comesFromFile_ && isLost)
        error = setError(cause, errors::none,
                         u"The saved records of the report are damaged, or its file was replaced. Open it "
                         u"again, or call DiscardSavedData.");
    return setError(failed, error);
}

ErrorNumber SRSavedRecords::readImage(RecordArea area, RecordAddress address, std::span<BYTE> image) {
    const ErrorNumber failed =
        area == RecordArea::formula ? savedErrors::readingFormulas : savedErrors::readingRecord;
    RecordBatchStore* store = storeOf(area);
    if (!store || !fitsLayout(area)) return failToRead(failed, batchErrors::outOfRange);
    if (ErrorNumber error = store->getRecordAt(address, image)) return failToRead(failed, error);
    if (comesFromFile_) layout_->endTexts(area, image.data());
    return errors::none;
}

ErrorNumber SRSavedRecords::readLongText(WORD batch, const ValueSlot& slot, DSRecordValueBuffer& record) {
    const LongValuePart* longValues = nullptr;
    DSMemoBlobValue text(slot.type, slot.offset);
    RecordBatchStore* store = storeOf(slot.area);
    ErrorNumber error = store ? store->getLongValues(batch, longValues) : batchErrors::outOfRange;
    if (!error) error = longValues->read(readLongValueMarker(&record.image(slot.area)[slot.offset]), text);
    if (error) return failToRead(savedErrors::readingRecord, error);
    record.addLongText(slot.area, std::move(text));
    return errors::none;
}

ErrorNumber SRSavedRecords::fetchImage(RecordArea area, RecordAddress address, DSRecordValueBuffer& record) {
    const std::span<BYTE> image = record.image(area);
    if (image.empty()) return errors::none;
    if (ErrorNumber error = readImage(area, address, image)) return error;
    for (const ValueSlot& text : record.layout().textSlots(area)) {
        if (!text.holdsLongText(image.data())) continue;
        if (ErrorNumber error = readLongText(address.batch, text, record)) return error;
    }
    return errors::none;
}

ErrorNumber SRSavedRecords::fetchRecordAt(RecordAddress address, DSRecordValueBuffer& record,
                                          RecordParts parts) {
    if (ErrorNumber error = awaitFinalOrder(address.batch)) return error;
    if (parts.database) {
        if (ErrorNumber error = fetchImage(RecordArea::database, address, record)) return error;
    }
    if (parts.formula) {
        if (ErrorNumber error = fetchImage(RecordArea::formula, address, record)) return error;
    }
    record.setImagesLoaded();
    return parts.memos ? loadMemoValues(record) : errors::none;
}

ErrorNumber SRSavedRecords::loadMemoValues(DSRecordValueBuffer& record) {
    for (const FieldSlot* slot : record.layout().memoSlots()) {
        if (ErrorNumber error = loadLongValue(record, *slot)) return error;
    }
    return errors::none;
}

ErrorNumber SRSavedRecords::loadLongValue(DSRecordValueBuffer& record, const FieldSlot& slot) {
    // The sequence number finds the batch and the memos, because sorting moves a record only within its
    // batch, and doesn't move memos.
    const DWORD number = record.getSequenceNumber();
    if (!slot.isMemoOrBlob()) {
        if (!slot.isInImage() || !slot.holdsLongText(record.image(slot.area).data())) return errors::none;
        return readLongText(locateRecord(number).batch, slot, record);
    }
    DSMemoBlobValue value(slot.type, slot.offset);
    if (memos_) {
        if (ErrorNumber error = memos_->getValue(number, record.layout(), slot, value))
            return failToRead(savedErrors::readingRecord, error);
    }
    record.storeMemo(slot, std::move(value));
    return errors::none;
}

ErrorNumber SRSavedRecords::lookupIndex(DWORD position, RecordAddress& address) {
    BYTE entry[2 * sizeof(WORD)];
    if (ErrorNumber error = recordIndex_ ? recordIndex_->getRecord(position, entry) : batchErrors::outOfRange)
        return failToRead(savedErrors::locating, error);
    address = {loadLittle<WORD>(entry), loadLittle<WORD>(entry + sizeof(WORD))};
    return errors::none;
}

// --- Keys

ErrorNumber SRSavedRecords::StoredKeyReader::readImage(RecordArea area, RecordAddress address) {
    std::vector<BYTE>& image = images_[static_cast<std::size_t>(area)];
    image.resize(records_.layout().imageLength(area));
    return records_.readImage(area, address, image);
}

ErrorNumber SRSavedRecords::StoredKeyReader::appendKey(RecordAddress address, bool withFormulas,
                                                       SortKeyMaker& maker, std::vector<BYTE>& key) {
    batch_ = address.batch;
    if (ErrorNumber error = readImage(RecordArea::database, address)) return error;
    if (withFormulas) {
        if (ErrorNumber error = readImage(RecordArea::formula, address)) return error;
    }
    maker.append(texts_.imagesOf(images_[0].data(), withFormulas ? images_[1].data() : nullptr), key);
    return texts_.takeError();
}

DWORD SRSavedRecords::StoredKeyReader::sequenceNumber() const noexcept {
    return getSequenceNumber(images_[0].data(), static_cast<DWORD>(images_[0].size()));
}

ErrorNumber SRSavedRecords::readSortKey(RecordAddress address, const DSKeyList& keys, SortKeyMaker& maker,
                                        std::vector<BYTE>& key) {
    if (!keyReader_) keyReader_ = std::make_unique<StoredKeyReader>(*this);
    return keyReader_->appendKey(address, keys.hasFormulaKey(), maker, key);
}

ErrorNumber SRSavedRecords::sortBatch(WORD batch, const DSKeyList& keys, SortKeyMaker& maker,
                                      BatchOrder& order) {
    if (!fitsKeys(keys)) return setError(savedErrors::sorting, batchErrors::outOfRange);
    if (ErrorNumber error = awaitFinalOrder(batch)) return error;
    BatchSorter sorter;
    for (WORD index = 0; index < getBatchRecordCount(batch); ++index) {
        if (ErrorNumber error = readSortKey({batch, index}, keys, maker, sorter.keyBytes()))
            return setError(savedErrors::sorting, error);
        sorter.endRecord(keyReader_->sequenceNumber());
    }
    order = sorter.sort();
    return errors::none;
}

// Sorts the batch without keys, so that all records are equal and come in their order of arrival.
ErrorNumber SRSavedRecords::findArrivalOrder(WORD batch, BatchOrder& order) {
    const DSKeyList noKeys;
    SortKeyMaker maker(noKeys);
    return sortBatch(batch, noKeys, maker, order);
}

}  // namespace varnock
