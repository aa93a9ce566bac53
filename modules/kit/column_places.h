// Which column of a sheet each object of a row gets. The columns are objects too: what is nearest to one of
// them stands there.
#pragma once

#include <vector>

#include "export/protocol/object_records.h"

namespace varnock::kit {

using ObjectRow = std::vector<const ExportObjectRecord*>;

bool isAlignedRight(const ExportObjectRecord& object);

// A number at the edge of its column, such as the total of the values there, stays in it: what has no room
// between it and the number before moves to the left. Answers how many columns are missing for that in front
// of all others.
std::size_t columnsMissingFor(const ObjectRow& row, const ObjectRow& columns);

// Whether it has a number that may be a total of the values above it.
bool hasTotal(const ObjectRow& row);

// As many as are `inFront` of the columns are only for what has no other.
std::vector<std::size_t> columnsFor(const ObjectRow& row, const ObjectRow& columns, std::size_t inFront = 0);

}  // namespace varnock::kit
