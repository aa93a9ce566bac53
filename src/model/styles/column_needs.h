// The widths that a column needs for its contents.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

class RDReportObject;

// Four widths for a column, from the most to the least important. The first has room for dates, totals, short
// numbers and short words, the second for longer words, the third for long numbers, and the last for whole
// texts in one line. None is smaller than the one before.
using ColumnNeeds = std::array<LONG, 4>;

// Returns the widths, from the least to the greatest, that a column needs for this object's values, such as
// those of a field.
ColumnNeeds needsOfValues(const RDReportObject& object);
// Returns the widths that words above or below the values need. These words may wrap.
ColumnNeeds needsOfWords(const RDReportObject& object);
void increaseTo(ColumnNeeds& needs, const ColumnNeeds& other);

// Whether the object is a text, or a field whose values are texts.
bool showsWords(const RDReportObject& object);
// Return whether the values are aligned right or left, by the object's format or by default.
bool standsRight(const RDReportObject& object);
bool standsLeft(const RDReportObject& object);
// Returns the width that the object needs to show its whole text, or its longest value, in one line.
LONG widthOfAllWords(const RDReportObject& object);

}  // namespace varnock
