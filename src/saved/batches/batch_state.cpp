#include "saved/batches/batch_state.h"

namespace varnock {

namespace {

constexpr RecordKind batchStateRecord{.tag = 109, .version = 0x0801};
// The older version is used for batches without long values, so that older programs can read them.
constexpr RecordKind plainBatchStateRecord{.tag = 109, .version = 0x0800};

}  // namespace

void RecordIndexState::fields(RecordFields& record) {
    record.int32(recordCount);
    record.int32(storedRecordSize);
    record.int32(image.offset);
    record.int32(image.length);
    record.list16(compactionPlan, [&](DWORD& word) { record.int32(word); });
    if (record.loading() && record.version() < batchStateRecord.version) return;
    record.whileBytesRemain();
    record.int32(longValues.offset);
    record.int32(longValues.length);
    record.int16(hasLongValues);
}

ErrorNumber RecordIndexState::save(TslvStream& stream) const {
    return saveRecord(stream, hasLongValues ? batchStateRecord : plainBatchStateRecord, *this);
}

ErrorNumber RecordIndexState::load(TslvStream& stream) {
    return loadRecord(stream, batchStateRecord, *this);
}

void batchStateFields(RecordFields& record, BatchStates& states, DWORD count) {
    record.elements(states, count, [&](RecordIndexState& state) { record.object(state); });
}

}  // namespace varnock
