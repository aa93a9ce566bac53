// The evaluation of a record selection without reading any record, by the indexes of the report's bursting
// fields (see index_set.h).
#pragma once

#include <optional>

#include "saved/batches/batch_basics.h"

namespace varnock {

class RDFieldDefinition;
class SRSavedRecords;
class SelectionConditionTree;
struct SelectionNode;

// What a record's bit in the masks means.
enum class BurstingResult : WORD {
    exact = 0,       // exactly the records with a set bit are selected
    necessary = 1,   // records with a clear bit aren't selected; for others, the selection must be evaluated
    sufficient = 2,  // records with a set bit are selected; for others, the selection must be evaluated
    nothing = 3
};

// Created for a single selection. The records must not change during its lifetime.
class SRBurstingSelectionTree {
public:
    explicit SRBurstingSelectionTree(const SRSavedRecords& records) : records_(records) {}

    // Evaluates the conditions of a selection, which may be on formula fields too. `complete` says whether
    // they are equivalent to the selection.
    ErrorNumber build(const SelectionConditionTree& conditions, bool complete);
    BurstingResult getResultKind() const noexcept { return result_; }
    // Returns a bit for each of the batch's records, with the meaning that `getResultKind` tells. Fails if
    // that is `BurstingResult::nothing`.
    ErrorNumber getBatchRecordMask(WORD batch, DWORD recordCount, std::span<BYTE> mask) const;

private:
    // A bit for each record, in a row for each batch. Unset if the indexes can't tell.
    using Masks = std::optional<BatchBits>;

    BatchBits emptyMasks() const;
    ErrorNumber resolveConditions(const SelectionNode& node, Masks& masks) const;
    // Combines the masks of the node's children into `masks`. If no index can evaluate a child, leaves out
    // this child and sets `reduced`; if `reduced` is null, leaves `masks` unset.
    ErrorNumber resolveChildren(const SelectionNode& node, Masks& masks, bool* reduced) const;
    ErrorNumber resolveCondition(const SelectionNode& node, Masks& masks) const;
    bool convertsNulls(const RDFieldDefinition& field) const;
    bool mayMeetNull(const SelectionConditionTree& conditions) const;

    const SRSavedRecords& records_;
    // If unset, all records are selected.
    Masks masks_;
    BurstingResult result_ = BurstingResult::nothing;
};

}  // namespace varnock
