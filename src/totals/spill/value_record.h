// The stored form of the totals of one group or cell: two bits for each, then the bytes of those that need
// any.
#pragma once

#include "platform/text/string.h"
#include "totals/spill/spill_file.h"

namespace varnock {

class DSSummaryValues;

struct ValueRecordForm {
    bool hasUnicodeTexts = true;
    // In the oldest files, texts have no length before them, and percentages aren't stored.
    bool isOldest = false;
};

// Of a frozen set. The plain totals that only serve percentages are left out.
void writeValueRecord(const DSSummaryValues& values, SpillWriter& writer);
// Into a bound set, which is frozen afterwards.
ErrorNumber readValueRecord(SpillReader& reader, const ValueRecordForm& form, DSSummaryValues& values);

// Up to its closing zero, where it has one.
CString storedText(std::span<const BYTE> bytes, bool isUnicode);

}  // namespace varnock
