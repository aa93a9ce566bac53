// The reader that makes sort keys from stored records.
#pragma once

#include "saved/batches/batch_store.h"
#include "saved/saved_records/batch_sorting.h"

namespace varnock {

class SRSavedRecords::StoredKeyReader {
public:
    explicit StoredKeyReader(SRSavedRecords& records)
        : records_(records), texts_([this](RecordArea area, const LongValuePart*& part) {
              return records_.storeOf(area)->getLongValues(batch_, part);
          }) {}

    ErrorNumber appendKey(RecordAddress address, bool withFormulas, SortKeyMaker& maker,
                          std::vector<BYTE>& key);
    // Returns the sequence number of the record whose key was read last.
    DWORD sequenceNumber() const noexcept;

private:
    ErrorNumber readImage(RecordArea area, RecordAddress address);

    SRSavedRecords& records_;
    std::vector<BYTE> images_[2];
    WORD batch_ = 0;
    BatchTextReader texts_;
};

}  // namespace varnock
