// Sorts links: those between the same two tables are next to each other, after the links that lead to their
// source table.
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

// Appends the sorted links to `plan`. Fails if `options` has both `sortByJoinType` and `sortByLevel`.
ErrorNumber buildTableLinkPlan(std::span<const QELink> links, const LinkOptions& options,
                               std::vector<QELink>& plan);

}  // namespace varnock
