// The sorting of the records in one batch.
#pragma once

#include <functional>

#include "platform/memory/kept_blocks.h"
#include "rows/values/memo_blob_value.h"
#include "saved/batches/long_values.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

class RecordBatch;

// Gives access to the long texts of records in batches, which sort keys and indexes need.
class BatchTextReader final : private LongTextSource {
public:
    // Returns the long values of the batch whose record is being read.
    using Parts = std::function<ErrorNumber(RecordArea area, const LongValuePart*& part)>;

    explicit BatchTextReader(Parts parts) : parts_(std::move(parts)) {}

    // Returns access to all values of a record: those from the database, those of formulas, and its long
    // texts. Valid until the next call.
    const RecordImages& imagesOf(const BYTE* database, const BYTE* formula) noexcept {
        return images_ = {database, formula, this};
    }
    // Returns the first error since the last call.
    ErrorNumber takeError() noexcept { return std::exchange(error_, errors::none); }

private:
    const char16_t* findLongText(const ValueSlot& slot) override;

    Parts parts_;
    RecordImages images_;
    DSMemoBlobValue text_;
    ErrorNumber error_;
};

// Two batches that aren't packed yet, with the database values and the formula values of the same records.
// Either may be null.
class FilledBatches {
public:
    FilledBatches(const RecordBatch* database, const RecordBatch* formula);

    WORD number() const noexcept;
    DWORD count() const noexcept;
    // Returns the record's images, which are valid until the next call.
    const RecordImages& record(DWORD index);
    ErrorNumber takeError() noexcept { return texts_.takeError(); }

private:
    const RecordBatch* batches_[2];
    std::vector<BYTE> images_[2];
    BatchTextReader texts_;
};

// Sorts the records of a batch by keys that are added one by one. Reuses its memory for the next batch.
class BatchSorter {
public:
    // Returns the buffer to which callers append the next record's key before they call `endRecord`.
    std::vector<BYTE>& keyBytes() noexcept { return bytes_; }
    // Ends a record whose key was appended. Among equal keys, the lower `rank` comes first.
    void endRecord(DWORD rank);
    // Returns the order of the records added since the last call. `keys` receives their distinct keys in
    // order, each after its size.
    BatchOrder sort(KeptVector<BYTE>* keys = nullptr);
    ErrorNumber sort(FilledBatches& batches, SortKeyMaker& maker, BatchOrder& order,
                     KeptVector<BYTE>* keys = nullptr);

private:
    struct Entry {
        DWORD start;
        DWORD size;
        DWORD rank;
        WORD index;
    };

    std::vector<BYTE> bytes_;
    std::vector<Entry> entries_;
};

}  // namespace varnock
