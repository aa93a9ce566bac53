// The data source that reads records and keeps all that is made of them: the saved records, their order and
// selection, the totals, the constants and the formulas' variables. After a change of the report it redoes
// only what the change touches. The headings name the files of the operations under them.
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
    // The source whose records it shows, if it selects by alerts.
    DSDataSource* sourceOfRecords() const noexcept { return root_ ? &root_->recordHolder() : nullptr; }
    DWORD getSavedRecordCount() const override { return run_.records ? run_.records->recordCount() : 0; }
    DWORD getSelectedRecordCount() const override { return counts_.selected; }
    // Some of its records aren't selected now, or it isn't known which are.
    bool leavesRecordsOut() const noexcept {
        return former_ || run_.view->hasRecordFilter() || run_.view->lostRecordFilter();
    }

    // --- For cursors and drill-downs (data_source.cpp).
    // The buffer gets the source's layout, and its values from here.
    void adoptRecord(DSRecordValueCache& record);
    const RecordPlan& plan() const noexcept { return run_.plan; }
    const RecordLayout& layout() const noexcept { return *run_.layout; }
    const DSConstantRecordBuffer& constants() const noexcept { return run_.constants; }
    // Read from the report's file when it is first needed. None before the records are totalled.
    DSTotaller* getTotaller();
    // Changes whenever the totaller comes, is finished or goes.
    DWORD totalsVersion() const noexcept { return totalsVersion_; }
    // For a source that selects by alerts: it shows the records of `root`, and ends with that.
    void showRecordsOf(DSDataSource& root);
    // A pass is under way, further up the stack.
    bool isBusy() const noexcept { return control_.busyCount > 0; }
    // The records are stored in the order in which they are printed.
    bool isRecordsPreSorted() const noexcept { return run_.isPreSorted; }
    // What the database is asked to select; `exact` when nothing else selects records.
    ErrorNumber simplifyRecordSelection(SelectionConditionTree& conditions, bool& exact);
    ErrorNumber verifySavedRecords() const;
    // After a failure the records stay in the file.
    ErrorNumber expandOlderRecords() const;
    // Records that can't be read are read anew by the next pass. After a failure of the machine they stay.
    ErrorNumber loadSavedData(DSStatusSink* sink = nullptr);
    // Before a save without data, which the report goes on with: all is brought into temporary files.
    ErrorNumber discardSavedData();

    // Those with which the formulas of its records have run, where they differ from the present ones.
    void takeFormerValues(std::vector<SpecialValue>& present) const;

    // --- In the report's file (stored_run.cpp). Totals and constants go to their streams at once.
    ErrorNumber handOutRun(StoredRun& run);
    // The totals and the records themselves are read when they are first needed.
    ErrorNumber takeRun(StoredRun run, FirstPassAnalysisObject& analysis);

    // --- Variables (record_steps.cpp).
    FLFormulaVariableSet& formulaVariables() const noexcept { return *variables_; }
    // None means those at the end of the first pass.
    ErrorNumber restoreFormulaVariables(const FLFormulaVariableSet* variables);
    ErrorNumber snapshotFormulaVariables(FLFormulaVariableSet::Mode mode,
                                         CountedPtr<FLFormulaVariableSet>& snapshot);
    // Whose shared variables a subreport's source has (see SharedVariablesScope); none for its own.
    DSDataSource* sharedVariablesSource() const noexcept { return mainSource_.get(); }
    void shareVariablesOf(DSDataSource* main) { mainSource_ = main; }

    // --- Reading (first_pass.cpp).
    ErrorNumber fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                            DSStatusSink* sink) override;
    // Reads on until the group of the level that holds the record has all its records.
    ErrorNumber completeGroup(WORD level, DWORD record, DSStatusSink* sink);
    // The report is changing: a pass stops at its next record, and nothing is read until the next check.
    void halt() noexcept { control_.halted = true; }

    // --- Changes of the report (report_changes.cpp).
    // Those that no comparison finds.
    void noteChanges(const ReportChangeSet& changes) noexcept;
    // What has to be done again of that run. `now` is what has become of its report since.
    ChangeEffects effectsOf(const RecordRun& run, const ReportState& now) const;
    // Throws away what doesn't hold any more, and prepares the next pass. What that reads goes by `ofSet`.
    ErrorNumber handleReportChanges(const ReportState& now, FirstPassAnalysisObject& ofSet);
    // It is in line with the report as that was last checked.
    bool hasHandledChanges() const noexcept { return changesHandled_; }
    // A file gets the records only as they were read.
    void markOutOfDate() noexcept { changesHandled_ = false; }

    // --- What it has and what it goes back to (former_run.cpp).
    const RecordRun& run() const noexcept { return run_; }
    // None where a pass that fails leaves it without records.
    const RecordRun* formerRun() const noexcept { return former_.get(); }
    // Nothing has taken the place of the former run yet.
    bool isWaiting() const noexcept;
    void takeFormerBack();
    // A subreport isn't shown as it was read below other records. Where the report takes its former ones
    // back, so does this.
    void followRecordsAround(DWORD reading, bool isNew);
    bool isBelowOtherRecords() const noexcept {
        return run_.valid.savedRecords && run_.readingAround != readingAround_;
    }
    // What has taken its place is whole.
    void dropFormerRun(bool evenForViewer = false) noexcept;
    // The next pass leaves out the columns that the analysis lacks.
    ErrorNumber takeColumnsOf(FirstPassAnalysisObject& analysis);
    // Of a source whose records have the same columns.
    void shareAnalysis(FirstPassAnalysisObject& analysis);

    // The names of groups may read otherwise now.
    void resetTotaller();
    // Its texts have a byte for each character, as older files hold them.
    bool hasOldRecordForm() const noexcept { return !run_.isUnicode; }

private:
    friend class DSDataSourceBase;

    struct Counts {
        DWORD read = 0;
        DWORD selected = 0;
        DWORD position = 0;  // of the next record of a separate pass
        WORD sortedBatches = 0;
    };
    // How passes are stopped.
    struct Control {
        bool halted = false;
        DWORD busyCount = 0;
        // Milliseconds.
        DWORD pollInterval = 250;
        DWORD lastPump = 0;
        DWORD lastPoll = 0;
        std::optional<DWORD> lastProgress;
    };
    // How far one call may take a pass.
    struct Slice {
        DSStatusSink* sink = nullptr;
        // It pauses when more records than this are selected, or when the flag is set.
        std::optional<DWORD> stopRecord{};
        const bool* stopFlag = nullptr;
        // It ends for good when so many are selected.
        std::optional<DWORD> stopCount{};

        bool pausesAt(DWORD selected) const noexcept {
            return (stopRecord && selected > *stopRecord) || (stopFlag && *stopFlag);
        }
    };
    // What a walk over the saved records does with each.
    struct SeparatePass {
        bool doingFormulas = false;
        bool doingFilter = false;
        bool doingTotaller = false;
        bool readsFromView = false;
        BurstingResult quickFilter = BurstingResult::nothing;
    };
    class Running;
    // The source's cursor stands on a record for as long as this lives.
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
    ErrorNumber loadLongValue(DSRecordValueCache& record, const FieldPlace& place) override;
    ErrorNumber computeSummary(DSRecordValueCache& record, const FieldPlace& summary) override;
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
    // `loadSavedData` that fails only when the next attempt may succeed. There may be no records afterwards.
    ErrorNumber loadSoundData();
    ErrorNumber createTotaller();
    // What can be made of the records at hand is made: a file can't say that they still have to be selected.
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
    ErrorNumber evaluateReadTimeFormulas(const std::vector<const FieldPlace*>& formulas) {
        return formulas.empty() ? errors::none : runReadTimeFormulas(formulas);
    }
    ErrorNumber runReadTimeFormulas(const std::vector<const FieldPlace*>& formulas);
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
    // That of the analysis, and the plan for it.
    void takeLayout();
    void decideTwoPasses();
    void forgetEarlierRecords();
    // Also that of the former run.
    void forgetData();
    void forgetRecords();
    void invalidateSavedRecords();
    void invalidateTotaller();

    // --- former_run.cpp
    void setRecordsAside();
    ErrorNumber compareWithFormerRun();

    // --- older_records.cpp
    // Those that only the analysis has yet, if any.
    ErrorNumber beginWithOldestRecords(SavedRecordFile*& records);
    // Makes `run_.previousRecords` of them or of what it has; none where that is damaged. A failure changes
    // neither.
    ErrorNumber widenRecords(SavedRecordFile* oldest);

    CountedPtr<DSReportContext> context_;
    CountedPtr<DSStatusSink> sink_;
    // The source whose records it selects by alerts.
    DataSourceUse root_;
    DWORD rootVersion_ = 0;
    ObservedPtr<DSDataSource> mainSource_;

    // What it has, or is reading.
    RecordRun run_;
    // What it goes back to when a pass doesn't end well.
    std::unique_ptr<RecordRun> former_;
    bool changesHandled_ = false;

    Counts counts_;
    Control control_;
    bool firstPassFinished_ = false;
    bool startingBackground_ = false;
    bool twoPassesNeeded_ = false;
    bool totallerUnicode_ = true;

    // While the first pass or a separate one is under way.
    std::unique_ptr<RowReader> reader_;
    std::optional<SeparatePass> separatePass_;
    // By their order of arrival: records that the first pass has kept and not selected.
    std::vector<bool> rejected_;

    std::unique_ptr<DSTotaller> totaller_;
    bool totallerTakesSortedInput_ = false;
    DWORD totalsVersion_ = 0;
    ValueAge age_;
    DWORD readingAround_ = 0;
    SideStream totallerStream_;
    bool totallerIsImploded_ = false;
    bool isLoadingTotaller_ = false;
    SideStream constantsStream_;

    CountedPtr<FLFormulaVariableSet> variables_;
    bool isConnected_ = false;
    // The record that a pass works on, the one that the totaller reads, and the one that names a group.
    CountedPtr<DSRecordValueCache> currentRecord_;
    CountedPtr<DSRecordValueCache> totalledRecord_;
    CountedPtr<DSRecordValueCache> firstOfGroup_;
    RecordCursor cursor_;
};

}  // namespace varnock
