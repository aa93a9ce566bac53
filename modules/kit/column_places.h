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
inline bool standInOnePlace(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return standInOnePlace(one.left, std::int64_t{one.left} + one.width, other.left,
                           std::int64_t{other.left} + other.width);
}

// What decides where an object of a design or a text on a page belongs.
struct ColumnItem {
    std::int64_t left;
    std::int64_t right;
    bool isAlignedRight;
    bool mayBeTotal;  // of the values above it; others may be headings
    // Known of objects only.
    const void* source = nullptr;  // only compared: an object that makes a column stands in it
    const ExportDescriptorRecord* field = nullptr;
    const ExportDescriptorRecord* summarised = nullptr;  // the field of which it is a total
};

// Counted from the first of the columns. Totals stay in the column of their values, and headings in theirs:
// what has no room between them, and a total apart from all columns, stands in front of all columns, which
// is below 0, wherever it is in the row.
std::vector<std::ptrdiff_t> placesOf(std::span<const ColumnItem> row, std::span<const ColumnItem> columns);
std::vector<std::ptrdiff_t> placesOf(const ObjectRow& row, const ObjectRow& columns);

}  // namespace varnock::kit
