// What a report's file keeps of a data source's run: the source hands it out for a save, and takes it back
// when the file is read.
#pragma once

#include "formula/variables/variable_set.h"
#include "records/analysis/first_pass_analysis.h"
#include "records/stored/side_stream.h"
#include "rows/buffers/constant_record.h"
#include "saved/view/data_view.h"

namespace varnock {

// What is still valid of the last run. Without `savedRecords`, nothing else counts.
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

struct StoredRun {
    RunValidity valid;
    DWORD recordCount = 0;
    LONG dataDate = -1;
    LONG dataTime = -1;
    CountedPtr<SRSavedRecords> records;
    CountedPtr<DSDataView> view;
    CountedPtr<FLFormulaVariableSet> finalVariables;
    // An old file's variables were left out: the formulas must run again.
    bool formulasDirty = false;
    // Texts of older files have a byte for each character.
    bool recordsUnicode = false;
    bool totallerUnicode = false;

    RecordSizes sizes;
    // With the special fields.
    WORD constantDatabaseValues = 0;
    DWORD formulaConstantsLength = 0;
    DSConstantRecordBuffer::Packed databaseConstants;
    DSConstantRecordBuffer::Packed formulaConstants;

    // In their streams beside the records.
    SideStream::Place constants;
    SideStream::Place totaller;
    WORD totallerType = 0;
    // The oldest files have a stream for each source, and implode its totals.
    bool streamsAreWhole = true;
};

}  // namespace varnock
