// What a database may hold where the report reads a value: 0.30000000000000004 for 0.3, and any time of day
// for a date.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "database/engine/engine_tables.h"

namespace varnock::engine {

// From `first` on, and below `next`; without `next`, all that follows.
struct ValueCell {
    QEValue first;
    QEValue next;
};

// None where the database holds just that number. `isBinary`: the column holds binary numbers.
std::optional<ValueCell> cellOfNumber(double number, bool isBinary);
// The whole numbers of a cell, as some databases refuse to hold a column of these against a fraction.
std::optional<ValueCell> cellOfWholeNumber(double number);

// In order, without empty ones, and with those joined that reach into each other.
std::vector<ValueCell> joinedCells(std::vector<ValueCell> cells);

// Of such cells, between commas.
CString edgesOf(std::span<const ValueCell> cells);
// Between commas; empty unless the column holds whole numbers and each cell is one.
CString wholeNumbersOf(const QEField& column, std::span<const ValueCell> cells);

}  // namespace varnock::engine
