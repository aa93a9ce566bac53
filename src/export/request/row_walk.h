// Walks through the rows that hosts read: a report's details, each with the values that it has on the pages.
// Footers run when the walk leaves a row, or earlier if a host wants values that only footers show. If a host
// reads the rows in several calls, the walk continues where the last call has ended.
#pragma once

#include "fields/definitions/field_collector.h"
#include "format/sections/work_lists.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

class DSReportParameters;
class RDSubreportObject;

class RowWalk {
public:
    explicit RowWalk(DSDataSourceBase& source);

    // Whether the walk can go on to this row. False if the report or its records have changed, or if the walk
    // has passed the row.
    bool leadsTo(const DSDataSourceBase& source, LONG row) const;
    // Moves forward to a row. Rows are numbered from 1, and the walk begins before the first. Clears
    // `isThere` if there is no such row.
    ErrorNumber moveTo(LONG row, bool& isThere);
    // Runs the footers of the groups that end with the current row.
    ErrorNumber runFooters();
    // Whether the field is a formula that neither headers nor details use.
    bool isOfFooters(const RDFieldDefinition& field);
    RecordCursor& cursor() noexcept { return cursor_; }
    // Between `pause` and the next `resume`, other code may use the source's variables. `run` must exist
    // until `pause`.
    ErrorNumber resume(const DSReportParameters& run);
    ErrorNumber pause();

private:
    ErrorNumber moveOn();
    ErrorNumber runHeadersAndDetails();
    LONG innermostLevel() const { return isThere_ ? lists_->groupCount() : 0; }
    ErrorNumber runArea(const PFAreaWorkEntry& area);
    // Evaluates formats whose formulas may change variables, and runs subreports that share variables, in the
    // same order as pages do.
    ErrorNumber runObjects(const PFSectionWorkEntry& section);

    RecordCursor cursor_;
    const std::shared_ptr<const PFReportWorkLists> lists_;
    const DWORD changeCount_;
    const DSReportParameters* run_ = nullptr;
    CountedPtr<FLFormulaVariableSet> variables_;
    LONG row_ = 0;
    bool isThere_ = true;
    bool owesFooters_ = false;
    std::optional<FieldCollector> aboveFooters_;
};

// Runs the whole subreport as it is shown at the cursor's record, because it may change variables that it
// shares. Does nothing if it shares none.
ErrorNumber runSubreport(const RDSubreportObject& subreport, const DSReportParameters& run,
                         RecordCursor& cursor);

}  // namespace varnock
