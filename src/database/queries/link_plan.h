// An order of links in which those of two tables stand together, each behind the links that lead to its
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

// Appends to `plan`; the two ways to sort exclude each other.
ErrorNumber buildTableLinkPlan(std::span<const QELink> links, const LinkOptions& options,
                               std::vector<QELink>& plan);

}  // namespace varnock
