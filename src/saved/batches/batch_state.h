// What a file tells of one compressed batch.
#pragma once

#include "foundation/records/record_fields.h"

namespace varnock {

// Bytes of a stored stream.
struct StoredExtent {
    DWORD offset = 0;
    DWORD length = 0;
};

struct RecordIndexState {
    DWORD recordCount = 0;
    DWORD storedRecordSize = 0;  // 0: the full size
    StoredExtent image;
    std::vector<DWORD> compactionPlan;
    StoredExtent longValues;
    bool hasLongValues = false;

    // Record 109.
    ErrorNumber save(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
    void fields(RecordFields& record);
};

using BatchStates = std::vector<RecordIndexState>;

// Saves or loads the states in a row; only loading needs `count`.
void batchStateFields(RecordFields& record, BatchStates& states, DWORD count);

}  // namespace varnock
