// What a data source has read of one state of its report, and what it has made of that.
#pragma once

#include "formula/variables/variable_set.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/source/read_selection.h"
#include "records/source/record_plan.h"
#include "rows/buffers/constant_record.h"
#include "saved/view/data_view.h"

namespace varnock {

// What is still valid of a run. Without `savedRecords`, nothing else counts.
struct RunValidity {
    bool savedRecords = false;
    bool formulas = false;  // the values of those that are evaluated while reading
    // Also those of the records that the view leaves out, as far as that is known.
    bool formulasOfRejected = false;
    bool filter = true;  // the view has exactly the selected records
    bool sort = true;
    bool totaller = false;

    bool view() const noexcept { return savedRecords && formulas && filter && sort; }
    bool all() const noexcept { return view() && totaller; }
};

// What has to be done again of a run after a change of the report.
struct ChangeEffects {
    // The first is for a drill-down whose path may lead to another group. Kept records are read again in the
    // order in which formulas would see them from a database.
    bool losesGroup, readsDatabase, readsKeptRecords;
    bool constants, formulas, selection, sorting, totals, grids;
    // Formulas may give other values than those that were handed out.
    bool formulaValues;
};

struct RecordRun {
    bool hasValuesOfRejected() const noexcept {
        return valid.formulasOfRejected || !(view->hasRecordFilter() || view->lostRecordFilter());
    }

    // The report as it was. None before the first check for changes.
    CountedPtr<FirstPassAnalysisObject> analysis;
    // That of the analysis when changes were last handled, and the plan for it.
    RecordLayoutPtr layout = RecordLayout::forFields({});
    RecordPlan plan;
    RunValidity valid;
    // That no comparison finds, or that a failed step has left undone.
    ReportChangeSet pending;
    // The records are stored in the order in which they are printed.
    bool isPreSorted = false;
    // Texts of older files have a byte for each character.
    bool isUnicode = true;

    // That of the database that the records came from.
    ReadSelection selection;
    CountedPtr<SRSavedRecords> records;
    CountedPtr<DSDataView> view{new DSDataView};
    // What the next first pass reads in place of the database.
    CountedPtr<SRSavedRecords> previousRecords;
    CountedPtr<FLFormulaVariableSet> finalVariables;
    DSConstantRecordBuffer constants;
    // The database's constants as older files hold them.
    std::vector<BYTE> narrowConstants;
    // Each reading of the database has a number in its report. That of these records, and for a subreport
    // that of the records around it when it was read.
    DWORD reading = 0;
    DWORD readingAround = 0;
    LONG dataDate = -1;
    LONG dataTime = -1;
};

}  // namespace varnock
