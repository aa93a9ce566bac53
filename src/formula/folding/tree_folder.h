// Computes in advance what can't change during a run, and leaves out branches that are never taken.
#pragma once

#include "fields/definitions/formula_field_base.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLFormulaInterface;

// Works with the real encoder and evaluator, so a folded constant is just what the formula would have
// computed.
class FLTreeFolder {
public:
    explicit FLTreeFolder(FLFormulaInterface& environment) : environment_(environment) {}

    // `keepParameters` leaves parameter fields alone; `foldCurrentTime` takes today's date as constant.
    // Answers the first error, which is then the thread's last one.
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

// The value as a constant, arrays as literals of constants.
FLParseNode::Ptr constantFromValue(const FLValue& value, FLType::Code type, LONG start, LONG end);
// The value of a constant expression; none for any other.
FLValue valueFromConstant(const FLParseNode& node);
// The value of a tree that does nothing but give it to a local variable and answer that, as Basic formulas
// do; none for any other tree.
FLParseNode::Ptr* onlyAssignedValue(FLParseNode::Ptr& tree);

}  // namespace varnock
