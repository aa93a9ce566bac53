// Which column of a sheet each object of a row gets. The columns are objects too: what is nearest to one of
// them stands there.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "export/protocol/object_records.h"

namespace varnock::kit {

using ObjectRow = std::vector<const ExportObjectRecord*>;

bool isAlignedRight(const ExportObjectRecord& object);

// Whether it has a number that may be a total of the values above it.
bool hasTotal(const ObjectRow& row);

// Half of the narrower one at least, as neighbours may overlap a little.
inline bool standInOnePlace(std::int64_t left, std::int64_t right, std::int64_t otherLeft,
                            std::int64_t otherRight) {
    return std::min(right, otherRight) - std::max(left, otherLeft) >
           std::min(right - left, otherRight - otherLeft) / 2;
}

// What decides where an object of a design or a text on a page belongs.
struct ColumnItem {
    const void* source;  // only compared: an object that makes a column stands in it
    std::int64_t left;
    std::int64_t right;
    bool isAlignedRight;
    bool isNumber;
    bool mayBeTotal;  // of the values above it
};

// Counted from the first of the columns. A number at the edge of its column, such as the total of the values
// there, stays in it: what has no room between it and the number before moves to the left, also in front of
// all columns, which is below 0.
std::vector<std::ptrdiff_t> placesOf(std::span<const ColumnItem> row, std::span<const ColumnItem> columns);
std::vector<std::ptrdiff_t> placesOf(const ObjectRow& row, const ObjectRow& columns);

}  // namespace varnock::kit
