// The description of what a summary computes, and the list of summaries of a group level, a cross-tab or a
// cursor.
#pragma once

#include <optional>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/definitions/summary_operations.h"
#include "platform/base/counted.h"
#include "rows/values/text_order.h"

namespace varnock {

class RDSummaryFieldDefinitionBase;

// The source of a summary's values.
enum class SummarySource : BYTE {
    records,        // the summarised field of each record
    preSummarised,  // the server grouped the records, so each has the summary of its group
    notComputed,    // a drill-down takes the level's totals from its parent source
    deeperLevel     // the same summary of the groups below
};

// What one summary computes, and from which fields. Everything except the fields themselves is copied when
// this object is created, and doesn't change with the report.
class DSSummaryInfo {
public:
    DSSummaryInfo(RDSummaryFieldDefinitionBase& field, TextOrder texts);

    // Null if the field has been deleted.
    RDSummaryFieldDefinitionBase* summaryField() const noexcept;
    RDFieldDefinition* summarizedField() const noexcept { return summarizedField_.get(); }
    RDFieldDefinition* secondField() const noexcept { return secondField_.get(); }
    QVSummaryType operation() const noexcept { return operation_; }
    // Returns the operation's parameter, such as 3 for the third largest value; 0 if the operation has none.
    WORD option() const noexcept { return option_; }
    TextOrder textOrder() const noexcept { return texts_; }
    ValueType valueType() const noexcept { return valueType_; }
    ValueType secondType() const noexcept { return secondType_; }
    ValueType resultType() const noexcept { return resultType_; }
    bool isPercentage() const noexcept { return isPercentage_ && !percentageOff; }
    bool isRunningTotal() const noexcept { return isRunningTotal_; }
    // Whether each value replaces the earlier ones, because the summarised field is a running total or uses
    // one.
    bool restartsSummaries() const noexcept { return restarts_; }
    SummaryComputation computation() const noexcept {
        return {summarizedField(), secondField(), operation_, option_};
    }
    // Whether the summary needs every value with its number of occurrences.
    bool countsAllValues() const noexcept;
    // Whether the summary, or another that uses its stored values, counts equal values, as a distinct count
    // or a mode does.
    bool tellsValuesApart() const noexcept { return tellsValuesApart_; }
    // Returns the index of the summary that stores the values for this one. Usually, this is the summary
    // itself.
    WORD keeperIndex() const noexcept { return keeperIndex_; }

    SummarySource sourceKind = SummarySource::records;
    // Whether only the first record of each group counts, because a chart shows its value. Only for this
    // record, `addValue` is called with `onRequest`.
    bool onRequestOnly = false;
    // Whether this summary only computes the total that counts as 100% for a percentage summary.
    bool percentageOff = false;

private:
    friend class DSSummaryInfoList;
    bool canShareValuesWith(const DSSummaryInfo& other) const noexcept;

    FieldReference summaryField_;
    FieldReference summarizedField_;
    FieldReference secondField_;
    QVSummaryType operation_;
    ValueType valueType_;
    ValueType secondType_;
    ValueType resultType_;
    WORD option_;
    WORD keeperIndex_ = 0;
    TextOrder texts_;
    bool isPercentage_;
    bool isRunningTotal_;
    bool restarts_;
    bool tellsValuesApart_;
};

// The summaries of a group level, a cross-tab or a cursor. `DSSummaryValues` has their values under the same
// indexes.
class DSSummaryInfoList : public Counted<DSSummaryInfoList> {
public:
    static CountedPtr<DSSummaryInfoList> create() { return new DSSummaryInfoList; }

    // Adds a summary and returns its index. Must be called before any `DSSummaryValues` is bound to the list.
    WORD add(const DSSummaryInfo& info);

    WORD size() const noexcept { return static_cast<WORD>(infos_.size()); }
    bool empty() const noexcept { return infos_.empty(); }
    const DSSummaryInfo& operator[](WORD index) const noexcept { return infos_[index]; }
    auto begin() const noexcept { return infos_.begin(); }
    auto end() const noexcept { return infos_.end(); }
    // Returns the index of the first summary with this field.
    std::optional<WORD> findSummaryIndex(const RDFieldDefinition& field) const noexcept;

private:
    std::vector<DSSummaryInfo> infos_;
};

}  // namespace varnock
