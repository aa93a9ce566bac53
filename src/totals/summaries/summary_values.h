// The values of all summaries of one list, for one group, cell or period.
#pragma once

#include <memory>
#include <span>

#include "fields/values/data_value.h"
#include "totals/summaries/summary_info.h"

namespace varnock {

class DSRecordValueBuffer;
struct SummarySlot;

// A set first accumulates values. Once frozen, it holds only the results. Copies are independent; those of
// running totals are cheap, however many values they have seen.
class DSSummaryValues {
public:
    DSSummaryValues() noexcept;
    explicit DSSummaryValues(const DSSummaryInfoList* list);
    DSSummaryValues(const DSSummaryValues& other);
    DSSummaryValues(DSSummaryValues&& other) noexcept;
    DSSummaryValues& operator=(const DSSummaryValues& other);
    DSSummaryValues& operator=(DSSummaryValues&& other) noexcept;
    ~DSSummaryValues();

    // Starts anew, accumulating; none leaves the set unbound.
    void bind(const DSSummaryInfoList* list);
    const DSSummaryInfoList* infos() const noexcept { return infos_.get(); }
    WORD size() const noexcept { return infos_ ? infos_->size() : 0; }
    RDSummaryFieldDefinitionBase* getSummaryField(WORD index) const noexcept {
        return (*infos_)[index].summaryField();
    }
    std::optional<WORD> findSummaryIndex(const RDFieldDefinition& field) const noexcept {
        return infos_ ? infos_->findSummaryIndex(field) : std::nullopt;
    }

    // --- While accumulating. Nulls add nothing, not even to counts; but these are 0 where only nulls came.
    ErrorNumber addValue(WORD index, DSRecordValueBuffer& record, bool onRequest = false);
    ErrorNumber addValues(DSRecordValueBuffer& record, std::span<const WORD> indexes, bool onRequest = false);
    // `mergeSet` takes a set of the same list, `mergeSlot` one summary of any set that computes the same.
    void mergeSet(const DSSummaryValues& other);
    void mergeSlot(WORD index, const DSSummaryValues& other, WORD otherIndex);
    void resetSummary(WORD index);
    // An error when a count is too large for its field.
    ErrorNumber freeze();

    // --- Results, at any time.
    // In the layout of the summary field; none without a result. `scratch` may hold it; it is valid until the
    // set or the scratch changes.
    using Scratch = double;
    const void* getResult(WORD index, Scratch& scratch) const;
    // Sums, counts and distinct counts as engine numbers; none for other operations.
    std::optional<double> getResultAsDouble(WORD index) const;

    // --- Frozen sets.
    const void* getValueSlotAt(WORD index) const;
    // A copy of a value in the layout of the summary field, or none, becomes the result.
    void setValue(WORD index, const void* value);
    // The result becomes its percentage of the whole. Where that is missing or 0, only a 0 stays.
    void computePercentage(WORD index, const DSSummaryValues& whole, WORD wholeIndex);

private:
    void startCount(WORD index);
    ErrorNumber addTypedValue(WORD index, ValueType type, const void* value, const void* secondValue);
    // Numbers as engine numbers, whatever the summary field's type.
    const void* getWorkingResult(WORD index, Scratch& scratch) const;

    CountedPtr<const DSSummaryInfoList> infos_;
    std::unique_ptr<SummarySlot[]> slots_;
};

// Running totals, and beside them the totals of the whole periods for those that are shown as percentages.
class DSGroupSummaryPair {
public:
    void build(const DSSummaryInfoList& list);

    DSSummaryValues values;
    // Only the percentages, so with indexes of its own; unbound when there are none.
    DSSummaryValues baseValues;

    // In both sets.
    void resetSummary(WORD index);
    // As in a single set, but a percentage is the running value over the total of its period: none when that
    // is 0 or nothing has been added yet.
    ErrorNumber getResult(WORD index, DSSummaryValues::Scratch& scratch, const void*& result) const;
};

}  // namespace varnock
