// The records in older report files: a file with a header and records of one length, and a file with the
// texts and pictures to which the records refer.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/value_types.h"
#include "foundation/files/disk_file.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

class RDFieldManager;

// The place of a record in the record file, for records that are read in another order.
struct SavedRecordPlace {
    static constexpr DWORD recordsPerBlock = 1000;

    WORD block = 0;
    WORD number = 0;

    DWORD index() const noexcept { return block * recordsPerBlock + number; }
};

// An order for reading the records that differs from their order in the file.
class SavedRecordOrder {
public:
    virtual ~SavedRecordOrder() = default;
    // Finds where the file has the record that is at index `record` in this order. Returns false if there is
    // none.
    virtual bool findPlace(DWORD record, SavedRecordPlace& place) const = 0;
};

// A field with which the records were saved.
struct SavedFieldItem {
    FieldReference field{FieldClaim::observe};
    WORD kind = 0;
    LONG value = 0;
    EvaluationTime evaluationTime = EvaluationTime::unknown;
};

// A memo's text or a picture. Without a value, `text` is empty and `blob` null.
struct SavedMemoValue {
    CString text;
    GlobalBlockPtr blob;
    DWORD size = 0;  // in bytes, with the closing zero of a text
};

class SavedRecordFile : public CZObject {
public:
    SavedRecordFile(WORD headerSize, WORD recordSize)
        : recordDataSize_(recordSize), headerSize_(headerSize), recordSize_(recordSize) {}

    // --- Values from the header of the saved data.
    DWORD recordCount = 0;
    WORD recordFormulaCount = 0;
    WORD recordFormulaSize = 0;  // in bytes, with a bit for each formula that says whether it has a value
    LONG savedValueA = -1;
    LONG savedValueB = -1;
    bool readerFlag = false;
    void setFiles(std::unique_ptr<CZFile> recordFile, std::unique_ptr<CZFile> memoFile);
    using FieldWidths = std::unordered_map<const RDFieldDefinition*, WORD>;
    // Computes the layout of the header, which has the values of all formulas that were evaluated before the
    // records. `widths` are the sizes of these values.
    ErrorNumber computeHeaderLayout(const RDFieldManager& fields, const FieldWidths& widths);
    WORD headerSize() const noexcept { return headerSize_; }
    WORD headerCopySize() const noexcept { return headerCopySize_; }
    WORD headerFormulaCount() const noexcept { return headerFormulaCount_; }
    WORD recordSize() const noexcept { return recordSize_; }
    WORD recordDataSize() const noexcept { return recordDataSize_; }

    // --- Reading, record by record. `ok` is false when the header couldn't be read.
    ErrorNumber readHeader(std::vector<BYTE>& header, bool& ok);
    void setRecordOrder(std::unique_ptr<SavedRecordOrder> order) { recordOrder_ = std::move(order); }
    void rewind();
    // `got` is false after the last record. `formulas` receives a bit for each formula, which says whether it
    // has a value, and then the values. It stays unchanged after `dropFormulaFieldItems(true)`.
    ErrorNumber readRecord(std::vector<BYTE>& data, std::vector<BYTE>* formulas, bool& got,
                           bool useRecordOrder);
    // Reads the memo or picture to which a field of `record` refers. `offset` and `fieldNumber` are the
    // field's place in the record.
    ErrorNumber readMemoValue(const RDFieldDefinition& field, std::span<const BYTE> record, DWORD offset,
                              WORD fieldNumber, SavedMemoValue& value);

    // --- The fields with which the records were saved. Each is listed once.
    void addDatabaseFieldItem(RDFieldDefinition& field, WORD kind, LONG value);
    void addFormulaFieldItem(RDFieldDefinition& field, WORD kind, LONG value);
    // With `drop`, records are read without their formulas from now on.
    void dropFormulaFieldItems(bool drop);
    std::optional<SavedFieldItem> takeFormulaFieldItem(const RDFieldDefinition& field);
    std::vector<SavedFieldItem> takeDatabaseFieldItems() { return std::exchange(databaseFieldItems_, {}); }
    std::size_t countWhileReadingRecords() const;
    std::size_t countBeforeReadingRecords() const;

private:
    bool hasSoundSizes(bool withFormulas) const;
    ErrorNumber fillWindow(bool useRecordOrder);
    // Finds the index of a record in the file, and the number of records from there that can be read
    // together, because the file has them in the same order.
    ErrorNumber findRun(DWORD record, DWORD last, DWORD& index, DWORD& length) const;

    WORD recordDataSize_;
    WORD headerSize_;
    WORD recordSize_;
    WORD headerCopySize_ = 0;
    WORD headerFormulaCount_ = 0;
    std::vector<SavedFieldItem> databaseFieldItems_;
    std::vector<SavedFieldItem> formulaFieldItems_;
    bool formulasDropped_ = false;
    std::unique_ptr<CZFile> recordFile_;
    std::unique_ptr<CZFile> memoFile_;
    std::unique_ptr<SavedRecordOrder> recordOrder_;
    DWORD currentRecord_ = 0;
    // Whole records that were read together.
    std::vector<BYTE> window_;
    DWORD windowFirst_ = 0;
    DWORD windowCount_ = 0;
};

}  // namespace varnock
