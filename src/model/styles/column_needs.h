// How wide a column has to be for what it shows.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

class RDReportObject;

// Widths in the order in which columns get them, each at least as large as the one before it: for whole dates
// and totals, short numbers and words; for longer words; for whole numbers; and for texts in one line.
using ColumnNeeds = std::array<LONG, 4>;

// Of an object that a column is made of, or whose values must be read there like those above it.
ColumnNeeds needsOfValues(const RDReportObject& object);
// Of words that stand over or below the values, and may go on in another line.
ColumnNeeds needsOfWords(const RDReportObject& object);
void increaseTo(ColumnNeeds& needs, const ColumnNeeds& other);

// Fields of texts, and texts.
bool showsWords(const RDReportObject& object);
// As an object shows its values if nobody has aligned them, or as it is set.
bool standsRight(const RDReportObject& object);
bool standsLeft(const RDReportObject& object);
// All that an object of words may have to say in one line.
LONG widthOfAllWords(const RDReportObject& object);

}  // namespace varnock
