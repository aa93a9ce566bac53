// The values of all summaries of one list, for one group, cell or period.
#pragma once

#include <memory>
#include <span>

#include "fields/values/data_value.h"
#include "totals/summaries/summary_info.h"

namespace varnock {

class DSRecordValueBuffer;
struct SummarySlot;

// The values of several summaries, such as the totals of a group. A set first accumulates values. Once
// frozen, it has only the results. Copies are independent. Running totals are fast to copy, however many
// values were added.
class DSSummaryValues {
public:
    DSSummaryValues() noexcept;
    explicit DSSummaryValues(const DSSummaryInfoList* list);
    DSSummaryValues(const DSSummaryValues& other);
    DSSummaryValues(DSSummaryValues&& other) noexcept;
    DSSummaryValues& operator=(const DSSummaryValues& other);
    DSSummaryValues& operator=(DSSummaryValues&& other) noexcept;
    ~DSSummaryValues();

    // Clears the set and binds it to `list`. If this is null, the set is unbound.
    void bind(const DSSummaryInfoList* list);
    const DSSummaryInfoList* infos() const noexcept { return infos_.get(); }
    WORD size() const noexcept { return infos_ ? infos_->size() : 0; }
    RDSummaryFieldDefinitionBase* getSummaryField(WORD index) const noexcept {
        return (*infos_)[index].summaryField();
    }
    std::optional<WORD> findSummaryIndex(const RDFieldDefinition& field) const noexcept {
        return infos_ ? infos_->findSummaryIndex(field) : std::nullopt;
    }

    // --- While accumulating. Nulls are ignored, but counts are 0 if there are only nulls.
    ErrorNumber addValue(WORD index, DSRecordValueBuffer& record, bool onRequest = false);
    ErrorNumber addValues(DSRecordValueBuffer& record, std::span<const WORD> indexes, bool onRequest = false);
    // Add the values of another set: `mergeSet` for all summaries of the same list, `mergeSlot` for one
    // summary that computes the same in both sets.
    void mergeSet(const DSSummaryValues& other);
    void mergeSlot(WORD index, const DSSummaryValues& other, WORD otherIndex);
    void resetSummary(WORD index);
    // Replaces the accumulated values by their results. Fails if a count is too large for its field.
    ErrorNumber freeze();

    // --- Results, at any time.
    // `getResult` returns null or a result in the type of the summary field. The result may be in `scratch`,
    // and is valid until the set or `scratch` changes.
    using Scratch = double;
    const void* getResult(WORD index, Scratch& scratch) const;
    // Returns sums, counts and distinct counts multiplied by 100, as engine numbers, and none for other
    // operations.
    std::optional<double> getResultAsDouble(WORD index) const;

    // --- Frozen sets.
    const void* getValueSlotAt(WORD index) const;
    // Sets the result to a copy of `value`, which is null or has the type of the summary field.
    void setValue(WORD index, const void* value);
    // Replaces the result by its percentage of the whole. If the whole is missing or 0, a result of 0 stays
    // 0, and any other becomes null.
    void computePercentage(WORD index, const DSSummaryValues& whole, WORD wholeIndex);

private:
    void startCount(WORD index);
    ErrorNumber addTypedValue(WORD index, ValueType type, const void* value, const void* secondValue);
    // Returns a result before its conversion to the type of the summary field: numbers are doubles multiplied
    // by 100.
    const void* getWorkingResult(WORD index, Scratch& scratch) const;

    CountedPtr<const DSSummaryInfoList> infos_;
    std::unique_ptr<SummarySlot[]> slots_;
};

// Running totals, with the totals of the whole periods (from one reset to the next) for those that are shown
// as percentages.
class DSGroupSummaryPair {
public:
    void build(const DSSummaryInfoList& list);

    DSSummaryValues values;
    // The totals of the whole periods, only for summaries that are shown as percentages, so the indexes
    // differ from those in `values`. Unbound if there are no percentages.
    DSSummaryValues baseValues;

    // Resets the summary in both sets.
    void resetSummary(WORD index);
    // Returns a running total. For a percentage, divides it by the total of the whole period; the result is
    // null if that total is 0 or if nothing has been added yet.
    ErrorNumber getResult(WORD index, DSSummaryValues::Scratch& scratch, const void*& result) const;
};

}  // namespace varnock
