// The stored form of a group's or cell's totals: two bits for each total, followed by the bytes of those that
// need any.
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

// Writes the totals in `values`, which must be frozen (`DSSummaryValues::freeze`), without those that are
// used only to compute percentages.
void writeValueRecord(const DSSummaryValues& values, SpillWriter& writer);
// Reads the totals of the summaries to which `values` is bound (`DSSummaryValues::bind`). Afterwards,
// `values` is frozen: it has only results.
ErrorNumber readValueRecord(SpillReader& reader, const ValueRecordForm& form, DSSummaryValues& values);

// Returns the text up to the terminating zero, or all of it if there is none.
CString storedText(std::span<const BYTE> bytes, bool isUnicode);

}  // namespace varnock
