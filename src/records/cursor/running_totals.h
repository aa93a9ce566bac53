// The running totals of one walk over the records. Copies are independent, and cheap.
#pragma once

#include <vector>

#include "totals/summaries/summary_values.h"

namespace varnock {

class RDRunningTotalFieldDefinition;
class RecordCursor;

class DSGroupSummaries {
public:
    explicit DSGroupSummaries(const DSSummaryInfoList& list);

    // The cursor's current record: each total starts anew or not, and takes the record or not, as its
    // conditions say. For a percentage, the records to the end of its period are read ahead.
    ErrorNumber addRecord(RecordCursor& cursor);
    // Valid until the next record is added; none for a field that isn't among them.
    ErrorNumber getValue(const RDFieldDefinition& field, const void*& value) const;

private:
    ErrorNumber accumulateToReset(const RDRunningTotalFieldDefinition& total, RecordCursor& cursor);

    DSGroupSummaryPair summaries_;
    bool hasRecords_ = false;
    // One for each total, so that a formula can hold the values of several.
    mutable std::vector<DSSummaryValues::Scratch> results_;
};

}  // namespace varnock
