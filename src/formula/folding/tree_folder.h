// The constant folder, which computes parts of a formula that can't change during a run, and removes branches
// that are never taken.
#pragma once

#include "fields/definitions/formula_field_base.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLFormulaInterface;

// Uses the encoder and evaluator of running formulas, so a folded constant is exactly what the formula would
// have computed.
class FLTreeFolder {
public:
    explicit FLTreeFolder(FLFormulaInterface& environment) : environment_(environment) {}

    // Folds the tree at `root`. `keepParameters` leaves parameter fields unfolded, and `foldCurrentTime`
    // treats the current date and time as constants. Returns the first error, which is then the thread's
    // current error.
    ErrorNumber run(RDFormulaFieldDefinitionBase* formula, bool keepParameters, bool foldCurrentTime,
                    FLParseNode::Ptr& root);

private:
    using Node = FLParseNode::Ptr;

    ErrorNumber fold(Node& node);
    ErrorNumber foldWhole(Node& node);
    bool isFoldable(const Node& node) const;
    bool findFoldable(const FLParseNode* node) const;
    bool isFoldableField(const RDFieldDefinition& field) const;
    bool isFoldableFunction(const FLParseNode& name) const;

    ErrorNumber simplify(Node& node);
    void simplifyLogical(Node& node);
    ErrorNumber simplifyIf(Node& node);
    ErrorNumber simplifySelect(Node& node);

    FLFormulaInterface& environment_;
    RDFormulaFieldDefinitionBase* formula_ = nullptr;
    bool foldsFields_ = true;
    DWORD pass_ = 0;
    bool keepParameters_ = false;
    bool foldCurrentTime_ = false;
};

// Makes a constant from a value, and an array literal of constants from an array.
FLParseNode::Ptr constantFromValue(const FLValue& value, FLType::Code type, LONG start, LONG end);
// Returns the value of a constant expression, or none for any other node.
FLValue valueFromConstant(const FLParseNode& node);
// If the tree only assigns a value to a local variable and then returns the variable, as Basic formulas do,
// returns the node of the value; otherwise null.
FLParseNode::Ptr* onlyAssignedValue(FLParseNode::Ptr& tree);

}  // namespace varnock
