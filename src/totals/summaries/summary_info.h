// What one summary computes, and the ordered summaries of a group level, a cross-tab or a cursor.
#pragma once

#include <optional>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/definitions/summary_operations.h"
#include "platform/base/counted.h"

namespace varnock {

class RDSummaryFieldDefinitionBase;

// Where the values of a summary come from.
enum class SummarySource : BYTE {
    records,        // the summarised field of each record
    preSummarised,  // the server grouped the records, and each brings the summary of its group
    notComputed,    // the totals of the level come from outside
    deeperLevel     // the same summary of the groups below
};

// The operation and its parameter are those that the field had when the info was made.
class DSSummaryInfo {
public:
    using StringCompare = int (*)(TextView, TextView);

    DSSummaryInfo(RDSummaryFieldDefinitionBase& field, StringCompare compare);

    // None once the field has been deleted.
    RDSummaryFieldDefinitionBase* summaryField() const noexcept;
    RDFieldDefinition* summarizedField() const noexcept { return summarizedField_.get(); }
    RDFieldDefinition* secondField() const noexcept { return secondField_.get(); }
    QVSummaryType operation() const noexcept { return operation_; }
    WORD option() const noexcept { return option_; }
    StringCompare stringCompare() const noexcept { return stringCompare_; }
    ValueType resultType() const noexcept { return resultType_; }
    bool isPercentage() const noexcept { return isPercentage_ && !percentageOff; }

    SummarySource sourceKind = SummarySource::records;
    // For deeperLevel: that level, and the summary's index in its list.
    WORD sourceLevel = 0;
    WORD sourceIndex = 0;
    // Only callers that ask for it add values.
    bool onRequestOnly = false;
    // A copy of a percentage that computes the plain total by which it is divided.
    bool percentageOff = false;

private:
    FieldReference summaryField_;
    FieldReference summarizedField_;
    FieldReference secondField_;
    StringCompare stringCompare_;
    QVSummaryType operation_;
    WORD option_;
    ValueType resultType_;
    bool isPercentage_;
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
