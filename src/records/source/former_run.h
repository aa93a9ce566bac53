// What a data source has read before, while the pass that is to take its place hasn't ended.
#pragma once

#include "records/analysis/first_pass_analysis.h"
#include "records/source/record_plan.h"
#include "records/source/stored_run.h"

namespace varnock {

struct FormerRun {
    // The report as it was for these records. None while that has stayed the same.
    CountedPtr<FirstPassAnalysisObject> analysis;
    RecordLayoutPtr layout;
    RecordPlan plan;
    RunValidity valid;
    bool selectionPending = false;
    bool formulasDirty = false;
    bool recordsPreSorted = false;
    bool recordsUnicode = true;
    // Either may be missing: `previousRecords`, which a pass was reading once more, have no view yet.
    CountedPtr<SRSavedRecords> records;
    CountedPtr<SRSavedRecords> previousRecords;
    CountedPtr<DSDataView> view;
    CountedPtr<FLFormulaVariableSet> finalVariables;
    DSConstantRecordBuffer constants;
    std::vector<BYTE> narrowConstants;
    LONG dataDate = -1;
    LONG dataTime = -1;
};

}  // namespace varnock
