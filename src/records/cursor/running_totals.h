// The running totals of one walk over the records. Copies are independent, and cheap.
#pragma once

#include <vector>

#include "fields/values/value_copy.h"
#include "totals/summaries/summary_values.h"

namespace varnock {

class DSRecordValueCache;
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
    // To the record that was last added, in another buffer.
    void restoreWatchedValues(DSRecordValueCache& record) const;

private:
    struct WatchedValue {
        FieldReference formula{FieldClaim::observe};
        ValueType type = ValueType::none;
        ValueCopy value;
    };

    static ErrorNumber runWatchedFormulas(RecordCursor& cursor, std::vector<WatchedValue>& values);
    // `counts`: the current record does.
    ErrorNumber accumulateToReset(const RDRunningTotalFieldDefinition& total, RecordCursor& cursor,
                                  bool counts);

    DSGroupSummaryPair summaries_;
    bool hasRecords_ = false;
    // Of the last record. Those that assign variables can't be computed again on the next page.
    std::vector<WatchedValue> watchedValues_;
    // One for each total, so that a formula can hold the values of several.
    mutable std::vector<DSSummaryValues::Scratch> results_;
};

}  // namespace varnock
