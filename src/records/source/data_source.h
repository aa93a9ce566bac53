// The data source, which keeps the records it has read and redoes only what a change of the report affects.
//
// Reading a database takes long, and a report often changes before it is shown again. A data source therefore
// keeps its last run (record_run.h): the saved records, the values of their formulas, and their selection,
// order and totals. Each of these parts has a flag in `RunValidity`, which tells whether it is still valid.
// Before the report is shown again, `DataSourceManager` compares it with its former state, and the data
// source clears the flags of the parts that the changes affect. Only these parts are then redone.
//
// For example, a report has read 149 orders with the selection `{Orders.Amount} > 50`, and totals them by
// region. What is redone if the report now ...
//
//     sorts by another field that it shows        the saved records are sorted
//     shows another total of the amounts          the totals are computed
//     totals a formula whose text has changed     the formulas are evaluated, and the totals computed
//     adds `and {Orders.Region} = "North"`        36 of the 149 records are selected, and the totals computed
//     selects `{Orders.Amount} > 20` or `> 100`   the database is read
//     shows a new column                          the database is read
//
// Orders that are rejected while the database is read aren't saved. A new selection can therefore use the
// saved ones only if it still has all conditions with which the database was read (read_selection.h). Only
// the texts of the conditions are compared, so `> 100` isn't known to be stricter than `> 50`.
//
// A pass goes through the records one by one. There are two kinds:
// - The first pass (`runFirstPass`) makes a complete run. It usually reads the database. But if, for example,
//   the text of a formula that counts records has changed, it reads the saved records again in the order in
//   which the database would return them (`RecordRun::previousRecords`).
// - A separate pass (`recycleSavedRecords`) goes through the saved records to redo invalid parts.
//
// Both add each selected record to its totals in `totalRecord`. If a report was saved with its data,
// `loadTotaller` loads the totals instead. The diagnostics log (scripts/log) tells what was redone, and why.
//
// What must always hold:
// - After any change, the report shows the same as if it had read the same rows from the database again.
//   `effectsOf` decides what is redone, so each new kind of change (change_set.h) needs its effects there.
// - Between two records, a pass may pause, and the host may change the report. The state of a pass is
//   therefore in members, not in local variables.
// - `setRecordsAside` keeps the former run until a new one has replaced it, because reading the database may
//   fail or be cancelled (former_run.cpp).
//
// The headings in the class name the files that define the functions below them.
#pragma once

#include "foundation/objects/observed_ptr.h"
#include "platform/threads/job_cancel.h"
#include "records/analysis/analysis_host.h"
#include "records/analysis/change_set.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source_base.h"
#include "records/source/record_plan.h"
#include "records/source/row_reader.h"
#include "records/source/stored_run.h"
#include "rows/buffers/record_supplier.h"
#include "rows/buffers/record_value_cache.h"
#include "rows/context/report_context.h"
#include "rows/progress/status_sinks.h"
#include "saved/bursting/bursting_selection.h"
#include "totals/tree/totaller.h"
#include "totals/tree/totals_host.h"

namespace varnock {

class DiagnosticsEvent;
class SavedRecordFile;
struct SpecialValue;

class DSDataSource final : public DSDataSourceBase,
                           private RecordSupplier,
                           private TotalsHost,
                           private SelectionSource {
public:
    DSDataSource(DataDocument& document, DSReportContext& context, const DSDataSourceParameters& parameters);
    ~DSDataSource() override;

    Kind getKind() const noexcept override { return Kind::reading; }
    DSDataSource& recordHolder() const noexcept override { return const_cast<DSDataSource&>(*this); }
    DSDataSourceBase& getDrillDownRoot() const noexcept override;
    // Returns the source whose records this one shows, if it selects only records that trigger alerts;
    // otherwise null.
    DSDataSource* sourceOfRecords() const noexcept { return root_ ? &root_->recordHolder() : nullptr; }
    DWORD getSavedRecordCount() const override { return run_.records ? run_.records->recordCount() : 0; }
    DWORD getSelectedRecordCount() const override { return counts_.selected; }
    // Whether the selection has left out some of the saved records, or may have done so.
    bool leavesRecordsOut() const noexcept {
        return former_ || run_.view->hasRecordFilter() || run_.view->lostRecordFilter();
    }

    // --- For cursors and drill-downs (data_source.cpp).
    // Sets the record's layout, and lets the record load its values from this source.
    void adoptRecord(DSRecordValueCache& record);
    const RecordPlan& plan() const noexcept { return run_.plan; }
    const RecordLayout& layout() const noexcept { return *run_.layout; }
    const DSConstantRecordBuffer& constants() const noexcept { return run_.constants; }
    // Returns the totaller; null before totalling begins, or if the saved totals can't be read. Loads saved
    // totals from the report's file on first use.
    DSTotaller* getTotaller();
    // Returns a number that changes whenever the totaller is created, finished or deleted.
    DWORD totalsVersion() const noexcept { return totalsVersion_; }
    // Makes this source show only the records of `root` that trigger the selected alerts. It is deleted with
    // `root`.
    void showRecordsOf(DSDataSource& root);
    // Whether a pass is running further up the call stack.
    bool isBusy() const noexcept { return control_.busyCount > 0; }
    // Whether the records are stored in print order.
    bool isRecordsPreSorted() const noexcept { return run_.isPreSorted; }
    // Collects the selection's conditions that the database can check. Sets `exact` if these are all
    // conditions.
    ErrorNumber simplifyRecordSelection(SelectionConditionTree& conditions, bool& exact);
    ErrorNumber verifySavedRecords() const;
    // Unpacks the saved records of older files. If this fails, they stay packed in the file.
    ErrorNumber expandOlderRecords() const;
    // Loads the saved records. If they are damaged, drops them, so that the next pass reads the database.
    // Other errors, such as too little memory, change nothing.
    ErrorNumber loadSavedData(DSStatusSink* sink = nullptr);
    // Moves the saved data to temporary files, so that a save can leave it out while the report keeps it.
    ErrorNumber discardSavedData();

    // Called after loading, with the current values of special fields. Replaces them by the values with which
    // the saved formulas were evaluated, so that the next check detects differences.
    void takeFormerValues(std::vector<SpecialValue>& present) const;

    // --- In the report's file (stored_run.cpp).
    // Fills `run` with the data to save. Writes the totals and constants to their own streams at once.
    ErrorNumber handOutRun(StoredRun& run);
    // Restores a run from the report's file. Its totals and records are loaded on first use.
    ErrorNumber restoreRun(StoredRun run, FirstPassAnalysisObject& analysis);

    // --- Variables (record_steps.cpp).
    FLFormulaVariableSet& formulaVariables() const noexcept { return *variables_; }
    // Restores the formula variables from a snapshot or, if `variables` is null, as they were after the first
    // pass.
    ErrorNumber restoreFormulaVariables(const FLFormulaVariableSet* variables);
    ErrorNumber snapshotFormulaVariables(FLFormulaVariableSet::Mode mode,
                                         CountedPtr<FLFormulaVariableSet>& snapshot);
    // Returns the source whose shared variables this subreport uses, or null if it uses its own.
    DSDataSource* sharedVariablesSource() const noexcept { return mainSource_.get(); }
    void shareVariablesOf(DSDataSource* main) { mainSource_ = main; }

    // --- Reading (first_pass.cpp).
    ErrorNumber fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                            DSStatusSink* sink) override;
    // Reads more records until the group that contains `record` at this level is complete.
    ErrorNumber completeGroup(WORD level, DWORD record, DSStatusSink* sink);
    // Stops reading until the next check for changes, because the report is changing.
    void halt() noexcept { control_.halted = true; }

    // --- Changes of the report (report_changes.cpp).
    // Notes changes that the next check can't find by comparing the report with its previous state, such as
    // new parameter values.
    void noteChanges(const ReportChangeSet& changes) noexcept;
    // Returns which parts of `run` must be redone because of its pending changes and those in `now`.
    ChangeEffects effectsOf(const RecordRun& run, const ReportState& now) const;
    // Drops data that report changes have made invalid, and prepares the next pass. A pass that reads the
    // database uses `ofSet`, the analysis that all sources of the same levels share.
    ErrorNumber handleReportChanges(const ReportState& now, FirstPassAnalysisObject& ofSet);
    // Whether the data matches the report as of the last check for changes.
    bool hasHandledChanges() const noexcept { return changesHandled_; }
    // Marks the report's changes as unhandled: until the next check, a save writes only the raw records.
    void markOutOfDate() noexcept { changesHandled_ = false; }

    // --- The current run, and the former run that may replace it (former_run.cpp has the rules).
    const RecordRun& run() const noexcept { return run_; }
    // Returns the run that is restored if the current pass fails, or null.
    const RecordRun* formerRun() const noexcept { return former_.get(); }
    // Whether there is a former run and no pass has begun to replace it.
    bool isWaiting() const noexcept;
    void restoreFormerRun();
    // Called for a subreport with the main report's source that shows it.
    void followMainReport(const DSDataSource& source);
    // Whether the records of a subreport are older than those of the main report. They are then read again
    // before they are shown, and a file leaves them out.
    bool isOlderThanMainReport() const;
    // Drops the former run if a pass has replaced it.
    void dropFormerRun() noexcept;
    // These two enclose a search, which may read another column. `endSearch` restores the records that the
    // search has replaced.
    void beginSearch() noexcept;
    void endSearch();
    // Switches to `analysis`: the next pass rereads the saved records without the columns that `analysis`
    // lacks.
    ErrorNumber switchAnalysis(FirstPassAnalysisObject& analysis);
    // Switches to the analysis of another source, whose records have the same columns.
    void shareAnalysis(FirstPassAnalysisObject& analysis);

    // Drops the totaller's stored group names, because they may have changed, and announces new totals.
    void resetTotaller();
    // Whether the saved texts have one byte per character, as in older files.
    bool hasOldRecordForm() const noexcept { return !run_.isUnicode; }

private:
    friend class DSDataSourceBase;

    struct Counts {
        DWORD read = 0;
        DWORD selected = 0;
        DWORD position = 0;  // the next saved record that a `SeparatePass` reads
        WORD sortedBatches = 0;
    };
    // State for stopping passes and polling the host.
    struct Control {
        bool halted = false;
        DWORD busyCount = 0;
        // In milliseconds, like the times below.
        DWORD pollInterval = 250;
        DWORD lastPump = 0;
        DWORD lastPoll = 0;
        std::optional<DWORD> lastProgress;
    };
    // How far one call may continue a pass.
    struct Slice {
        DSStatusSink* sink = nullptr;
        // The pass pauses when more than `stopRecord` records are selected, or when `stopFlag` is set.
        std::optional<DWORD> stopRecord{};
        const bool* stopFlag = nullptr;
        // The pass ends for good when this many records are selected.
        std::optional<DWORD> stopCount{};

        bool pausesAt(DWORD selected) const noexcept {
            return (stopRecord && selected > *stopRecord) || (stopFlag && *stopFlag);
        }
    };
    // What a separate pass, which rereads the saved records, does with each of them.
    struct SeparatePass {
        bool doingFormulas = false;
        bool doingFilter = false;
        bool doingTotaller = false;
        bool readsFromView = false;
        BurstingResult quickFilter = BurstingResult::nothing;
    };
    class Running;
    // A scope in which the source's cursor is on the given record.
    class CursorOn {
    public:
        CursorOn(RecordCursor& cursor, DSRecordValueCache& record)
            : cursor_(cursor), former_(cursor.currentRecord()) {
            cursor.setCurrentRecord(&record);
        }
        ~CursorOn() { cursor_.setCurrentRecord(former_.get()); }

    private:
        RecordCursor& cursor_;
        CountedPtr<DSRecordValueCache> former_;
    };

    // --- data_source.cpp
    ErrorNumber loadImages(DSRecordValueCache& record) override;
    ErrorNumber loadLongValue(DSRecordValueCache& record, const FieldSlot& slot) override;
    ErrorNumber computeSummary(DSRecordValueCache& record, const FieldSlot& summary) override;
    ErrorNumber evaluateOnRecord(DSRecordValueCache& record, RDFormulaFieldDefinitionBase& formula) override;
    ErrorNumber findFirstOfGroup(const DSRecordValueCache& record, WORD level,
                                 CountedPtr<DSRecordValueCache>& first) override;
    DSConstantRecordBuffer& getConstantRecord() override { return run_.constants; }
    DSReportContext& totalsContext() const override { return *context_; }
    ErrorNumber readTotalledRecord(DWORD recordNumber, DSRecordValueCache*& record) override;
    DWORD totalledRecordCount() const override { return run_.view->getRecordCount(); }
    std::vector<const DSPromptingVarValue*> getParameterValues() const override;
    ErrorNumber compileWithValues(RDFormulaFieldDefinition& formula) override;
    ErrorNumber collectDrillDownRanges(std::vector<SelectionNode>& ranges) override;
    std::vector<RDFormulaFieldDefinition*> getParameterSelections() const override;
    DBDatabaseDefinition* database() const;
    ErrorNumber describeQuery(std::vector<CString>& statements, bool& holdSelection);
    void loadTotaller(DSStatusSink* sink);
    // Calls `loadSavedData`, but doesn't fail if damaged records were dropped, only after errors such as too
    // little memory.
    ErrorNumber loadSoundData();
    ErrorNumber createTotaller();
    // Finishes selecting and totalling the records before a save, because a file can't mark them as
    // unfinished.
    ErrorNumber completeSavedRecords();
    void dropCaches();
    void announceTotalsChange();

    // --- first_pass.cpp
    ErrorNumber readAll(DSStatusSink* sink, std::optional<DWORD> stopCount);
    ErrorNumber readSlice(bool& done, const bool* stopFlag);
    ErrorNumber doFirstPass(Slice slice);
    ErrorNumber runFirstPass(const Slice& slice);
    bool wantsDataReadSoFar() const;
    ErrorNumber beginReading(DSStatusSink* sink);
    ErrorNumber readRecords(const Slice& slice, bool& ended);
    ErrorNumber processRecord();
    ErrorNumber keepRejectedRecord();
    ErrorNumber leaveOutRejectedRecords();
    ErrorNumber checkProcessingLimits(bool& reached) const;
    ErrorNumber finishFirstPass(DSStatusSink* sink);
    ErrorNumber readUpTo(DWORD record, DSStatusSink* sink);
    ErrorNumber cleanUpAfterError(ErrorNumber error);
    bool isStopped() const noexcept { return control_.halted || isJobCancelled(); }
    bool pollHost(bool force);
    bool isProgressUpdateDue();
    void reportReading(DSStatusSink& sink, DWORD expected);

    // --- record_steps.cpp
    ErrorNumber evaluateReadTimeFormulas(const std::vector<const FieldSlot*>& formulas) {
        return formulas.empty() ? errors::none : runReadTimeFormulas(formulas);
    }
    ErrorNumber runReadTimeFormulas(const std::vector<const FieldSlot*>& formulas);
    ErrorNumber selectRecord(bool evaluatesFormulas, bool& keep);
    ErrorNumber totalRecord();
    ErrorNumber selectForPrinting(DSRecordValueCache& record, bool applyGroupSelection, bool& keep);
    ErrorNumber evaluateAlerts(const std::vector<CountedPtr<RDReportAlert>>& alerts);
    ErrorNumber evaluateGroupAlerts();
    ErrorNumber finishTotals(DSStatusSink* sink);
    void connectFormulaInterface(bool connect);
    ErrorNumber keepFinalVariables();

    // --- constant_values.cpp
    ErrorNumber evaluateConstantFormulas();
    void fillSpecialValues();
    void updatePrintDateTime();
    void storeSpecialValue(QVSpecialVarType type, LONG moment);

    // --- separate_pass.cpp
    ErrorNumber takeOverDataSource(DSStatusSink* sink);
    ErrorNumber recycleSavedRecords(const Slice& slice);
    ErrorNumber beginSeparatePass();
    ErrorNumber prepareQuickFilter(BurstingResult& result);
    ErrorNumber readFromDataView(const Slice& slice);
    ErrorNumber recycleRecord(const SeparatePass& pass);
    ErrorNumber finishSeparatePass(DSStatusSink* sink);
    void abandonSeparatePass();
    ErrorNumber buildSortIndex(DSStatusSink* sink);

    // --- stored_run.cpp
    ErrorNumber keepOnlyRecords();
    ErrorNumber storeSideStreams(StoredRun& run);
    ErrorNumber loadConstants(StoredRun& run);

    // --- report_changes.cpp
    ErrorNumber applyChanges(const ReportState& now, FirstPassAnalysisObject& ofSet, DiagnosticsEvent& event);
    void invalidateParts(const ChangeEffects& effects, DiagnosticsEvent& event);
    ErrorNumber moveSavedRecordsToPrevious();
    bool willRecordsComeSorted() const;
    // Switches to the analysis's record layout, and makes a new `run_.plan` for it.
    void switchLayout();
    void decideTwoPasses();
    void forgetEarlierRecords();
    // Drops all data, including the former run.
    void forgetData();
    void forgetRecords();
    void invalidateSavedRecords();
    void invalidateTotaller();

    // --- former_run.cpp
    void setRecordsAside();
    ErrorNumber compareWithFormerRun();

    // --- older_records.cpp
    // If the analysis still has records from a file of the oldest format, returns them in `records` and drops
    // all data of this source.
    ErrorNumber beginWithOldestRecords(SavedRecordFile*& records);
    // Converts the texts of `oldest`, or of `run_.previousRecords` if `oldest` is null, to UTF-16. Stores the
    // records in `run_.previousRecords`. Drops damaged records; other errors change nothing.
    ErrorNumber widenRecords(SavedRecordFile* oldest);

    CountedPtr<DSReportContext> context_;
    CountedPtr<DSStatusSink> sink_;
    // The source whose records this one shows, if it selects only records that trigger alerts.
    DataSourceUse root_;
    DWORD rootVersion_ = 0;
    ObservedPtr<DSDataSource> mainSource_;

    // The current run, which may still be incomplete.
    RecordRun run_;
    // The run to restore if a pass fails or is cancelled.
    std::unique_ptr<RecordRun> former_;
    // During a search, the former run from before it, because `former_` then contains the present records.
    std::unique_ptr<RecordRun> beforeSearch_;
    bool changesHandled_ = false;

    Counts counts_;
    Control control_;
    bool firstPassFinished_ = false;
    bool startingBackground_ = false;
    bool twoPassesNeeded_ = false;
    bool totallerUnicode_ = true;

    // `reader_` is set only during a first pass, `separatePass_` only during a separate pass.
    std::unique_ptr<RowReader> reader_;
    std::optional<SeparatePass> separatePass_;
    // Marks, in order of arrival, the records that the first pass has stored but not selected.
    std::vector<bool> rejected_;

    std::unique_ptr<DSTotaller> totaller_;
    bool totallerTakesSortedInput_ = false;
    DWORD totalsVersion_ = 0;
    // How often formulas have changed their values.
    DWORD formulaChanges_ = 0;
    // For a subreport: the handle of the main report's source that shows it. None if only viewers open it, on
    // demand.
    DWORD mainHandle_ = 0;
    SideStream totallerStream_;
    bool totallerIsImploded_ = false;
    bool isLoadingTotaller_ = false;
    SideStream constantsStream_;

    CountedPtr<FLFormulaVariableSet> variables_;
    bool isConnected_ = false;
    // The record that a pass works on, the record that the totaller reads, and a group's first record, which
    // gives the group's name.
    CountedPtr<DSRecordValueCache> currentRecord_;
    CountedPtr<DSRecordValueCache> totalledRecord_;
    CountedPtr<DSRecordValueCache> firstOfGroup_;
    RecordCursor cursor_;
};

}  // namespace varnock
