// Walks the rows that a report hands out: its details, each with the values that have come up to it on paper.
// Who takes them in steps goes on where the last step ended.
#pragma once

#include "records/cursor/record_cursor.h"

namespace varnock {

class PFReportWorkLists;

class RowWalk {
public:
    explicit RowWalk(DSDataSourceBase& source);

    // False once the report or its records have changed, or the row lies behind.
    bool leadsTo(const DSDataSourceBase& source, LONG row) const;
    // Rows count from 1, and the walk begins before the first. `isThere` is cleared behind the last one.
    ErrorNumber moveTo(LONG row, bool& isThere);
    RecordCursor& cursor() noexcept { return cursor_; }
    // Others may use the source's variables between these two.
    ErrorNumber pause();
    ErrorNumber resume();

private:
    ErrorNumber moveOn();
    ErrorNumber runFormulas();

    RecordCursor cursor_;
    const std::shared_ptr<const PFReportWorkLists> lists_;
    CountedPtr<FLFormulaVariableSet> variables_;
    LONG row_ = 0;
    bool isThere_ = true;
};

}  // namespace varnock
