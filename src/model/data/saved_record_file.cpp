/*
 * Reads saved records of one length, one after another, and the memos and pictures to which they
 * refer. computeHeaderLayout derives the header and record sizes from the file's length, so the
 * files and recordCount must be set before it. readRecord then copies each record out of a window
 * of whole records, which fillWindow refills when the current record lies outside it. With a
 * record order, a window holds only records that are also neighbours in the file. The field lists
 * are separate from reading, except that dropping the formula items also stops readRecord from
 * returning formulas.
 */
#include "model/data/saved_record_file.h"

#include <algorithm>
#include <limits>

#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "platform/base/byte_order.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr ErrorNumber recordFileFailed{31627};
constexpr ErrorNumber memoFileFailed{31628};
constexpr DWORD windowSize = 64512;
// The gap between the data of a record and its formulas, in bytes.
constexpr DWORD gapSize = 4;

// Rounds up to whole bytes: 9 bits take 2.
constexpr DWORD bitBytes(DWORD bits) {
    return (bits + 7) / 8;
}

ErrorNumber readAt(CZFile* file, std::uint64_t offset, std::span<BYTE> bytes) {
    if (!file) return errors::invalidFileHandle;
    // Compared in 64 bits, so an offset past the end is refused before it is narrowed for the
    // seek.
    if (offset + bytes.size() > file->getLength()) return errors::endOfFile;
    if (ErrorNumber error = file->seekTo(static_cast<std::uint32_t>(offset))) return error;
    std::uint32_t done = 0;
    if (ErrorNumber error = file->read(bytes.data(), static_cast<std::uint32_t>(bytes.size()), done))
        return error;
    return done == bytes.size() ? errors::none : errors::endOfFile;
}

auto findItem(std::vector<SavedFieldItem>& items, const RDFieldDefinition& field) {
    return std::ranges::find_if(items,
                                [&](const SavedFieldItem& item) { return item.field.get() == &field; });
}

}  // namespace

void SavedRecordFile::setFiles(std::unique_ptr<CZFile> recordFile, std::unique_ptr<CZFile> memoFile) {
    recordFile_ = std::move(recordFile);
    memoFile_ = std::move(memoFile);
}

// Adds a presence bit for each used formula that is evaluated before reading, and then the widths
// of their values, to the size given to the constructor. With 10 bytes, 9 formulas and 20 bytes of
// values, the copied part is 12 bytes and the header 32. A file of 1032 bytes with 10 records then
// has records of 100 bytes. Since headerSize_ is both input and result, a second successful call
// would add the formulas again.
ErrorNumber SavedRecordFile::computeHeaderLayout(const RDFieldManager& fields, const FieldWidths& widths) {
    DWORD count = 0;
    DWORD valueSize = 0;
    for (const RDFieldDefinition* field : fields.getFields(FieldKind::formula)) {
        if (field->useCount() == 0 || !field->isEvaluatedBeforeReading()) continue;
        ++count;
        if (const auto width = widths.find(field); width != widths.end()) valueSize += width->second;
    }
    constexpr DWORD largest = std::numeric_limits<WORD>::max();
    const DWORD copied = headerSize_ + bitBytes(count);
    const DWORD header = copied + valueSize;
    // Without a record file the length is 0, which is refused below if there are records.
    const DWORD length = recordFile_ ? recordFile_->getLength() : 0;
    if (header > largest || (recordCount && length < header))
        return setError(recordFileFailed, errors::invalidRecord);
    if (recordCount) {
        const DWORD size = (length - header) / recordCount;
        if (size == 0 || size > largest) return setError(recordFileFailed, errors::invalidRecord);
        recordSize_ = static_cast<WORD>(size);
    }
    headerFormulaCount_ = static_cast<WORD>(count);
    headerSize_ = static_cast<WORD>(header);
    headerCopySize_ = static_cast<WORD>(copied);
    dropFormulaFieldItems(true);
    return errors::none;
}

// --- Reading

ErrorNumber SavedRecordFile::readHeader(std::vector<BYTE>& header, bool& ok) {
    ok = true;
    // Covers the header up to the presence bits, without the formula values after them.
    header.assign(headerCopySize_, 0);
    if (headerCopySize_ == 0) return errors::none;
    const ErrorNumber error = readAt(recordFile_.get(), 0, header);
    ok = !error;
    return error;
}

void SavedRecordFile::rewind() {
    currentRecord_ = 0;
    // An empty window makes the next readRecord read from the file again, so records loaded in
    // another order aren't reused.
    windowCount_ = 0;
}

// Guards the arithmetic of fillWindow and readRecord: a record size of 0 would be a divisor, and
// parts larger than the record would be copied from beyond it. The presence bits count towards
// recordFormulaSize, so subtracting them can't wrap.
bool SavedRecordFile::hasSoundSizes(bool withFormulas) const {
    if (recordSize_ == 0 || recordDataSize_ > recordSize_) return false;
    return !withFormulas || (bitBytes(recordFormulaCount) <= recordFormulaSize &&
                             DWORD{recordDataSize_} + gapSize + recordFormulaSize <= recordSize_);
}

ErrorNumber SavedRecordFile::findRun(DWORD record, DWORD last, DWORD& position, DWORD& length) const {
    SavedRecordPlace first;
    if (!recordOrder_->findPlace(record, first)) return errors::notSupported;
    position = first.index();
    length = 1;
    // The places 0/998, 0/999 and 1/0 give position 998 and length 2, because a run ends with its
    // block even if the next index follows on.
    for (; record + length <= last; ++length) {
        SavedRecordPlace next;
        if (!recordOrder_->findPlace(record + length, next)) return errors::notSupported;
        if (next.block != first.block || next.number != first.number + length) break;
    }
    return errors::none;
}

ErrorNumber SavedRecordFile::fillWindow(bool useRecordOrder) {
    // Records of 100 bytes come 645 at a time. A record larger than the window size is read alone.
    const DWORD recordsPerWindow = std::max<DWORD>(windowSize / recordSize_, 1);
    DWORD position = currentRecord_;
    DWORD count = std::min(recordsPerWindow, recordCount - currentRecord_);
    if (useRecordOrder && recordOrder_) {
        if (ErrorNumber error = findRun(currentRecord_, currentRecord_ + count - 1, position, count))
            return error;
    }
    // Emptied before the buffer is overwritten, so that a failed read leaves no window that looks
    // valid.
    windowCount_ = 0;
    window_.resize(std::size_t{count} * recordSize_);
    const std::uint64_t offset = headerSize_ + std::uint64_t{position} * recordSize_;
    if (ErrorNumber error = readAt(recordFile_.get(), offset, window_)) return error;
    // Counts in reading order, like currentRecord_, while position is the index in the file.
    windowFirst_ = currentRecord_;
    windowCount_ = count;
    return errors::none;
}

ErrorNumber SavedRecordFile::readRecord(std::vector<BYTE>& data, std::vector<BYTE>* formulas, bool& got,
                                        bool useRecordOrder) {
    got = false;
    // The end of the records is no error; only `got` tells the caller.
    if (currentRecord_ >= recordCount) return errors::none;
    const bool withFormulas = formulas && !formulasDropped_;
    if (!hasSoundSizes(withFormulas)) return setError(recordFileFailed, errors::invalidRecord);
    if (currentRecord_ < windowFirst_ || currentRecord_ - windowFirst_ >= windowCount_) {
        if (ErrorNumber error = fillWindow(useRecordOrder)) return setError(recordFileFailed, error);
    }
    const BYTE* record = window_.data() + std::size_t{currentRecord_ - windowFirst_} * recordSize_;
    data.assign(record, record + recordDataSize_);
    if (withFormulas) {
        // Puts the presence bits, which mark the formulas that have a value, in front of the values. In the
        // file, these bits are at the very end of the record.
        const DWORD presence = bitBytes(recordFormulaCount);
        // With 40 bytes of data, 9 formulas and a formula size of 12, the values are the 10 bytes
        // from 44. In a record of 60 bytes, the presence bits are bytes 58 and 59.
        const BYTE* values = record + recordDataSize_ + gapSize;
        formulas->assign(record + recordSize_ - presence, record + recordSize_);
        formulas->insert(formulas->end(), values, values + recordFormulaSize - presence);
    }
    got = true;
    // Advances only on success, so a call after an error tries the same record again.
    ++currentRecord_;
    return errors::none;
}

ErrorNumber SavedRecordFile::readMemoValue(const RDFieldDefinition& field, std::span<const BYTE> record,
                                           DWORD offset, WORD fieldNumber, SavedMemoValue& value) {
    value = {};
    if (fieldNumber / 8u >= record.size() || std::uint64_t{offset} + sizeof(DWORD) > record.size()) {
        return setError(memoFileFailed, errors::invalidRecord);
    }
    // The record starts with its presence bits, lowest bit first: field 10 is bit 2 of byte 1. A
    // field without a value gives an empty result and no error.
    if (!(record[fieldNumber / 8u] >> (fieldNumber % 8) & 1)) return errors::none;
    const bool isMemo = isMemoType(field.valueType());
    if (!isMemo && !isBlobType(field.valueType())) return errors::none;

    // The record holds only a position in the memo file, where a 4-byte length precedes the
    // content.
    const DWORD position = loadLittle<DWORD>(record.data() + offset);
    BYTE stored[sizeof(DWORD)] = {};
    if (ErrorNumber error = readAt(memoFile_.get(), position, stored)) return setError(memoFileFailed, error);
    const std::uint64_t start = std::uint64_t{position} + sizeof(DWORD);
    const DWORD length = loadLittle<DWORD>(stored);
    // A damaged length is refused before anything is allocated.
    if (start + length > memoFile_->getLength()) return setError(memoFileFailed, errors::endOfFile);

    const GlobalBlockPtr bytes = GlobalBlock::allocate(length);
    if (!bytes) return setError(memoFileFailed, errors::memoryFull);
    if (ErrorNumber error = readAt(memoFile_.get(), start, bytes->bytes()))
        return setError(memoFileFailed, error);
    if (!isMemo) {
        value.blob = bytes;
        value.size = length;
        return errors::none;
    }
    const std::string_view narrow(reinterpret_cast<const char*>(bytes->data()), length);
    // The text ends at its first zero byte, even if the stored length goes further.
    value.text = toWideString(narrow.substr(0, narrow.find('\0')));
    // Five UTF-16 units give 12 bytes, while an empty text keeps size 0.
    if (!value.text.empty()) value.size = static_cast<DWORD>(value.text.length() + 1) * sizeof(char16_t);
    return errors::none;
}

// --- Fields

void SavedRecordFile::addDatabaseFieldItem(RDFieldDefinition& field, WORD kind, LONG value) {
    if (findItem(databaseFieldItems_, field) != databaseFieldItems_.end()) return;
    databaseFieldItems_.push_back({FieldReference(&field, FieldClaim::observe), kind, value});
}

void SavedRecordFile::addFormulaFieldItem(RDFieldDefinition& field, WORD kind, LONG value) {
    if (findItem(formulaFieldItems_, field) != formulaFieldItems_.end()) return;
    // Stores the evaluation time as it is now, so a later change of the field doesn't alter the
    // item.
    formulaFieldItems_.push_back(
        {FieldReference(&field, FieldClaim::observe), kind, value, field.getEvaluationTime()});
}

void SavedRecordFile::dropFormulaFieldItems(bool drop) {
    // Passing false lets readRecord return formulas again, but doesn't bring back cleared items.
    formulasDropped_ = drop;
    if (drop) formulaFieldItems_.clear();
}

std::optional<SavedFieldItem> SavedRecordFile::takeFormulaFieldItem(const RDFieldDefinition& field) {
    const auto found = findItem(formulaFieldItems_, field);
    if (found == formulaFieldItems_.end()) return {};
    // Copied first, because erasing invalidates the iterator. A second call for the same field
    // finds nothing.
    const SavedFieldItem item = *found;
    formulaFieldItems_.erase(found);
    return item;
}

std::size_t SavedRecordFile::countWhileReadingRecords() const {
    return static_cast<std::size_t>(std::ranges::count_if(
        databaseFieldItems_,
        [](const SavedFieldItem& item) { return item.field && item.field->isEvaluatedWhileReading(); }));
}

std::size_t SavedRecordFile::countBeforeReadingRecords() const {
    return static_cast<std::size_t>(std::ranges::count_if(
        databaseFieldItems_,
        [](const SavedFieldItem& item) { return item.field && item.field->isEvaluatedBeforeReading(); }));
}

}  // namespace varnock
