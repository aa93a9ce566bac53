// The running totals of one walk over the records. Copies are independent, and cheap.
#pragma once

#include <memory>
#include <vector>

#include "fields/values/value_copy.h"
#include "totals/summaries/summary_values.h"

namespace varnock {

class DSRecordValueCache;
class RDRunningTotalFieldDefinition;
class RecordCursor;
class ReportInterface;

class DSGroupSummaries {
public:
    explicit DSGroupSummaries(const DSSummaryInfoList& list);

    // Adds the cursor's current record. The conditions of each total decide whether it is reset first, and
    // whether the record is included. For percentages, reads ahead to the end of their period.
    ErrorNumber addRecord(RecordCursor& cursor);
    // Returns the totals after the resets of the last record, but without its values, if a group begins with
    // this record. Otherwise returns a copy. Totals that number the groups of this level or an outer one
    // include this group, because its header shows its number.
    std::shared_ptr<const DSGroupSummaries> atGroupStart(const ReportInterface& report, WORD level) const;
    // Returns the totals of a later record, but with the watched values of this one.
    std::shared_ptr<const DSGroupSummaries> withTotalsOf(const DSGroupSummaries& later) const;
    // Returns the field's total, which is valid until the next record is added; null if there is none for
    // this field.
    ErrorNumber getValue(const RDFieldDefinition& field, const void*& value) const;
    // Called if the record that was added last has been read again, into `record`. Stores the results of
    // `FirstPassAnalysisObject::watchedFormulas` there.
    void restoreWatchedValues(DSRecordValueCache& record) const;

private:
    struct WatchedValue {
        FieldReference formula{FieldClaim::observe};
        ValueType type = ValueType::none;
        ValueCopy value;
    };

    static ErrorNumber runWatchedFormulas(RecordCursor& cursor, std::vector<WatchedValue>& values);
    // `counts` tells whether the current record is included.
    ErrorNumber accumulateToReset(const RDRunningTotalFieldDefinition& total, RecordCursor& cursor,
                                  bool counts);

    DSGroupSummaryPair summaries_;
    // The totals before the last record, but after its resets; null unless a group begins with this record.
    std::shared_ptr<DSSummaryValues> groupStart_;
    bool hasRecords_ = false;
    // The results of `FirstPassAnalysisObject::watchedFormulas` for the last record. They are stored because
    // formulas that assign variables can't be evaluated again on the next page.
    std::vector<WatchedValue> watchedValues_;
    // One result for each total, so that a formula can use the values of several.
    mutable std::vector<DSSummaryValues::Scratch> results_;
};

}  // namespace varnock
