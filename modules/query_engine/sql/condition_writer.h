// The WHERE clause of a query. It lets all rows pass that the report's own test keeps and, in an exact
// dialect, no others.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

using TermWriter = std::function<Term(const QEOperand&)>;

// Returns the only value that the condition admits, or null if there may be others.
const QEValue* onlyValueOf(const QECondition& condition);

struct FilterExtent {
    // Whether the dialect could express all conditions, so that none is left out.
    bool isWhole = true;
    // Whether exactly those rows pass that the report would keep.
    bool isReports = true;
};

// Returns the filter as SQL, or none if all rows pass or the dialect can't tell which rows don't.
std::optional<Sql> writeFilter(const QEFilter& filter, const Dialect& dialect, const TermWriter& term,
                               const ValueWriter& write, FilterExtent& extent);

}  // namespace varnock::engine
