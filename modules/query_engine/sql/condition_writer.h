// The WHERE clause of a query. It loses no row that the report's own test keeps; an exact dialect adds none
// either.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

using TermWriter = std::function<Term(const QEOperand&)>;

// None unless the condition admits just one value.
const QEValue* onlyValueOf(const QECondition& condition);

struct FilterExtent {
    // Whether no condition is left out for want of words.
    bool isWhole = true;
    // Whether just the rows pass that the report would keep.
    bool isReports = true;
};

// None where all rows pass, or the dialect can't tell which don't.
std::optional<Sql> writeFilter(const QEFilter& filter, const Dialect& dialect, const TermWriter& term,
                               const ValueWriter& write, FilterExtent& extent);

}  // namespace varnock::engine
