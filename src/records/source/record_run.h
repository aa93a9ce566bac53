// A run: the records that a data source has read for one state of its report, and everything derived from
// them.
#pragma once

#include "formula/variables/variable_set.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/source/read_selection.h"
#include "records/source/record_plan.h"
#include "rows/buffers/constant_record.h"
#include "saved/view/data_view.h"

namespace varnock {

// Which parts of a run are still valid. If `savedRecords` is false, the other members have no meaning.
struct RunValidity {
    bool savedRecords = false;
    bool formulas = false;  // the values of formulas that are evaluated while reading
    // Whether records that the selection rejected have valid formula values too; false if unknown.
    bool formulasOfRejected = false;
    bool filter = true;  // `RecordRun::view` contains exactly the selected records
    bool sort = true;
    bool totaller = false;

    bool view() const noexcept { return savedRecords && formulas && filter && sort; }
    bool all() const noexcept { return view() && totaller; }
};

// Which parts of a run must be redone after the report has changed.
struct ChangeEffects {
    // `losesGroup`: a drill-down's path may now lead to another group. `readsKeptRecords`: another first pass
    // must read the saved records, in the order in which the database would deliver them.
    bool losesGroup, readsDatabase, readsKeptRecords;
    bool constants, formulas, selection, sorting, totals, grids;
    // Formulas may now give other values than those already passed to subreports.
    bool formulaValues;
};

struct RecordRun {
    bool hasValuesOfRejected() const noexcept {
        return valid.formulasOfRejected || !(view->hasRecordFilter() || view->lostRecordFilter());
    }

    // The analysis of the report to which this run belongs. None before the first check for changes.
    CountedPtr<FirstPassAnalysisObject> analysis;
    // The analysis's record layout at the last check for changes, and the plan for this layout.
    RecordLayoutPtr layout = RecordLayout::forFields({});
    RecordPlan plan;
    RunValidity valid;
    // Report changes still to be handled, because a comparison can't detect them or an earlier step failed.
    ReportChangeSet pending;
    // Whether the records are stored in print order.
    bool isPreSorted = false;
    // False for records of older files, whose texts have one byte per character.
    bool isUnicode = true;

    // The record selection with which the database was read.
    ReadSelection selection;
    CountedPtr<SRSavedRecords> records;
    CountedPtr<DSDataView> view{new DSDataView};
    // The saved records that the next first pass reads instead of the database, if any.
    CountedPtr<SRSavedRecords> previousRecords;
    CountedPtr<FLFormulaVariableSet> finalVariables;
    DSConstantRecordBuffer constants;
    // The constant database values of older files, whose texts have one byte per character.
    std::vector<BYTE> narrowConstants;
    // The number of the read that gave these records. The numbers rise in the whole report, so they tell
    // whether a subreport's records are older than those of the main report.
    DWORD reading = 0;
    // When this run was set aside, in the same numbers.
    DWORD asideSince = 0;
    LONG dataDate = -1;
    LONG dataTime = -1;
};

}  // namespace varnock
