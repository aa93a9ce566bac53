// What older files hold gets the present form before anything else is done to it, so that no later step knows
// of them.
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
    SavedRecordFile* const file = analysis_->previousState();
    if (!file) return errors::none;
    forgetData();
    dataDate_ = file->savedValueA;
    dataTime_ = file->savedValueB;
    bool hasHeader = false;
    clearCurrentError();
    const ErrorNumber error = file->readHeader(narrowConstants_, hasHeader);
    if (error && ensureCurrentError(error)->isOfMachine()) return error;
    if (error || !hasHeader) {
        forgetEarlierRecords();
        return errors::none;
    }
    recordsUnicode_ = false;
    records = file;
    return errors::none;
}

ErrorNumber DSDataSource::widenRecords(SavedRecordFile* oldest) {
    DiagnosticsEvent event(u"Converting older records");
    const ReportRecordLayout* widening = analysis_->getWidening();
    if (!widening || (!oldest && !previousRecords_)) {
        forgetEarlierRecords();
        return errors::none;
    }
    widening->convertConstants(RecordArea::constantDatabase, narrowConstants_, *layout_, constants_);
    const std::unique_ptr<RowReader> reader =
        oldest ? makeOlderFileReader(*oldest, *widening)
               : makeSavedRecordsReader(*previousRecords_, DSKeyList(), widening);
    const CancelPollingOff quiet(document().rootReport());
    if (sink_) sink_->readingRecords(0, reader->expectedCount(), true, false);
    CountedPtr<SRSavedRecords> records(new SRSavedRecords(*context_, layout_, StoreMode::arrivalOrder));
    DSRecordValueBuffer record(layout_);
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
    previousRecords_ = records;
    // They fit the report as it is now, and no more what it was before.
    recordsAnalysis_.reset();
    return errors::none;
}

}  // namespace varnock
