/*
 * Shrinks the parse tree of a formula by computing parts whose values are already known and
 * dropping branches that constants decide. FLTreeFolder::run first calls fold, which goes down the
 * tree and gives foldable subtrees to foldWhole to be encoded, run and replaced by constants. Then
 * simplify works from the bottom up on logical operators, ifs, selects and loops. Nodes remember
 * whether they are foldable together with the number of the pass, so a change to anything that
 * this answer depends on needs a new pass.
 */
#include "formula/folding/tree_folder.h"

#include <cassert>

#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/code/encoder.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/evaluator/collections.h"
#include "formula/evaluator/evaluator.h"
#include "formula/lexer/word_table.h"

namespace varnock {

// An array becomes a literal node with one constant for each element, nested for arrays within
// arrays. All the new nodes get the source range of the expression that they replace.
FLParseNode::Ptr constantFromValue(const FLValue& value, FLType::Code type, LONG start, LONG end) {
    if (value.kind() != FLValueKind::array) return FLParseNode::constant(value, start, end);
    std::vector<FLParseNode::Ptr> elements;
    for (const FLValue& element : value.asArray().elements) {
        elements.push_back(constantFromValue(element, FLType::elementOf(type), start, end));
    }
    FLParseNode::Ptr literal =
        FLParseNode::operation(FLNodeKind::arrayLiteral, makeList(std::move(elements)), nullptr, start, end);
    literal->type = type;
    return literal;
}

// Matches a sequence that assigns to a local variable and then gives that same variable as its
// result, comparing the names in folded form. Returns the place of the assigned value, not a copy,
// so that callers can replace it or move it out. The pointer is valid only as long as the
// assignment node exists.
FLParseNode::Ptr* onlyAssignedValue(FLParseNode::Ptr& tree) {
    if (!tree || tree->kind != FLNodeKind::sequence || !tree->left || !tree->right) return nullptr;
    if (tree->left->kind != FLNodeKind::assignment || tree->right->kind != FLNodeKind::declarationValue)
        return nullptr;
    const FLParseNode& target = *tree->left->left;
    const FLParseNode& result = *tree->right->left;
    const bool isSame = target.kind == FLNodeKind::variable && target.scope == FLScope::local &&
                        foldedName(target.text) == foldedName(result.text);
    return isSame ? &tree->left->right : nullptr;
}

FLValue valueFromConstant(const FLParseNode& node) {
    if (node.isConstant() || !node.isConstantExpression()) return node.value;
    std::vector<FLValue> elements;
    for (const FLParseNode* element : listElements(node.left.get())) elements.push_back(element->value);
    FLValue array;
    // makeArray returns an error number, so a nonzero result leads to an empty value.
    return makeArray(node.type, elements.data(), elements.size(), array) ? FLValue() : array;
}

ErrorNumber FLTreeFolder::run(RDFormulaFieldDefinitionBase* formula, bool keepParameters,
                              bool foldCurrentTime, Node& root) {
    formula_ = formula;
    foldsFields_ = true;
    // Starts a new pass, because marks left in the nodes by an earlier run may rest on other
    // options.
    ++pass_;
    keepParameters_ = keepParameters;
    foldCurrentTime_ = foldCurrentTime;
    if (ErrorNumber error = fold(root)) return error;
    if (!root) return errors::none;

    if (Node* assigned = onlyAssignedValue(root)) {
        // The value is taken out of the tree before the root that owns it is replaced. This drops
        // the assignment and the reading of the variable, and the value becomes the whole formula.
        Node value = std::move(*assigned);
        assert(value->type == root->type);
        root = std::move(value);
    }
    return simplify(root);
}

bool FLTreeFolder::isFoldableField(const RDFieldDefinition& field) const {
    // foldWhole turns foldsFields_ off while it tries again without field values.
    if (!foldsFields_ || !environment_.recordSource()) return false;
    // `getOptionWord` isn't 0 for a formula that is compiled for a single run. Values that are fixed during
    // this run can become constants in its code.
    const bool hasOption = formula_ && formula_->getOptionWord() != 0;
    const bool isMainReport = !environment_.getMainVariableManager();
    // A parameter can be folded in the main report even without the option word. Other fields need
    // the option word and must also have their value before records are read.
    if (field.getKind() == FieldKind::parameter) return !keepParameters_ && (hasOption || isMainReport);
    return hasOption && field.isEvaluatedBeforeReading();
}

bool FLTreeFolder::isFoldableFunction(const FLParseNode& name) const {
    using enum FunctionInfo::Dependence;
    // A function whose result depends only on its arguments is foldable if they are. Functions
    // that read the clock, and custom functions, are foldable only if the caller of `run` allows
    // it.
    const auto dependence = functionInfo(name.functionId).dependence;
    return dependence == arguments ||
           (foldCurrentTime_ && (dependence == clock || name.functionId == functionIds::customFunctionCall));
}

// Whether the tree can be folded. Stores the answer in the node, so that each subtree is examined only once
// in a pass.
bool FLTreeFolder::isFoldable(const Node& node) const {
    if (!node) return true;
    // The mark holds the pass and the answer in one number: in pass 5, a foldable node gets 11 and
    // any other 10. Dividing by 2 gives the pass back, and the remainder is the answer.
    if (node->foldMark / 2 != pass_) node->foldMark = pass_ * 2 + (findFoldable(node.get()) ? 1 : 0);
    return node->foldMark % 2 != 0;
}

// Examines left children through isFoldable, which recurses and marks them, but follows right
// children in the loop, so that a long chain on the right doesn't deepen the stack. Reaching the
// end of the chain means that nothing stood in the way.
bool FLTreeFolder::findFoldable(const FLParseNode* node) const {
    while (node) {
        if (node->isConstant()) return true;
        switch (node->kind) {
            case FLNodeKind::field:
                return isFoldableField(*node->field.get());
            case FLNodeKind::call:
                if (!isFoldableFunction(*node->left)) return false;
                break;
            case FLNodeKind::ifThen:
                // Checks the condition and the first branch here and lets the loop go on with the
                // other branch. It steps over the thenElse node, which just holds the two. An
                // absent second branch ends the loop and counts as foldable.
                if (!node->right || node->right->kind != FLNodeKind::thenElse || !isFoldable(node->left) ||
                    !isFoldable(node->right->left)) {
                    return false;
                }
                node = node->right->right.get();
                continue;
            case FLNodeKind::previous:
            case FLNodeKind::next:
            case FLNodeKind::previousIsNull:
            case FLNodeKind::isNull:
            case FLNodeKind::nextIsNull:
                break;
            case FLNodeKind::sequence:
            case FLNodeKind::list:
            case FLNodeKind::percent:
            case FLNodeKind::logicalNot:
            case FLNodeKind::in:
            case FLNodeKind::less:
            case FLNodeKind::greater:
            case FLNodeKind::equal:
            case FLNodeKind::like:
            case FLNodeKind::startsWith:
            case FLNodeKind::arrayLiteral:
            case FLNodeKind::subscript:
            case FLNodeKind::unaryPlus:
            case FLNodeKind::unaryMinus:
                if (!isFoldable(node->left)) return false;
                break;
            default: {
                // These tests rely on the order of FLNodeKind. A kind that is added inside one of
                // the ranges becomes foldable without a change here, and one outside them is
                // refused unless it has its own case above.
                const bool isOperator =
                    node->kind >= FLNodeKind::multiply && node->kind <= FLNodeKind::upFromOpen;
                const bool isLogical =
                    node->kind >= FLNodeKind::logicalAnd && node->kind <= FLNodeKind::logicalImp;
                const bool isConversion = node->kind >= FLNodeKind::scalarToRange;
                if (!isOperator && !isLogical && !isConversion) return false;
                if (!isFoldable(node->left)) return false;
                break;
            }
        }
        node = node->right.get();
    }
    return true;
}

// Tries each subtree as a whole before its parts. If it can't be folded, the left side is folded
// by recursion and the right side in the next round of the loop.
ErrorNumber FLTreeFolder::fold(Node& start) {
    Node* node = &start;
    while (*node) {
        FLParseNode& here = **node;
        const bool isField = here.kind == FLNodeKind::field;
        if ((here.isValueNode() && !(isField && isFoldableField(*here.field.get()))) ||
            here.isConstantExpression()) {
            return errors::none;
        }
        if (here.kind == FLNodeKind::sequence) {
            // Walks down the left side of a sequence in a loop, because it can be too long for recursion.
            std::vector<Node*> statements;
            // The right sides are collected from the last statement to the first and then taken
            // from the back, so that folding follows the order of the source. For ((a; b); c), the
            // vector holds c and b, and the order of folding is a, b, c.
            for (; *node && (*node)->kind == FLNodeKind::sequence; node = &(*node)->left) {
                statements.push_back(&(*node)->right);
            }
            if (ErrorNumber error = fold(*node)) return error;
            for (; !statements.empty(); statements.pop_back()) {
                if (ErrorNumber error = fold(*statements.back())) return error;
            }
            return errors::none;
        }
        // A list isn't an expression with a value of its own, so its elements are folded one by
        // one even if all are constant.
        const bool isWhole = here.kind != FLNodeKind::list && isFoldable(*node);
        // Must return at once, because `here` may refer to a node that has just been replaced.
        if (isWhole) return foldWhole(*node);
        if (ErrorNumber error = fold(here.left)) return error;
        node = &here.right;
    }
    return errors::none;
}

// Encodes the subtree, runs the code and puts the result in its place. The caller must have made
// sure that the subtree is foldable.
ErrorNumber FLTreeFolder::foldWhole(Node& node) {
    std::shared_ptr<const FLCode> code;
    if (ErrorNumber error = FLEncoder(environment_).encode(formula_, node.get(), code)) return error;
    std::vector<FLValue> results;
    const ErrorNumber failure =
        environment_.evaluator().runCode(formula_, *code, environment_.isCaseSensitive(), results);
    if (failure) {
        // In the second attempt a failure can't come from a field's value, so it is reported. Thus
        // 1 / 0 is an error while folding, but a foldable field divided by (1 - 1) isn't: the
        // second attempt only turns the divisor into 0 and leaves the division in the tree.
        if (!foldsFields_) return failure;
        // Tries again without replacing fields by their current values, because the failure may be due to
        // these values.
        clearCurrentError();
        foldsFields_ = false;
        // The marks depend on foldsFields_, so each change of it needs a new pass; otherwise the
        // fields would still look foldable. The error is held back until the flag is restored.
        ++pass_;
        const ErrorNumber error = fold(node);
        foldsFields_ = true;
        ++pass_;
        return error;
    }
    // Without exactly one result that has a value, the subtree stays as it is, and this isn't an
    // error.
    if (results.size() != 1) return errors::none;
    const FLValue& value = results.front();
    if (value.isNone()) return errors::none;
    const FLType::Code type = node->type;
    Node constant = constantFromValue(value, type, node->start, node->end);
    // The constant takes over the type of the node it replaces, so that the parent sees no change
    // of type.
    constant->type = type;
    node = std::move(constant);
    return errors::none;
}

ErrorNumber FLTreeFolder::simplify(Node& start) {
    // Simplifies children before their parents. Uses a loop, because lists and sequences can be too long for
    // recursion.
    std::vector<Node*> pending{&start};
    // Each node enters this list before its children, so taking nodes from the back handles the
    // children first. The entries point to places inside the parent nodes, which is why a parent
    // may be replaced only after its children are done.
    std::vector<Node*> order;
    while (!pending.empty()) {
        Node* node = pending.back();
        pending.pop_back();
        if (!*node || (*node)->isValueNode()) continue;
        order.push_back(node);
        pending.push_back(&(*node)->left);
        pending.push_back(&(*node)->right);
    }
    for (; !order.empty(); order.pop_back()) {
        Node& node = *order.back();
        if (!node) continue;
        switch (node->kind) {
            case FLNodeKind::logicalAnd:
            case FLNodeKind::logicalOr:
            case FLNodeKind::logicalXor:
            case FLNodeKind::logicalEqv:
            case FLNodeKind::logicalImp:
                simplifyLogical(node);
                break;
            case FLNodeKind::ifThen:
                if (ErrorNumber error = simplifyIf(node)) return error;
                break;
            case FLNodeKind::preTestedLoop:
            case FLNodeKind::whileWend:
                // A loop whose condition is false from the start doesn't run its body, so the
                // constant true takes its place.
                if (node->left->kind == FLNodeKind::boolean && !node->left->value.truth()) {
                    node = FLParseNode::constant(FLValue::boolean(true), node->start, node->end);
                }
                break;
            default:
                break;
        }
    }
    return errors::none;
}

void FLTreeFolder::simplifyLogical(Node& node) {
    const auto isConstant = [](const Node& side, bool value) {
        return side->kind == FLNodeKind::boolean && side->value.truth() == value;
    };
    Node& left = node->left;
    Node& right = node->right;
    // `left` and `right` are references into the node, so the remaining side is moved here before
    // the node is replaced. If no rule applies, this stays empty and the node is unchanged.
    Node result;
    switch (node->kind) {
        case FLNodeKind::logicalAnd:
            // `false And x` is false and `x And true` is x, so the left side remains in both
            // cases. `x And false` is kept as it is, since x could still assign a variable. Or
            // follows the same pattern with true and false exchanged.
            if (isConstant(left, false) || isConstant(right, true)) {
                result = std::move(left);
            } else if (isConstant(left, true)) {
                result = std::move(right);
            }
            break;
        case FLNodeKind::logicalOr:
            if (isConstant(left, true) || isConstant(right, false)) {
                result = std::move(left);
            } else if (isConstant(left, false)) {
                result = std::move(right);
            }
            break;
        case FLNodeKind::logicalXor:
            // Here false is the neutral side, and for Eqv it is true. The opposite constant would
            // call for a negation of the other side, so such a node is kept.
            if (isConstant(left, false)) {
                result = std::move(right);
            } else if (isConstant(right, false)) {
                result = std::move(left);
            }
            break;
        case FLNodeKind::logicalEqv:
            if (isConstant(left, true)) {
                result = std::move(right);
            } else if (isConstant(right, true)) {
                result = std::move(left);
            }
            break;
        default:
            // Only Imp gets here, since simplify passes no other kinds. `false Imp x` is true
            // whatever x is, and `true Imp x` is x.
            if (isConstant(left, false)) {
                result = FLParseNode::constant(FLValue::boolean(true), node->start, node->end);
            } else if (isConstant(left, true)) {
                result = std::move(right);
            }
            break;
    }
    if (result) node = std::move(result);
}

ErrorNumber FLTreeFolder::simplifyIf(Node& node) {
    if (node->left->kind == FLNodeKind::in) return simplifySelect(node);
    if (node->left->kind != FLNodeKind::boolean) return errors::none;
    FLParseNode& branches = *node->right;
    // The branch is moved out before its parent is replaced. If the condition is false and there
    // is no second branch, the node becomes empty.
    Node taken = std::move(node->left->value.truth() ? branches.left : branches.right);
    assert(!taken || taken->type == node->type);
    node = std::move(taken);
    return errors::none;
}

// Simplifies a select statement with a constant value, by checking its cases one after the other.
ErrorNumber FLTreeFolder::simplifySelect(Node& node) {
    // Compared with folded names, so it must itself be written in folded form.
    static const std::u16string prefix = u"__selectexprvar";
    const auto isHidden = [](const FLParseNode& variable) {
        return variable.kind == FLNodeKind::variable && foldedName(variable.text).starts_with(prefix);
    };
    // Returns the value that a case compares with its labels, without the type conversions around it.
    const auto selectedValue = [](FLParseNode& condition) -> Node& {
        Node* value = &condition.left;
        while ((*value)->kind == FLNodeKind::toCurrency || (*value)->kind == FLNodeKind::dateToDateTimeStart)
            value = &(*value)->left;
        return *value;
    };
    // A case can be decided if it assigns a constant to the hidden variable and its labels are
    // constant as well.
    const auto canDecide = [&](FLParseNode& condition) {
        const FLParseNode& value = *selectedValue(condition);
        return value.kind == FLNodeKind::assignment && isHidden(*value.left) &&
               value.right->isConstantExpression() && condition.right->isConstantExpression();
    };
    // For a select on 3 with the cases 1 and 2, then 3, the first round finds no match and moves
    // on to the second case, which receives the assignment. The second round matches, and its
    // branch replaces the whole statement.
    while (canDecide(*node->left)) {
        // The test runs on a copy, so that the condition is still intact if folding gives no
        // boolean.
        Node answer = FLParseNode::cloneTree(node->left.get());
        Node& value = selectedValue(*answer);
        // Replaces the assignment by its constant in the copy. The constant is moved out first,
        // because it belongs to the node that is being replaced.
        Node constant = std::move(value->right);
        value = std::move(constant);
        if (ErrorNumber error = foldWhole(answer)) return error;
        if (answer->kind != FLNodeKind::boolean) return errors::none;
        const bool isMatch = answer->value.truth();
        // Kept alive past the replacement of the node, because the assignment is moved out of it
        // further down.
        const Node condition = std::move(node->left);
        Node taken = std::move(isMatch ? node->right->left : node->right->right);
        assert(!taken || taken->type == node->type);
        node = std::move(taken);
        if (isMatch || !node || node->kind != FLNodeKind::ifThen || node->left->kind != FLNodeKind::in) break;
        // The first case assigns the selected value to a hidden variable, which the other cases read. As the
        // first case is removed, moves the assignment to the next one.
        Node& assignment = selectedValue(*condition);
        Node& reference = selectedValue(*node->left);
        // The next condition may belong to another select that is nested in the last branch. That
        // one doesn't read this variable, so it must not receive the assignment.
        const bool isSameSelect = reference->kind == FLNodeKind::declarationValue &&
                                  foldedName(reference->left->text) == foldedName(assignment->left->text);
        if (!isSameSelect) break;
        // If the labels of this case aren't constant, the loop ends here, and the assignment is in
        // place for the run of the formula.
        reference = std::move(assignment);
    }
    return errors::none;
}

}  // namespace varnock
