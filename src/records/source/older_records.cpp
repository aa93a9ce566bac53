// What older files hold gets the present form before anything else is done to it, so that no later step knows
// of them.
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/data/saved_record_file.h"
#include "records/analysis/record_widening.h"
#include "records/source/data_source.h"

namespace varnock {

std::unique_ptr<SavedRecordFile> DSDataSource::takeOldestRecords() {
    if (!analysis_->hasPreviousState()) return {};
    forgetData();
    std::unique_ptr<SavedRecordFile> records = analysis_->takePreviousState();
    dataDate_ = records->savedValueA;
    dataTime_ = records->savedValueB;
    bool hasHeader = false;
    if (records->readHeader(narrowConstants_, hasHeader) || !hasHeader) {
        forgetEarlierRecords();
        return {};
    }
    recordsUnicode_ = false;
    return records;
}

ErrorNumber DSDataSource::widenRecords(SavedRecordFile* oldest) {
    DiagnosticsEvent event(u"Converting older records");
    const ReportRecordLayout* widening = analysis_->getWidening();
    if (!widening || (!oldest && !previousRecords_)) {
        forgetEarlierRecords();
        return errors::none;
    }
    widening->convertConstants(RecordArea::constantDatabase, narrowConstants_, *layout_, constants_);
    const std::unique_ptr<RowReader> reader = oldest ? makeOlderFileReader(*oldest, *widening)
                                                     : makeSavedRecordsReader(*previousRecords_, widening);
    CountedPtr<SRSavedRecords> records(new SRSavedRecords(*context_, layout_, StoreMode::arrivalOrder));
    DSRecordValueBuffer record(layout_);
    for (;;) {
        bool got = false;
        record.beginRecord();
        ErrorNumber error = reader->readNext(record, got);
        if (!error && got) error = reader->readMemos(record);
        if (isFailureOfMachine(error)) return error;
        if (error) {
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
