// Walks the rows that a report hands out: its details, each with the values that have come up to it on paper.
// Who takes them in steps goes on where the last step ended.
#pragma once

#include "export/job/section_run.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

class DSReportParameters;
class PFReportWorkLists;
class RDSubreportObject;
struct PFAreaWorkEntry;

class RowWalk {
public:
    explicit RowWalk(DSDataSourceBase& source);

    // False once the report or its records have changed, or the row lies behind.
    bool leadsTo(const DSDataSourceBase& source, LONG row) const;
    // Rows count from 1, and the walk begins before the first. `isThere` is cleared behind the last one.
    ErrorNumber moveTo(LONG row, bool& isThere);
    RecordCursor& cursor() noexcept { return cursor_; }
    // Others may use the source's variables between these two. The run must last until the pause.
    ErrorNumber resume(const DSReportParameters& run);
    ErrorNumber pause();

private:
    ErrorNumber moveOn();
    ErrorNumber runFormulas();
    ErrorNumber runArea(const PFAreaWorkEntry& area);

    RecordCursor cursor_;
    SectionRun sections_;
    const std::shared_ptr<const PFReportWorkLists> lists_;
    const DSReportParameters* run_ = nullptr;
    CountedPtr<FLFormulaVariableSet> variables_;
    LONG row_ = 0;
    bool isThere_ = true;
};

// All of one that is shown at the cursor's record, for the variables that it shares; nothing where it has
// none.
ErrorNumber runSubreport(const RDSubreportObject& subreport, const DSReportParameters& run,
                         RecordCursor& cursor);

}  // namespace varnock
