#include "saved/saved_records/saved_streams.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

constexpr WORD recordStreamVersion = 0x0900;
constexpr WORD longValueStreamVersion = 0x0800;
constexpr WORD lastJoinedMemoVersion = 0x0700;
constexpr WORD firstFormatWithBatches = 0x0801;

constexpr RecordKind directoryRecord{.tag = 45, .version = 0x0701};
constexpr RecordKind wideDirectoryRecord{.tag = 45, .version = 0x0702};

}  // namespace

SavedRecordStreams::SavedRecordStreams(DSReportContext& context)
    : spilled(context),
      stored{{{context, u"SavedRecordsStream", recordStreamVersion},
              {context, u"MemoValuesStream", recordStreamVersion},
              {context, u"FormulaRecordsStream", recordStreamVersion},
              {context, u"IndexStream", recordStreamVersion},
              {context, u"DatabaseSpilledFields", longValueStreamVersion},
              {context, u"FormulaSpilledFields", longValueStreamVersion}}} {}

SavedRecordsDirectory::SavedRecordsDirectory(WORD format)
    : form(format >= firstFormatWithBatches ? Form::batches : Form::whole) {}

bool SavedRecordsDirectory::hasMemosInBatches() const noexcept {
    return form == Form::batches && locators[memoStream].version > lastJoinedMemoVersion;
}

ErrorNumber SavedRecordsDirectory::save(TslvStream& stream) const {
    if (databaseBatches.size() + memoBatches.size() > maxBatches) return setError(errors::resourcesExhausted);
    return saveRecord(
        stream, std::max(databaseSize, formulaSize) > 0xFFFF ? wideDirectoryRecord : directoryRecord, *this);
}

ErrorNumber SavedRecordsDirectory::load(TslvStream& stream) {
    if (ErrorNumber error = loadRecord(stream, wideDirectoryRecord, *this)) return error;
    // Recognises older streams that earlier programs have copied unchanged into a newer file.
    if (form == Form::batches && recordCount > 0 && databaseBatches.empty()) form = Form::whole;
    return errors::none;
}

void SavedRecordsDirectory::fields(RecordFields& record) {
    const auto sizeField = [&](DWORD& size) {
        record.version() >= wideDirectoryRecord.version ? record.int32(size) : record.int16(size);
    };
    sizeField(databaseSize);
    record.int16(memoCount);
    sizeField(formulaSize);
    record.int32(recordCount);
    record.int16(mode);
    record.check(mode <= StoreMode::arrivalOrder);
    record.int16(reservedWords[0]);
    record.int16(keepsMemos);
    record.int16(finished);
    record.int16(unevenBatches);
    record.int16(reservedWords[1]);
    streamFields(record);
}

void SavedRecordsDirectory::streamFields(RecordFields& record) {
    for (const SavedStream stream : {databaseStream, memoStream, formulaStream, indexStream}) {
        record.int32(locators[stream].storageNumber);
        record.int16(locators[stream].version);
        if (locators[stream].version <= recordStreamVersion) continue;
        form = Form::unknown;
        return;
    }
    record.int16(hasIndex);
    record.whileBytesRemain();
    if (!record.more()) form = Form::imploded;
    for (const SavedStream stream : {databaseStream, formulaStream, indexStream, memoStream}) {
        record.int32(locators[stream].baseOffset);
        record.int32(locators[stream].length);
    }
    record.int32(memoPositionOffset);
    record.int32(memoPositionLimit);
    if (form != Form::batches) return;
    batchFields(record);
    for (const SavedStream stream : {databaseLongStream, formulaLongStream}) {
        record.int32(locators[stream].storageNumber);
        record.int16(locators[stream].version);
        record.int32(locators[stream].baseOffset);
        record.int32(locators[stream].length);
    }
}

// Loads or saves the lists of batches. The file has two entries for each of the `memoBatches`: one for its
// records, after the `databaseBatches`, and one for its memos, in a separate list.
void SavedRecordsDirectory::batchFields(RecordFields& record) {
    BatchStates records = databaseBatches;
    BatchStates memoValues;
    for (RecordIndexState items : memoBatches) {
        RecordIndexState& values = memoValues.emplace_back();
        values.recordCount = items.recordCount;
        values.image = std::exchange(items.longValues, {});
        items.hasLongValues = false;
        records.push_back(std::move(items));
    }
    std::size_t counts[] = {records.size(), formulaBatches.size(), indexBatches.size(), memoValues.size()};
    for (std::size_t& count : counts) record.int16(count);
    const auto [recordBatchCount, formulaCount, indexCount, memoBatchCount] = counts;
    record.check(memoBatchCount <= recordBatchCount);
    batchStateFields(record, records, static_cast<DWORD>(recordBatchCount));
    batchStateFields(record, formulaBatches, static_cast<DWORD>(formulaCount));
    batchStateFields(record, indexBatches, static_cast<DWORD>(indexCount));
    if (hasMemosInBatches()) batchStateFields(record, memoValues, static_cast<DWORD>(memoBatchCount));
    if (!record.loading() || record.error()) return;

    const auto firstItems = records.end() - static_cast<std::ptrdiff_t>(memoBatchCount);
    databaseBatches.assign(records.begin(), firstItems);
    memoBatches.assign(firstItems, records.end());
    for (std::size_t batch = 0; batch < memoValues.size(); ++batch) {
        memoBatches[batch].longValues = memoValues[batch].image;
        memoBatches[batch].hasLongValues = true;
    }
}

ErrorNumber SavedRecordsDirectory::loadArchive(CArchive& archive) {
    form = Form::imploded;
    ArchiveFields fields(archive);
    fields.version();
    fields.int16(databaseSize);
    fields.int16(formulaSize);
    fields.int16(memoCount);
    fields.skip16();  // memos of formulas, which were never stored
    fields.int32(recordCount);
    fields.int16(mode);
    if (mode > StoreMode::arrivalOrder) fields.fail(errors::invalidRecord);
    fields.skip16();
    fields.int16(reservedWords[0]);
    fields.int16(keepsMemos);
    fields.int16(finished);
    fields.int16(unevenBatches);
    fields.int16(reservedWords[1]);
    for (const SavedStream stream : {databaseStream, memoStream, formulaStream})
        fields.int32(locators[stream].storageNumber);
    DWORD unusedStream = 0;
    fields.int32(unusedStream);
    fields.int32(locators[indexStream].storageNumber);
    fields.int16(hasIndex);
    return fields.error();
}

}  // namespace varnock
