// The description of a compressed batch in a file.
#pragma once

#include "foundation/records/record_fields.h"

namespace varnock {

// A range of bytes in a stored stream.
struct StoredExtent {
    DWORD offset = 0;
    DWORD length = 0;
};

struct RecordIndexState {
    DWORD recordCount = 0;
    DWORD storedRecordSize = 0;  // 0 means the full size
    StoredExtent image;
    std::vector<DWORD> compactionPlan;
    StoredExtent longValues;
    bool hasLongValues = false;

    // Save or load the description as record 109.
    ErrorNumber save(TslvStream& stream) const;
    ErrorNumber load(TslvStream& stream);
    void fields(RecordFields& record);
};

using BatchStates = std::vector<RecordIndexState>;

// Saves or loads successive states. `count` is needed only for loading.
void batchStateFields(RecordFields& record, BatchStates& states, DWORD count);

}  // namespace varnock
