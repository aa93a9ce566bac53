// What a first-pass analysis keeps, and the steps that work on it. Only this folder sees it.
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

// A total that orders groups, and what it computed.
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
    // By their evaluation times, each list in the order of evaluation.
    FormulaItems formulaItems[3];
    std::unordered_map<const RDSection*, SectionFormulas> printTimeOrder;
    // Those whose changes running totals watch, in the order of evaluation.
    std::vector<FieldReference> watchedFormulas;
    bool watchedShareVariables = false;
    std::vector<AnalysisSummaryFieldItem> summaryItems;
    // What the server has totalled for each of its groups and no summary shows any more. They have no field.
    std::vector<AnalysisSummaryFieldItem> spareSummaryItems;
    // What the server has totalled. Records have no places for these themselves.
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
    // The slots of texts have a byte for each character.
    bool hasNarrowTexts = false;
    // Records that are alike may have been read once.
    bool hasDistinctRecords = false;
    // Anything but `recordsAreRead` for the state of an older file.
    LONG mode = recordsAreRead;
    // By which the texts were ordered (`userCollationTag`); empty where that isn't known.
    CString collation;
    // Only read from files, and saved again.
    CString savedText;

    FormulaItems& formulasAt(EvaluationTime time) { return formulaItems[static_cast<std::size_t>(time)]; }
    const FormulaItems& formulasAt(EvaluationTime time) const {
        return formulaItems[static_cast<std::size_t>(time)];
    }
};

// What `FirstPassAnalysisObject::copy` takes along.
struct AnalysisFindings {
    SeenReport seen;

    // --- What follows from `seen`.
    RecordLayoutPtr layout;
    DSKeyList sortKeys;
    std::unordered_set<const RDFieldDefinition*> deferredFormulas;
    bool readsMemoFieldsFirst = false;
    bool twoPassesNeeded = false;
    WORD lookAheadLevel = FirstPassAnalysisObject::noLookAhead;
    CountedPtr<DSTotallerInfo> totallerInfo;
    CountedPtr<DSSummaryInfoList> runningTotalInfos;

    ReportChangeSet changes;
    // False after a failed check: the next one adds its changes to those in `changes`.
    bool changesAreTold = true;
    bool analysed = false;
    bool forcesSelectionChange = false;
    bool hasOlapColumnDimension = false;
};

struct AnalysisState : AnalysisFindings {
    AnalysisState(DSReportContext& reportContext, AnalysisHost& analysisHost);

    RDReportDefinition& report() const noexcept { return context->report(); }
    const std::vector<RDFieldDefinition*>& fieldsOf(FieldKind kind) const;
    // Those of the context that are in use.
    std::vector<RDFormulaFieldDefinition*> formulasInUse() const;
    EvaluationTime evaluationTimeOf(const RDFieldDefinition& field) const;
    // Nothing counts as seen but the report's settings.
    void reset();

    const CountedPtr<DSReportContext> context;
    AnalysisHost& host;

    bool archiveIsFinished = false;
    std::unique_ptr<SavedRecordFile> previousState;
    std::unique_ptr<ReportRecordLayout> widening;
};

// --- change_check.cpp
ErrorNumber checkForChanges(AnalysisState& state);
// These two list in `seen` what the context has now, in its order.
void takeRunningTotals(AnalysisState& state);
void takeGroupSortFields(AnalysisState& state);
// These two answer whether the tables or alerts are others than those that were seen.
bool takeTableNames(AnalysisState& state);
bool takeAlerts(AnalysisState& state);

// --- formula_analysis.cpp
// False for formulas of kinds that have no value in records.
bool hasValueSlot(const RDFormulaFieldDefinitionBase& formula);
// Whether a variable of the formula is used by formulas of that time.
bool sharesVariableWith(const RDFormulaFieldDefinitionBase& formula, EvaluationTime time);
void findDeferredFormulas(AnalysisState& state);
// Sets the changes of formulas, lists those with other values in `changed`, and lays out their slots anew.
void checkFormulas(AnalysisState& state, bool textOrderChanged, ChangedFields& changed);

// --- field_slots.cpp
void layOutDatabaseFields(AnalysisState& state);
// Lists the context's summaries in `seen`. False when the records lack values that the database computes for
// one of them.
bool takeSummaries(AnalysisState& state);
// After loading, the same for those that the context has added. They have the last slots of the database
// image, unless the file tells other ones.
void layOutAddedSummaries(AnalysisState& state);
void takeTotalledFields(SeenReport& seen);
// All that records have places for, whether the report shows them or not: one that it came to show later
// would have no value in the saved constants.
ErrorNumber makeSpecialFields(const AnalysisState& state);
ErrorNumber layOutSpecialFields(AnalysisState& state);
// Gives slots to the formulas of that time, in the order of their items.
void layOutFormulas(AnalysisState& state, EvaluationTime time);
RecordLayoutPtr makeLayout(const AnalysisState& state);
DSKeyList makeSortKeys(const AnalysisState& state);

// --- pass_decision.cpp
bool needsTwoPasses(const AnalysisState& state);
WORD computeLookAheadLevel(const AnalysisState& state);

// --- analysis_records.cpp
// Makes the layout of items that come from a file; invalidRecord when their slots make no sense.
ErrorNumber takeStoredLayout(AnalysisState& state);

}  // namespace varnock
