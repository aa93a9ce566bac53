// The widths that a column needs for its contents.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

class RDReportObject;

// The widths that a column needs, in the order in which columns get them. Each is at least as large as the
// one before: for whole dates and totals, short numbers and words; for longer words; for whole numbers; and
// for texts in one line.
using ColumnNeeds = std::array<LONG, 4>;

// Returns the needs of an object from which a column is made, or whose values must be as readable as those
// above it.
ColumnNeeds needsOfValues(const RDReportObject& object);
// Returns the needs of words above or below the values. These words may wrap.
ColumnNeeds needsOfWords(const RDReportObject& object);
void increaseTo(ColumnNeeds& needs, const ColumnNeeds& other);

// Whether the object is a text, or a field whose values are texts.
bool showsWords(const RDReportObject& object);
// Whether the values are aligned right or left, by the object's format or by default.
bool standsRight(const RDReportObject& object);
bool standsLeft(const RDReportObject& object);
// Returns the width that the object needs to show its longest words in one line.
LONG widthOfAllWords(const RDReportObject& object);

}  // namespace varnock
