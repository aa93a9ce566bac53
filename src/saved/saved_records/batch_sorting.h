// The order of the records inside one batch.
#pragma once

#include <functional>

#include "platform/memory/kept_blocks.h"
#include "rows/values/memo_blob_value.h"
#include "saved/batches/long_values.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

class RecordBatch;

// Lets those who compare records of batches see their long texts.
class BatchTextReader final : private LongTextSource {
public:
    // Answers the long values of the batch whose record is being read.
    using Parts = std::function<ErrorNumber(RecordArea area, const LongValuePart*& part)>;

    explicit BatchTextReader(Parts parts) : parts_(std::move(parts)) {}

    // They stand until the next call.
    const RecordImages& imagesOf(const BYTE* database, const BYTE* formula) noexcept {
        return images_ = {database, formula, this};
    }
    // The first failure since the last call.
    ErrorNumber takeError() noexcept { return std::exchange(error_, errors::none); }

private:
    const char16_t* findLongText(const ValuePlace& place) override;

    Parts parts_;
    RecordImages images_;
    DSMemoBlobValue text_;
    ErrorNumber error_;
};

// The closed or growing batches of both images, until they are packed. Either may be missing.
class FilledBatches {
public:
    FilledBatches(const RecordBatch* database, const RecordBatch* formula);

    WORD number() const noexcept;
    DWORD count() const noexcept;
    // Until the next call.
    const RecordImages& record(DWORD index);
    ErrorNumber takeError() noexcept { return texts_.takeError(); }

private:
    const RecordBatch* batches_[2];
    std::vector<BYTE> images_[2];
    BatchTextReader texts_;
};

// Takes the keys of a batch's records one by one, and keeps its memory for the next batch.
class BatchSorter {
public:
    // The next record's key is appended to this; `endRecord` follows. Of equal keys the lower rank comes
    // first.
    std::vector<BYTE>& keyBytes() noexcept { return bytes_; }
    void endRecord(DWORD rank);
    // Of the records since the last call. `keys` gets their distinct keys in order, each behind its size.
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
