// What the bursting indexes of saved records can tell of a record selection, without reading a record.
#pragma once

#include <memory>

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
    explicit SRBurstingSelectionTree(const SRSavedRecords& records);
    ~SRBurstingSelectionTree();

    // The conditions come from `analyzeSelectionFormula` with formulas as fields; `complete` is its answer.
    ErrorNumber build(const SelectionConditionTree& conditions, bool complete);
    BurstingResult getResultKind() const noexcept { return result_; }
    // Unless the result is `nothing`. The mask has a bit for each of the batch's records.
    ErrorNumber getBatchRecordMask(WORD batch, DWORD recordCount, std::span<BYTE> mask);

private:
    struct Node;

    ErrorNumber resolve(const SelectionNode& from, std::unique_ptr<Node>& node);
    ErrorNumber resolveCondition(const SelectionNode& from, std::unique_ptr<Node>& node);

    const SRSavedRecords& records_;
    // None selects all records.
    std::unique_ptr<Node> root_;
    BurstingResult result_ = BurstingResult::nothing;
};

}  // namespace varnock
