// The first pass: reads, selects, totals and saves the records. It has no thread of its own, but runs in
// slices, as far as callers need it. Between two records the host processes its messages, which may change or
// finish the pass, so the loops keep their state in the data source, not in local variables.
#include <cassert>
#include <ctime>

#include "database/definition/database_definition.h"
#include "database/queries/query_callback.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/document/summary_info.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

constexpr DWORD recordsPerContinuation = 1000;
constexpr DWORD recordsReadAhead = 100;
constexpr DWORD progressInterval = 500;

// Reads a coarse clock, which is fast enough for every record.
DWORD coarseMilliseconds() noexcept {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return static_cast<DWORD>(now.tv_sec * 1000 + now.tv_nsec / 1000000);
}

}  // namespace

// A scope in which the source is marked as busy, so that nobody deletes it.
class DSDataSource::Running {
public:
    Running(Control& control, DWORD pollInterval)
        : control_(control), formerInterval_(std::exchange(control.pollInterval, pollInterval)) {
        ++control.busyCount;
    }
    explicit Running(Control& control) : Running(control, control.pollInterval) {}
    ~Running() {
        --control_.busyCount;
        control_.pollInterval = formerInterval_;
    }

private:
    Control& control_;
    DWORD formerInterval_;
};

// --- Entry points

ErrorNumber DSDataSource::readAll(DSStatusSink* sink, std::optional<DWORD> stopCount) {
    if (startingBackground_) return errors::none;
    DiagnosticsEvent event(u"Start Background Processing");
    const Running running(control_, 250);
    const CountedPtr<DSStatusSink> own = sink_;
    const CountedPtr<DSStatusSink> told = sink ? sink : own.get();
    startingBackground_ = true;
    if (own) own->setIdle(false);
    const bool wasComplete = run_.valid.all();
    if (!wasComplete) pollHost(true);
    const ErrorNumber error = doFirstPass({.sink = told.get(), .stopCount = stopCount});
    startingBackground_ = false;
    if (told && !error) {
        told->setTotalRecords(getSavedRecordCount());
        told->recordProgress(getSavedRecordCount(), getSavedRecordCount());
    }
    if (own) own->setIdle(true);
    return error ? setError(sourceErrors::backgroundProcessing, error) : errors::none;
}

ErrorNumber DSDataSource::readSlice(bool& done, const bool* stopFlag) {
    DiagnosticsEvent event(u"Continuing the first pass");
    if (isStopped()) {
        done = true;
        return errors::none;
    }
    const Running running(control_);
    return doFirstPass({.stopRecord = counts_.selected + recordsPerContinuation - 1, .stopFlag = stopFlag});
}

// Reads far enough to print `record`: up to the next record, and to the end of groups whose totals are
// printed before their records.
ErrorNumber DSDataSource::readUpTo(DWORD record, DSStatusSink* sink) {
    if (!changesHandled_ || twoPassesNeeded_ || (run_.valid.savedRecords && !run_.valid.view())) {
        DiagnosticsEvent event(u"Two passes needed, first not finished");
        const Running running(control_, 500);
        return doFirstPass({.sink = sink});
    }
    const Running running(control_);
    if (std::uint64_t{record} + 1 >= counts_.selected || !totaller_) {
        if (ErrorNumber error = doFirstPass({.sink = sink, .stopRecord = record + recordsReadAhead}))
            return error;
    }
    const WORD level = run_.analysis->getLookAheadLevel();
    return level == FirstPassAnalysisObject::noLookAhead ? errors::none : completeGroup(level, record, sink);
}

ErrorNumber DSDataSource::completeGroup(WORD level, DWORD record, DSStatusSink* sink) {
    const Running running(control_);
    while (!run_.valid.all() && totaller_ && !totaller_->isGroupComplete(record, level)) {
        if (isStopped()) return setError(errors::userCancelled);
        if (ErrorNumber error =
                doFirstPass({.sink = sink, .stopRecord = counts_.selected + recordsReadAhead})) {
            return error;
        }
    }
    return errors::none;
}

ErrorNumber DSDataSource::fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                                      DSStatusSink* sink) {
    // The outermost level at which one of the tried records begins a group. If that record is rejected, the
    // accepted record is marked as the group's first instead.
    std::optional<WORD> begunLevel;
    for (DWORD number = request.record;; request.forward ? ++number : --number) {
        if (!totaller_ || !run_.valid.all() || !run_.records->isLoaded()) {
            ErrorNumber error = loadSavedData(sink);
            if (!error) getTotaller();
            if (!error && (!run_.valid.all() || !changesHandled_)) error = readUpTo(number, sink);
            if (error) return setError(sourceErrors::fetchingRecord, error);
        }
        adoptRecord(record);
        record.marks = {};
        record.recordNumber = number;
        record.setAtEnd(true);
        if (!totaller_ || (!totaller_->isFinished() && (twoPassesNeeded_ || isStopped())))
            return isStopped() ? setError(errors::userCancelled) : errors::none;
        if (ErrorNumber error = totaller_->markRecord(number, record)) {
            return setError(sourceErrors::fetchingRecord, error);
        }
        if (record.isAtEnd()) return errors::none;
        if (record.marks.beginsGroup)
            begunLevel = std::min(record.marks.beginLevel, begunLevel.value_or(0xFFFF));

        bool keep = true;
        if (ErrorNumber error = selectForPrinting(record, request.applyGroupSelection, keep)) {
            return setError(sourceErrors::fetchingRecord, error);
        }
        if (keep) {
            if (begunLevel) record.marks = {true, *begunLevel, record.marks.endsGroup, record.marks.endLevel};
            return errors::none;
        }
        const Running running(control_);
        const bool atBound =
            request.forward ? number >= request.bound : number == 0 || number <= request.bound;
        if (atBound) {
            record.setAtEnd(true);
            return errors::none;
        }
        if (pollHost(false) || control_.halted) return setError(errors::userCancelled);
        // Clears the values computed for the rejected record. Clears totals only when searching backwards:
        // otherwise, the first record of the next group clears them.
        record.clearOnDemandValues();
        if (!request.forward) record.clearLevelValues(0);
    }
}

// --- The pass

ErrorNumber DSDataSource::doFirstPass(Slice slice) {
    DiagnosticsEvent event(u"Do First Pass");
    event.logInt(u"stopRecord", static_cast<LONG>(slice.stopRecord.value_or(0)));
    if (!run_.analysis) return setError(errors::notSupported);
    if (!slice.sink) slice.sink = sink_.get();
    const CountedPtr<DSStatusSink> keptSink = slice.sink;
    if (ErrorNumber error = loadSavedData(slice.sink)) return error;
    if (!changesHandled_ && !isStopped()) {
        if (ErrorNumber error = handleReportChanges({run_.analysis, {}}, *run_.analysis)) return error;
    }
    if (!run_.valid.all() && !control_.halted) {
        firstPassFinished_ = false;
        const ErrorNumber error = guarded([&]() -> ErrorNumber {
            if (!run_.valid.savedRecords && !root_) return runFirstPass(slice);
            if (ErrorNumber failed = run_.valid.savedRecords ? errors::none : takeOverDataSource(slice.sink))
                return failed;
            return recycleSavedRecords(slice);
        });
        // A failed search isn't marked as a failed run, which would undo an unfinished refresh.
        if (error) {
            return cleanUpAfterError(
                getDataSourceManager().isSearching() ? error : setError(sourceErrors::firstPass, error));
        }
    }
    if (!run_.valid.all() || std::exchange(firstPassFinished_, true)) return errors::none;
    event.logString(u"Marking first pass as finished", {});
    closeIdleConnections();
    return errors::none;
}

ErrorNumber DSDataSource::runFirstPass(const Slice& slice) {
    DiagnosticsEvent event(u"Regenerating saved records");
    bool ended = false;
    ErrorNumber error = reader_ || isStopped() ? errors::none : beginReading(slice.sink);
    if (!error) error = readRecords(slice, ended);
    if (isJobCancelled() && wantsDataReadSoFar()) {
        document().jobCancel().withdraw();
        error = errors::none;
        ended = true;
    }
    // A cancel may make a query or formula fail, so errors after a cancel are ignored.
    if (error && !isJobCancelled())
        return error == sourceErrors::processingLimit ? error : setError(sourceErrors::recordLoop, error);
    if (ended && slice.sink) {
        slice.sink->readingRecords(counts_.selected, counts_.read, false, bool(run_.previousRecords));
        slice.sink->setTotalRecords(counts_.selected);
        slice.sink->recordProgress(1, 1);
    }
    // The pass may be finished already, because the sink lets the host process messages.
    if (run_.valid.savedRecords) return errors::none;
    if (isStopped()) {
        event.logStop(control_.halted ? u"halt background processing" : u"Cancelled");
        invalidateSavedRecords();
        changesHandled_ = false;
        if (isWaiting()) restoreFormerRun();
        return errors::none;
    }
    error = ended && reader_ ? finishFirstPass(slice.sink) : errors::none;
    return error ? setError(sourceErrors::recordLoop, error) : errors::none;
}

// Whether the user, after a cancel, wants a report of the records read so far. Subreports are never made from
// incomplete data, because nothing would show that records are missing.
bool DSDataSource::wantsDataReadSoFar() const {
    return reader_ && !control_.halted && counts_.selected > 0 && !document().isSubreport() &&
           reader_->origin() == RowReader::Origin::database && askUseDataReadSoFar();
}

ErrorNumber DSDataSource::beginReading(DSStatusSink* sink) {
    if (!run_.previousRecords && sink) sink->stageNotice(StatusStage::accessingDatabase);
    if (reader_ || isStopped() || run_.valid.savedRecords) return errors::none;
    if (ErrorNumber error = createTotaller()) return error;

    std::unique_ptr<RowReader> reader;
    const DSKeyList order = run_.analysis->orderForReading();
    bool comeSorted = !order.empty() && (run_.previousRecords || run_.isPreSorted);
    if (run_.previousRecords) {
        if (ErrorNumber error = run_.analysis->checkSelectedKeys(*this))
            return setError(sourceErrors::beginningToRead, error);
        comeSorted = comeSorted || run_.previousRecords->cameSorted();
        reader = makeSavedRecordsReader(*run_.previousRecords, order);
    } else {
        if (!database()) return setError(sourceErrors::beginningToRead, sourceErrors::cannotOpenDatabase);
        bool hasConstants = false;
        ErrorNumber error = openDatabaseReader(*database(), *run_.analysis, *this, reader);
        if (!error) error = reader->readConstants(run_.constants, hasConstants);
        if (!error && hasConstants) error = evaluateConstantFormulas();
        if (error) return setError(sourceErrors::beginningToRead, error);
        run_.selection = ReadSelection(document());
        if (!getDataSourceManager().isSearching()) run_.reading = document().getNextGeneration();
        run_.analysis->forgetUnreadSummaries();
    }
    const bool inOrder = totallerTakesSortedInput_ || run_.analysis->sortKeys().empty();
    run_.records = new SRSavedRecords(*context_, run_.layout,
                                      inOrder ? StoreMode::arrivalOrder : StoreMode::sortedInBatches);
    run_.records->setModeAndKeys(run_.analysis->sortKeys(), false);
    run_.records->setCameSorted(comeSorted);
    run_.view->setSavedRecords(run_.records.get());
    run_.view->setKeyList(run_.analysis->sortKeys());
    assert(!separatePass_);
    reader_ = std::move(reader);
    control_.lastProgress.reset();
    // Drops the saved picture of page 1, which shows the old data. Subreports don't, because they may be read
    // for a later page.
    if (!document().isSubreport() && !hasDrillDownParameters()) document().dropPreviewPicture();
    return errors::none;
}

ErrorNumber DSDataSource::readRecords(const Slice& slice, bool& ended) {
    const TimingScope timing(document().timingStatistics(), TimingCategory::firstPass);
    const bool hasLimits = database() && database()->getCallbackObject();
    while (reader_ && !isStopped() && !ended) {
        if (slice.stopCount && counts_.selected >= *slice.stopCount) {
            ended = true;
            break;
        }
        if (slice.pausesAt(counts_.selected)) break;

        bool got = false;
        currentRecord_->beginRecord();
        if (ErrorNumber error = reader_->readNext(*currentRecord_, got)) {
            return setError(sourceErrors::readingRecord, error);
        }
        ended = !got;
        if (ended) break;
        if (ErrorNumber error = processRecord()) return error;
        if (ErrorNumber error = hasLimits ? checkProcessingLimits(ended) : errors::none) return error;
        if (slice.sink && isProgressUpdateDue()) reportReading(*slice.sink, reader_->expectedCount());
        pollHost(false);
    }
    return errors::none;
}

ErrorNumber DSDataSource::processRecord() {
    ++counts_.read;
    DSRecordValueCache& record = *currentRecord_;
    const bool hasMemos = !run_.layout->memoSlots().empty();
    const bool memosFirst = hasMemos && run_.analysis->readsMemoFieldsFirst();
    if (ErrorNumber error = memosFirst ? reader_->readMemos(record) : errors::none) {
        return setError(sourceErrors::readingRecord, error);
    }
    if (ErrorNumber error = evaluateReadTimeFormulas(run_.plan.formulasToSelectBy)) return error;
    bool keep = true;
    if (ErrorNumber error = selectRecord(!reader_->isSelectionDone(), keep)) return error;
    if (!keep) return reader_->origin() == RowReader::Origin::database ? errors::none : keepRejectedRecord();
    if (ErrorNumber error = evaluateReadTimeFormulas(run_.plan.otherFormulas)) return error;
    if (ErrorNumber error = hasMemos && !memosFirst ? reader_->readMemos(record) : errors::none) {
        return setError(sourceErrors::readingRecord, error);
    }
    // Totals the record before storing it, because the totaller writes group numbers into the record.
    if (ErrorNumber error = totalRecord()) return error;
    ++counts_.selected;
    return run_.records->addRecord(record);
}

// Stores a saved record that the selection rejects, because it may be the only copy and a later selection may
// need it.
ErrorNumber DSDataSource::keepRejectedRecord() {
    if (ErrorNumber error =
            run_.layout->memoSlots().empty() ? errors::none : reader_->readMemos(*currentRecord_)) {
        return setError(sourceErrors::readingRecord, error);
    }
    rejected_.resize(run_.records->recordCount());
    rejected_.push_back(true);
    return run_.records->addRecord(*currentRecord_);
}

ErrorNumber DSDataSource::leaveOutRejectedRecords() {
    if (rejected_.empty()) return errors::none;
    rejected_.resize(run_.records->recordCount());
    std::size_t number = 0;
    BatchOrder arrival;
    return run_.view->applyBlockSelections([&](WORD batch, DWORD, std::span<BYTE> selected) -> ErrorNumber {
        if (ErrorNumber error = run_.records->findArrivalOrder(batch, arrival)) return error;
        for (const WORD index : arrival.order) {
            if (!rejected_[number++]) setBatchBit(selected, index);
        }
        return errors::none;
    });
}

ErrorNumber DSDataSource::checkProcessingLimits(bool& reached) const {
    const DBQueryCallback* callback = database()->getCallbackObject();
    if (!callback || reader_->origin() != RowReader::Origin::database) return errors::none;
    const bool stops = callback->getStopAtLimit();
    const auto passes = [stops](DWORD count, DWORD limit) {
        return limit > 0 && (stops ? count >= limit : count > limit);
    };
    reached = passes(counts_.selected, callback->getRecordLimit()) ||
              passes(counts_.read, callback->getReadLimit());
    return reached && !stops ? setError(sourceErrors::processingLimit) : errors::none;
}

ErrorNumber DSDataSource::finishFirstPass(DSStatusSink* sink) {
    if (reader_->origin() == RowReader::Origin::database) {
        DiagnosticsEvent(u"End reading from database")
            .logInt(u"Total records read", static_cast<LONG>(counts_.read));
    }
    reader_.reset();
    currentRecord_->releaseRecord();
    if (ErrorNumber error = run_.records->finishWriting()) return error;
    run_.view->buildBlocks();
    if (ErrorNumber error = leaveOutRejectedRecords()) return error;
    rejected_ = {};
    // The steps that can fail come before the former run is dropped, because a failure restores that run.
    const bool isSearching = getDataSourceManager().isSearching();
    if (ErrorNumber error = isSearching && former_ ? compareWithFormerRun() : errors::none) return error;
    if (ErrorNumber error = keepFinalVariables()) return error;
    forgetEarlierRecords();
    run_.analysis->markRecordsRead();
    run_.valid = {.savedRecords = true, .formulas = true};
    // With subreports, keeps the former run until they have been read, too.
    if (former_ && !isSearching && document().rootData().subreportDocuments().empty()) dropFormerRun();
    return finishTotals(sink);
}

// Drops the results of an unfinished pass, and halts the source until the next check for changes.
ErrorNumber DSDataSource::cleanUpAfterError(ErrorNumber error) {
    DiagnosticsEvent event(u"Data source doing error cleanup");
    event.logString(u"Halting background processing", {});
    const CZErrorInfoPtr recorded = ensureCurrentError(error);
    if (!run_.valid.savedRecords) {
        invalidateSavedRecords();
        if (isWaiting()) restoreFormerRun();
    } else {
        abandonSeparatePass();
    }
    firstPassFinished_ = true;
    changesHandled_ = false;
    control_.halted = true;
    return setCurrentError(recorded);
}

// --- Polling and progress

bool DSDataSource::pollHost(bool force) {
    control_.lastPoll = coarseMilliseconds();
    if (force || control_.lastPoll - control_.lastPump > control_.pollInterval) {
        control_.lastPump = control_.lastPoll;
        const Running running(control_);
        while (!isStopped() && document().isCancelRequested()) {
        }
    }
    return isJobCancelled();
}

bool DSDataSource::isProgressUpdateDue() {
    if (control_.lastProgress && control_.lastPoll - *control_.lastProgress <= progressInterval) return false;
    control_.lastProgress = control_.lastPoll;
    return true;
}

void DSDataSource::reportReading(DSStatusSink& sink, DWORD expected) {
    const RowReader::Origin origin = reader_ ? reader_->origin() : RowReader::Origin::savedRecords;
    const DWORD read = counts_.read;
    sink.readingRecords(counts_.selected, read, false, origin == RowReader::Origin::savedRecords);
    sink.setTotalRecords(std::max(expected, read));
    // `expected` is 0 while the total is unknown; the sink then shows no progress.
    sink.recordProgress(read, expected);
}

}  // namespace varnock
