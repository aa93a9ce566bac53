// Sorts links so that those between the same two tables are together, and follow the links that lead to their
// source.
#pragma once

#include <span>

#include "database/engine/engine_tables.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// How a database wants its links to be ordered.
struct LinkOptions {
    bool applyInnerJoinsFirst = false;
    bool sortByJoinType = false;
    bool sortByLevel = false;

    bool any() const noexcept { return applyInnerJoinsFirst || sortByJoinType || sortByLevel; }
};

// Appends the sorted links to `plan`. Fails if `options` has both ways to sort.
ErrorNumber buildTableLinkPlan(std::span<const QELink> links, const LinkOptions& options,
                               std::vector<QELink>& plan);

}  // namespace varnock
