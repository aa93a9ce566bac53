// What the bursting indexes of saved records can tell of a record selection, without reading a record.
#pragma once

#include <optional>

#include "saved/batches/batch_basics.h"

namespace varnock {

class RDFieldDefinition;
class SRSavedRecords;
class SelectionConditionTree;
struct SelectionNode;

// What the masks say of a record.
enum class BurstingResult : WORD {
    exact = 0,       // it is selected when its bit is set
    necessary = 1,   // without its bit it isn't; with it, the selection must be evaluated
    sufficient = 2,  // with its bit it is; without it, the selection must be evaluated
    nothing = 3
};

// Lives for one question, during which the records don't change.
class SRBurstingSelectionTree {
public:
    explicit SRBurstingSelectionTree(const SRSavedRecords& records) : records_(records) {}

    // The conditions come from `analyzeSelectionFormula` with formulas as fields; `complete` is its answer.
    ErrorNumber build(const SelectionConditionTree& conditions, bool complete);
    BurstingResult getResultKind() const noexcept { return result_; }
    // Unless the result is `nothing`. The mask has a bit for each of the batch's records.
    ErrorNumber getBatchRecordMask(WORD batch, DWORD recordCount, std::span<BYTE> mask) const;

private:
    // A row of bits for each batch; none for what the indexes can't answer.
    using Masks = std::optional<BatchBits>;

    BatchBits emptyMasks() const;
    ErrorNumber resolveConditions(const SelectionNode& node, Masks& masks) const;
    // With `reduced`, children that can't be answered are left out, and it becomes true.
    ErrorNumber resolveChildren(const SelectionNode& node, Masks& masks, bool* reduced) const;
    ErrorNumber resolveCondition(const SelectionNode& node, Masks& masks) const;
    bool convertsNulls(const RDFieldDefinition& field) const;
    bool mayMeetNull(const SelectionConditionTree& conditions) const;

    const SRSavedRecords& records_;
    // None selects all records.
    Masks masks_;
    BurstingResult result_ = BurstingResult::nothing;
};

}  // namespace varnock
