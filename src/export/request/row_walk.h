// Walks the rows that a report hands out: its details, each with the values that have come up to it on paper.
// Footers run when the walk leaves a row, or earlier for whoever wants what only they show. Who takes rows in
// steps goes on where the last step ended.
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

    // False once the report or its records have changed, or the row lies behind.
    bool leadsTo(const DSDataSourceBase& source, LONG row) const;
    // Rows count from 1, and the walk begins before the first. `isThere` is cleared behind the last one.
    ErrorNumber moveTo(LONG row, bool& isThere);
    // Those of the groups that end with the row.
    ErrorNumber runFooters();
    // It is a formula that neither headers nor details need.
    bool isOfFooters(const RDFieldDefinition& field);
    RecordCursor& cursor() noexcept { return cursor_; }
    // Others may use the source's variables between these two. The run must last until the pause.
    ErrorNumber resume(const DSReportParameters& run);
    ErrorNumber pause();

private:
    ErrorNumber moveOn();
    ErrorNumber runHeadersAndDetails();
    LONG innermostLevel() const { return isThere_ ? lists_->groupCount() : 0; }
    ErrorNumber runArea(const PFAreaWorkEntry& area);
    // The formats where they count, and what subreports share, in the order in which pages have the objects.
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

// All of one that is shown at the cursor's record, for the variables that it shares; nothing where it has
// none.
ErrorNumber runSubreport(const RDSubreportObject& subreport, const DSReportParameters& run,
                         RecordCursor& cursor);

}  // namespace varnock
