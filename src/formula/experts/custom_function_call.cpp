/*
 * Checks whether a formula comes down to one call of a custom function and collects the function
 * and its arguments. The call is the root of the tree or, in Basic syntax, the value assigned as
 * the result. Each argument is folded in place and then has to be a field or a constant. A formula
 * of another form isn't an error: `call` just stays null.
 */
#include "formula/experts/custom_function_call.h"

#include "formula/builtin_functions/function_names.h"
#include "formula/folding/tree_folder.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FormulaExpertCustomFunctionCall, CZObject)

namespace {

// Relies on the order of FLNodeKind: every kind from scalarToRange on counts as a conversion, so
// other kinds must be placed before it.
bool isConversion(FLNodeKind kind) {
    return kind == FLNodeKind::toCurrency || kind >= FLNodeKind::scalarToRange;
}

FLValue valueOfLiteral(const FLParseNode& node) {
    // An array literal keeps its elements in child nodes, not in `value`. The first element's kind
    // stands for the whole array, and an empty array gets the kind none.
    if (node.kind != FLNodeKind::arrayLiteral) return node.value;
    std::vector<FLValue> elements;
    for (const FLParseNode* element : listElements(node.left.get())) elements.push_back(element->value);
    const FLValueKind kind = elements.empty() ? FLValueKind::none : elements.front().kind();
    return FLValue::array(kind, std::move(elements));
}

}  // namespace

std::unique_ptr<FormulaExpertValue> valueFromLiteralNode(const FLParseNode& node) {
    if (!node.isConstantExpression()) return nullptr;
    return std::make_unique<FormulaExpertValue>(valueOfLiteral(node), node.type);
}

ErrorNumber recognizeCustomFunctionCall(RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& tree,
                                        FLTreeFolder& folder,
                                        std::unique_ptr<FormulaExpertCustomFunctionCall>& call) {
    call.reset();
    const bool isBasic = formula.syntax() == QVFormulaSyntax::basic;
    FLParseNode::Ptr* expression = isBasic ? onlyAssignedValue(tree) : &tree;
    if (!expression || !*expression || (*expression)->kind != FLNodeKind::call) return errors::none;
    FLParseNode& node = **expression;
    if (node.left->functionId != functionIds::customFunctionCall) return errors::none;

    auto found = std::make_unique<FormulaExpertCustomFunctionCall>(node.left->field.get());
    for (FLParseNode::Ptr* argument : listPlaces(node.right)) {
        // Parameters are kept, so that they remain fields in the description instead of turning
        // into their current values. If a later argument fails, the earlier ones stay folded in
        // the tree.
        if (ErrorNumber error = folder.run(&formula, true, false, *argument)) return error;
        const FLParseNode* value = argument->get();
        while (value && isConversion(value->kind)) value = value->left.get();
        if (!value) return errors::none;
        if (value->kind == FLNodeKind::field) {
            // Conversions around a field are dropped from the description, while the test for a
            // literal below looks at the argument itself.
            found->arguments.push_back(std::make_unique<FormulaExpertArgument>(value->field.get()));
        } else if (auto literal = valueFromLiteralNode(**argument)) {
            found->arguments.push_back(std::make_unique<FormulaExpertArgument>(std::move(literal)));
        } else {
            return errors::none;
        }
    }
    call = std::move(found);
    return errors::none;
}

}  // namespace varnock
