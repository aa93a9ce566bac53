// Cells: ranges of stored values that the report reads as one value, such as 0.30000000000000004 as 0.3, and
// any time of day as its date.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "database/engine/engine_tables.h"

namespace varnock::engine {

// The values from `first` on that are less than `next`, or all of them if `next` is null.
struct ValueCell {
    QEValue first;
    QEValue next;
};

// Returns the cell of a number, or none if only the number itself is read as this number. `isBinary` says
// whether the column stores binary numbers.
std::optional<ValueCell> cellOfNumber(double number, bool isBinary);
// Returns the cell of a number with edges that are whole numbers, because some databases refuse to compare a
// column of whole numbers with a fraction.
std::optional<ValueCell> cellOfWholeNumber(double number);

// Sorts the cells, removes empty ones and joins those that overlap.
std::vector<ValueCell> joinedCells(std::vector<ValueCell> cells);

// Returns the `first` and `next` of all cells, separated by commas. Requires cells from `joinedCells`.
CString edgesOf(std::span<const ValueCell> cells);
// Returns the numbers in the cells, separated by commas. Empty unless the column stores whole numbers and
// each cell has just one.
CString wholeNumbersOf(const QEField& column, std::span<const ValueCell> cells);

}  // namespace varnock::engine
