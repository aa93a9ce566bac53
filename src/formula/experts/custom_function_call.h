// Recognises formulas that consist of one call of a custom function, which can be edited as a form.
#pragma once

#include "fields/definitions/formula_field_base.h"
#include "formula/experts/expert_values.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLTreeFolder;

class FormulaExpertCustomFunctionCall : public CZObject {
    VARNOCK_RUNTIME_CLASS(FormulaExpertCustomFunctionCall)

    explicit FormulaExpertCustomFunctionCall(RDFieldDefinition* function) : function_(function) {}

    RDFieldDefinition* function() const noexcept { return function_.get(); }
    std::vector<std::unique_ptr<FormulaExpertArgument>> arguments;

private:
    FieldReference function_;
};

// If the formula only calls a custom function with fields and constants as arguments, stores a description of
// the call in `call`, and otherwise null. Replaces constant expressions among the arguments in `tree` by
// their values.
ErrorNumber recognizeCustomFunctionCall(RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& tree,
                                        FLTreeFolder& folder,
                                        std::unique_ptr<FormulaExpertCustomFunctionCall>& call);

// Returns the value of a literal, or null for any other node.
std::unique_ptr<FormulaExpertValue> valueFromLiteralNode(const FLParseNode& node);

}  // namespace varnock
