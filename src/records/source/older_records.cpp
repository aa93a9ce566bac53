// The conversion of records from older files. It runs before all other steps, so that they need to handle
// only the current format.
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/data/saved_record_file.h"
#include "records/analysis/record_widening.h"
#include "records/document/data_document.h"
#include "records/source/cancel_polling.h"
#include "records/source/data_source.h"

namespace varnock {

ErrorNumber DSDataSource::beginWithOldestRecords(SavedRecordFile*& records) {
    records = nullptr;
    SavedRecordFile* const file = run_.analysis->previousState();
    if (!file) return errors::none;
    forgetData();
    run_.dataDate = file->savedValueA;
    run_.dataTime = file->savedValueB;
    bool hasHeader = false;
    clearCurrentError();
    const ErrorNumber error = file->readHeader(run_.narrowConstants, hasHeader);
    if (error && ensureCurrentError(error)->isOfMachine()) return error;
    if (error || !hasHeader) {
        forgetEarlierRecords();
        return errors::none;
    }
    run_.isUnicode = false;
    records = file;
    return errors::none;
}

ErrorNumber DSDataSource::widenRecords(SavedRecordFile* oldest) {
    DiagnosticsEvent event(u"Converting older records");
    const ReportRecordLayout* widening = run_.analysis->getWidening();
    if (!widening || (!oldest && !run_.previousRecords)) {
        forgetEarlierRecords();
        return errors::none;
    }
    widening->convertConstants(RecordArea::constantDatabase, run_.narrowConstants, *run_.layout,
                               run_.constants);
    const std::unique_ptr<RowReader> reader =
        oldest ? makeOlderFileReader(*oldest, *widening)
               : makeSavedRecordsReader(*run_.previousRecords, DSKeyList(), widening);
    const CancelPollingOff quiet(document().rootReport());
    if (sink_) sink_->readingRecords(0, reader->expectedCount(), true, false);
    CountedPtr<SRSavedRecords> records(new SRSavedRecords(*context_, run_.layout, StoreMode::arrivalOrder));
    DSRecordValueBuffer record(run_.layout);
    clearCurrentError();
    for (;;) {
        bool got = false;
        record.beginRecord();
        ErrorNumber error = reader->readNext(record, got);
        if (!error && got) error = reader->readMemos(record);
        if (error) {
            if (ensureCurrentError(error)->isOfMachine()) return error;
            event.logStop(u"The records are damaged");
            forgetEarlierRecords();
            return errors::none;
        }
        if (!got) break;
        if (ErrorNumber failed = records->addRecord(record)) return failed;
    }
    if (ErrorNumber error = records->finishWriting()) return error;
    forgetEarlierRecords();
    run_.previousRecords = records;
    return errors::none;
}

}  // namespace varnock
