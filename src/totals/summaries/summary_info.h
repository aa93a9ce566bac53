// What one summary computes, and the ordered summaries of a group level, a cross-tab or a cursor.
#pragma once

#include <optional>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/definitions/summary_operations.h"
#include "platform/base/counted.h"
#include "rows/values/text_order.h"

namespace varnock {

class RDSummaryFieldDefinitionBase;

// Where the values of a summary come from.
enum class SummarySource : BYTE {
    records,        // the summarised field of each record
    preSummarised,  // the server grouped the records, and each brings the summary of its group
    notComputed,    // a drill-down takes the level's totals from the source above it
    deeperLevel     // the same summary of the groups below
};

// All but the fields themselves is as it was when the info was made.
class DSSummaryInfo {
public:
    DSSummaryInfo(RDSummaryFieldDefinitionBase& field, TextOrder texts);

    // None once the field has been deleted.
    RDSummaryFieldDefinitionBase* summaryField() const noexcept;
    RDFieldDefinition* summarizedField() const noexcept { return summarizedField_.get(); }
    RDFieldDefinition* secondField() const noexcept { return secondField_.get(); }
    QVSummaryType operation() const noexcept { return operation_; }
    // N or P, where the operation has one.
    WORD option() const noexcept { return option_; }
    TextOrder textOrder() const noexcept { return texts_; }
    ValueType valueType() const noexcept { return valueType_; }
    ValueType secondType() const noexcept { return secondType_; }
    ValueType resultType() const noexcept { return resultType_; }
    bool isPercentage() const noexcept { return isPercentage_ && !percentageOff; }
    bool isRunningTotal() const noexcept { return isRunningTotal_; }
    // Its values are running totals, of which only the last one counts.
    bool restartsSummaries() const noexcept { return restarts_; }
    SummaryComputation computation() const noexcept {
        return {summarizedField(), secondField(), operation_, option_};
    }
    // It needs every value with the number of times that it came.
    bool countsAllValues() const noexcept;
    // It, or one whose values it keeps, depends on which values are equal.
    bool tellsValuesApart() const noexcept { return tellsValuesApart_; }
    // The summary of its list that keeps the values from which this one's result comes; mostly itself.
    WORD keeperIndex() const noexcept { return keeperIndex_; }

    SummarySource sourceKind = SummarySource::records;
    // Takes only values that are added with `onRequest`.
    bool onRequestOnly = false;
    // A copy of a percentage that computes the plain total by which it is divided.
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

// A summary has the same index in the list and in every set of values that is bound to it.
class DSSummaryInfoList : public Counted<DSSummaryInfoList> {
public:
    static CountedPtr<DSSummaryInfoList> create() { return new DSSummaryInfoList; }

    // Before any set is bound to the list. Answers the index.
    WORD add(const DSSummaryInfo& info);

    WORD size() const noexcept { return static_cast<WORD>(infos_.size()); }
    bool empty() const noexcept { return infos_.empty(); }
    const DSSummaryInfo& operator[](WORD index) const noexcept { return infos_[index]; }
    auto begin() const noexcept { return infos_.begin(); }
    auto end() const noexcept { return infos_.end(); }
    // The first one of that field.
    std::optional<WORD> findSummaryIndex(const RDFieldDefinition& field) const noexcept;

private:
    std::vector<DSSummaryInfo> infos_;
};

}  // namespace varnock
