// The state of a first-pass analysis, and the functions that work on it. Only this folder may use them.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "model/data/saved_record_file.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/analysis/record_widening.h"
#include "records/items/group_items.h"
#include "records/items/object_items.h"
#include "rows/context/report_context.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

using FormulaItems = std::vector<AnalysisFormulaFieldItem>;

// A sort field for groups, as it was at the last check. `computes` is set only if the field is a total.
struct SortFieldItem {
    SortFieldItem() = default;
    explicit SortFieldItem(const RDSortField& sort);

    FieldReference field{FieldClaim::observe};
    QVSortDirection direction{};
    SummaryOperationItem computes;
};

// The formulas that are evaluated when a section is printed, in their order.
struct SectionFormulas {
    std::vector<FieldReference> formulas;
    bool usesPreviousOrNext = false;
};

// The report as it was when it was last checked.
struct SeenReport {
    static constexpr LONG recordsAreRead = 2;

    std::vector<AnalysisDatabaseFieldItem> databaseItems;
    std::vector<AnalysisDatabaseFieldItem> sqlExpressionItems;
    std::vector<AnalysisSpecialVarFieldItem> specialItems;
    FormulaItems customFunctionItems;
    // Indexed by evaluation time. Each list is in the order of evaluation.
    FormulaItems formulaItems[3];
    std::unordered_map<const RDSection*, SectionFormulas> printTimeOrder;
    // The formulas that running totals watch for a change of value, in the order of evaluation.
    std::vector<FieldReference> watchedFormulas;
    bool watchedShareVariables = false;
    std::vector<AnalysisSummaryFieldItem> summaryItems;
    // Totals from the server that no summary uses. These items have no field.
    std::vector<AnalysisSummaryFieldItem> spareSummaryItems;
    // The fields that the server has totalled. Records contain only the totals, not the fields' own values.
    std::vector<AnalysisDatabaseFieldItem> totalledItems;
    std::vector<AnalysisRunningTotalFieldItem> runningTotalItems;
    AnalysisGroupItems groupItems;
    std::vector<AnalysisCrossTabItem> crossTabItems;
    std::vector<AnalysisObjectItem> objectItems;
    std::vector<SortFieldItem> groupSortFields;
    std::vector<CString> tableNames;
    DWORD rowsOrigin = 0;
    AnalysisSelectionItem recordSelection;
    AnalysisSelectionItem groupSelection;
    CString viewTimeSelectionText;
    // The condition and the message of each enabled alert.
    std::vector<AnalysisSelectionItem> alertFormulas;
    std::vector<CString> alertMessages;
    TextOrder textOrder;
    NullConversion nulls;

    RecordSizes sizes;
    // Whether texts have one byte per character.
    bool hasNarrowTexts = false;
    // Whether the database may have left out duplicate records.
    bool hasDistinctRecords = false;
    // Differs from `recordsAreRead` if the state comes from an older file, whose texts were sorted by other
    // rules.
    LONG mode = recordsAreRead;
    // The `userCollationTag` by which the texts were sorted; empty if it isn't known.
    CString collation;
    // Not used, only loaded from files and saved again.
    CString savedText;

    FormulaItems& formulasAt(EvaluationTime time) { return formulaItems[static_cast<std::size_t>(time)]; }
    const FormulaItems& formulasAt(EvaluationTime time) const {
        return formulaItems[static_cast<std::size_t>(time)];
    }
};

// The part of the state that `FirstPassAnalysisObject::copy` copies.
struct AnalysisFindings {
    SeenReport seen;

    // --- Results that are computed from `seen`.
    RecordLayoutPtr layout;
    DSKeyList sortKeys;
    std::unordered_set<const RDFieldDefinition*> deferredFormulas;
    bool readsMemoFieldsFirst = false;
    bool twoPassesNeeded = false;
    WORD lookAheadLevel = FirstPassAnalysisObject::noLookAhead;
    CountedPtr<DSTotallerInfo> totallerInfo;
    CountedPtr<DSSummaryInfoList> runningTotalInfos;

    ReportChangeSet changes;
    // Whether the last check succeeded, and so returned `changes`. If not, the next check adds to them.
    bool changesAreTold = true;
    bool analysed = false;
    bool forcesSelectionChange = false;
    bool hasOlapColumnDimension = false;
};

struct AnalysisState : AnalysisFindings {
    AnalysisState(DSReportContext& reportContext, AnalysisHost& analysisHost);

    RDReportDefinition& report() const noexcept { return context->report(); }
    const std::vector<RDFieldDefinition*>& fieldsOf(FieldKind kind) const;
    // Returns the formulas that the analysed levels of the report use.
    std::vector<RDFormulaFieldDefinition*> formulasInUse() const;
    EvaluationTime evaluationTimeOf(const RDFieldDefinition& field) const;
    // Clears the state, and then stores the report's current settings.
    void reset();

    const CountedPtr<DSReportContext> context;
    AnalysisHost& host;

    bool archiveIsFinished = false;
    std::unique_ptr<SavedRecordFile> previousState;
    std::unique_ptr<ReportRecordLayout> widening;
};

// --- change_check.cpp
ErrorNumber checkForChanges(AnalysisState& state);
// These two store the report's current running totals and the sort fields of its groups in `state.seen`.
void updateRunningTotals(AnalysisState& state);
void updateGroupSortFields(AnalysisState& state);
// These two store the current table names and alerts in `state.seen`. `updateTableNames` returns whether the
// database may give other rows for the current tables, `updateAlerts` whether the alerts have changed.
bool updateTableNames(AnalysisState& state);
bool updateAlerts(AnalysisState& state);

// --- formula_analysis.cpp
// Whether records have a slot for the formula's value. Some kinds of formulas don't have one.
bool hasValueSlot(const RDFormulaFieldDefinitionBase& formula);
// Whether formulas that are evaluated at `time` use one of the formula's variables.
bool sharesVariableWith(const RDFormulaFieldDefinitionBase& formula, EvaluationTime time);
void findDeferredFormulas(AnalysisState& state);
// Sets the changes of formulas in `state.changes`, adds the formulas whose values may have changed since the
// last check to `changed`, and updates the slots of formula values in records.
void checkFormulas(AnalysisState& state, bool textOrderChanged, ChangedFields& changed);

// --- field_slots.cpp
void layOutDatabaseFields(AnalysisState& state);
// Stores the report's current summaries in `state.seen`. Returns false if the records lack a total that the
// database must compute.
bool updateSummaries(AnalysisState& state);
// Called after loading, for the summaries that `DSReportContext::rebuildLevelSummaries` has added. Their
// values are the last ones from the database in each record, unless the file contains their slots.
void layOutAddedSummaries(AnalysisState& state);
void updateTotalledFields(SeenReport& seen);
// Creates all special fields that saved data can contain, even those that the report doesn't use yet: it may
// use them later without reading the records again.
ErrorNumber makeSpecialFields(const AnalysisState& state);
ErrorNumber layOutSpecialFields(AnalysisState& state);
// Assigns slots to the formulas that are evaluated at `time`, in the order of `seen.formulasAt(time)`.
void layOutFormulas(AnalysisState& state, EvaluationTime time);
RecordLayoutPtr makeLayout(const AnalysisState& state);
DSKeyList makeSortKeys(const AnalysisState& state);

// --- pass_decision.cpp
bool needsTwoPasses(const AnalysisState& state);
WORD computeLookAheadLevel(const AnalysisState& state);

// --- analysis_records.cpp
// Creates the layout for items that were loaded. Returns invalidRecord if their slots aren't valid.
ErrorNumber createStoredLayout(AnalysisState& state);

}  // namespace varnock
