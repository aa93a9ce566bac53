// The types of statements, control structures and arrays.
#include <algorithm>

#include "formula/compiler/compiler.h"
#include "formula/evaluator/collections.h"
#include "platform/threads/stack_room.h"

namespace varnock {

using namespace compilerErrors;

// Demands exactly this type and converts nothing. The node is only read, unlike in `requireType`,
// which takes the owning pointer.
bool FLFormulaCompiler::requireBoolean(const FLParseNode& value) {
    return value.type == FLType::boolean || fail(wrongTypeError(value.type, FLType::boolean), &value);
}

// Currency doesn't pass, because only the exact number type is accepted.
bool FLFormulaCompiler::requireNumber(const FLParseNode& value) {
    return value.type == FLType::number || fail(wrongTypeError(value.type, FLType::number), &value);
}

// Marks a variable whose value is read by wrapping it in a `declarationValue` node. In a sequence
// this concerns the last statement, which supplies the value. A second call on the same node
// changes nothing, since its kind is then no longer `variable`.
void FLFormulaCompiler::readAsValue(Node& node) {
    Node* last = &node;
    while (*last && (*last)->kind == FLNodeKind::sequence) last = &(*last)->right;
    if (!*last || (*last)->kind != FLNodeKind::variable) return;
    // These are copied first, because the variable is moved into the new node while that node is
    // being built.
    const LONG start = (*last)->start;
    const LONG end = (*last)->end;
    const FLType::Code type = (*last)->type;
    *last = FLParseNode::operation(FLNodeKind::declarationValue, std::move(*last), nullptr, start, end);
    (*last)->type = type;
}

// Gives a node and everything below it their types, operands before the operation that uses them.
// Takes the owning pointer because a check may put another node in its place. A missing node
// counts as correct, so callers needn't test optional parts.
bool FLFormulaCompiler::checkNode(Node& node) {
    if (!node || node->isConstant()) return true;  // constants already have their type
    // The check calls itself for nested nodes, so a very deep formula has to end in an error
    // before the stack is exhausted.
    if (!hasStackRoom()) return fail(formulaErrors::tooComplex, node.get());
    switch (node->kind) {
        case FLNodeKind::exitLoop:
        case FLNodeKind::exitFor:
        case FLNodeKind::exitFunction:
            node->type = FLType::boolean;
            return true;
        case FLNodeKind::functionName:
            node->type = FLType::functionName;
            return true;
        case FLNodeKind::variable:
            settleVariableType(*node, node->type);
            return true;
        case FLNodeKind::field:
            return checkField(*node);
        case FLNodeKind::call:
            return checkFunctionCall(node);
        case FLNodeKind::list:
            return checkList(node);
        case FLNodeKind::sequence: {
            // Checks the statements from the first one on and without recursion, because a long text makes a
            // long chain of them.
            std::vector<FLParseNode*> chain;
            // For a; b; c the tree is ((a; b); c). The walk down the left side stores the outer
            // and then the inner sequence and stops at a. Popping the chain then checks b and c,
            // so variables get their types in the order of the text.
            Node* first = &node;
            for (; *first && (*first)->kind == FLNodeKind::sequence; first = &(*first)->left) {
                chain.push_back(first->get());
            }
            if (!checkNode(*first)) return false;
            for (; !chain.empty(); chain.pop_back()) {
                FLParseNode& sequence = *chain.back();
                if (!checkNode(sequence.right)) return false;
                // A sequence has the type of its right statement. The outermost one is finished
                // last and so gets the type of the last statement, or `noValue` if that is
                // missing.
                sequence.type = sequence.right ? sequence.right->type : FLType::noValue;
            }
            return true;
        }
        case FLNodeKind::customFunction:
            // Checks only the default values of parameters, because parameters are declared here and not
            // read.
            for (FLParseNode* parameter : listElements(node->left.get())) {
                if (parameter->kind == FLNodeKind::optionalParameter &&
                    (!checkNode(parameter->right) || !requireType(parameter->right, parameter->left->type))) {
                    return false;
                }
            }
            // The last statement of the body is the function's result, so a variable there is read
            // as a value.
            if (!checkNode(node->right)) return false;
            readAsValue(node->right);
            return applyRule(node);
        case FLNodeKind::ifThen:
            return checkIf(*node);
        default:
            return checkOperands(node) && applyRule(node);
    }
}

// Checks the elements in order and stops at the first error. The list node itself gets no type.
bool FLFormulaCompiler::checkList(Node& list) {
    for (Node* element : listPlaces(list)) {
        if (!checkNode(*element)) return false;
        readAsValue(*element);
    }
    return true;
}

// Checks the left operand, then the right one, and marks variables in them as read where their
// value is needed. `applyRule` relies on both types being set.
bool FLFormulaCompiler::checkOperands(Node& node) {
    // Whether the left side must remain a variable instead of being read as a value.
    const bool writesLeft = node->kind == FLNodeKind::assignment || node->kind == FLNodeKind::forCounter ||
                            node->kind == FLNodeKind::redim || node->kind == FLNodeKind::redimPreserve ||
                            node->kind == FLNodeKind::variableSubscript ||
                            node->kind == FLNodeKind::elementAssignment;
    if (node->kind == FLNodeKind::elementAssignment) {
        // The target is a pair of the variable and the index.
        FLParseNode& target = *node->left;
        if (!checkNode(target.left) || !checkNode(target.right)) return false;
        readAsValue(target.right);
    } else if (!checkNode(node->left)) {
        return false;
    }
    // Wrapping a variable that is written would hide it from rules such as `checkAssignment` and
    // `checkRedim`, which look for the kind `variable`.
    if (!writesLeft) readAsValue(node->left);
    if (!checkNode(node->right)) return false;
    if (node->kind != FLNodeKind::forLoop) readAsValue(node->right);
    return true;
}

// Derives the type of a node from its operands, which must have been checked before. Loops have
// the type boolean whatever their body yields, and kinds without a case of their own are handled
// as operators.
bool FLFormulaCompiler::applyRule(Node& node) {
    switch (node->kind) {
        case FLNodeKind::loopLimit:
            node->type = FLType::boolean;
            return true;
        case FLNodeKind::assignment:
            return checkAssignment(*node);
        case FLNodeKind::elementAssignment:
            return checkElementAssignment(*node);
        case FLNodeKind::forCounter:
            return checkForCounter(*node);
        case FLNodeKind::forLoop:
            return checkFor(*node);
        case FLNodeKind::declarationValue:
            return true;
        case FLNodeKind::preTestedLoop:
        // The condition of these loops is the left operand, because it is tested before the body.
        // In a `postTestedLoop` it is the right one.
        case FLNodeKind::whileWend:
            node->type = FLType::boolean;
            return requireBoolean(*node->left);
        case FLNodeKind::postTestedLoop:
            node->type = FLType::boolean;
            return requireBoolean(*node->right);
        case FLNodeKind::redim:
        case FLNodeKind::redimPreserve:
            return checkRedim(*node);
        case FLNodeKind::arrayLiteral:
            return checkArrayLiteral(*node);
        case FLNodeKind::subscript:
        case FLNodeKind::variableSubscript:
            return checkSubscript(*node);
        case FLNodeKind::customFunction:
            node->type = node->right ? node->right->type : FLType::noValue;
            return true;
        default:
            return checkOperator(node);
    }
}

// Brings all values to one type in two passes, because a later value can still widen the type. If
// a number is followed by a currency value, the common type is known only after the second one, so
// the first is converted in the final pass. `values` must not be empty.
bool FLFormulaCompiler::unify(const std::vector<Node*>& values, bool ofArray, FLType::Code& type) {
    type = (*values.front())->type;
    for (Node* value : values) {
        if (ofArray && FLType::isArray((*value)->type)) return fail(subscriptRequired, value->get());
        if (value == values.front()) continue;
        // An unrelated type can't widen the common one, so the value itself must be convertible to
        // the type found so far.
        if (!areRelated(type, (*value)->type)) {
            if (!requireType(*value, type)) return false;
        } else {
            type = unifiedType(type, (*value)->type);
        }
    }
    return std::ranges::all_of(values, [&](Node* value) { return requireType(*value, type); });
}

bool FLFormulaCompiler::checkArrayLiteral(FLParseNode& node) {
    const std::vector<Node*> items = listPlaces(node.left);
    if (items.empty()) return fail(notEnoughArguments, &node);
    // The error points to the first item beyond the limit, whose index equals the limit because
    // counting starts at 0.
    if (items.size() > maxArrayElements) return fail(tooManyItems, items[maxArrayElements]->get());
    FLType::Code type = FLType::none;
    if (!unify(items, true, type)) return false;
    node.type = FLType::toArrayType(type);
    // Elements without a value, or of a type that has no array form, can't make an array.
    return FLType::isArray(node.type) && node.type != FLType::noValueArray ? true
                                                                           : fail(scalarRequired, &node);
}

bool FLFormulaCompiler::checkSubscript(FLParseNode& node) {
    node.right->toIntegerRange();
    const FLType::Code whole = node.left->type;
    const FLType::Code index = node.right->type;
    if (whole != FLType::string && !FLType::isArray(whole))
        return fail(stringOrArrayRequired, node.left.get());
    if (index != FLType::number && index != FLType::numberRange) {
        return fail(wrongTypeError(index, FLType::number), node.right.get());
    }
    // A subscript on a text gives a text, and a range of indexes on an array gives an array of the
    // same type. Only a single index on an array gives an element: a number array yields a number
    // for 2, but a number array for 2 to 3.
    node.type = whole == FLType::string || index == FLType::numberRange ? whole : FLType::elementOf(whole);
    return true;
}

// Checks an if statement with all its "else if" branches, or the cases of a select statement. Goes through
// the results in the order of the text, so that the first one with an unsuitable type gets the error.
bool FLFormulaCompiler::checkIf(FLParseNode& node) {
    // Each `ifThen` has its condition on the left and a pair on the right: the result and what
    // follows "else". An "else if" is another `ifThen` in that second place, so the branches can
    // be visited in a loop, and a long chain needs no deep recursion.
    std::vector<FLParseNode*> chain;
    FLParseNode* next = &node;
    for (; next && next->kind == FLNodeKind::ifThen; next = next->right->right.get()) {
        Node& result = next->right->left;
        if (!checkNode(next->left)) return false;
        readAsValue(next->left);
        if (!requireBoolean(*next->left) || !checkNode(result)) return false;
        readAsValue(result);
        if (!chain.empty() && !requireSameShape(*chain.front()->right->left, *result)) return false;
        chain.push_back(next);
    }
    Node& otherwise = chain.back()->right->right;
    if (!checkNode(otherwise)) return false;
    readAsValue(otherwise);
    // Works from the last branch back to the first, because the "else" side of each pair is the
    // following `ifThen`, whose type must be known before the two sides can be compared.
    for (; !chain.empty(); chain.pop_back()) {
        FLParseNode& branch = *chain.back();
        if (!checkBranches(*branch.right)) return false;
        branch.type = branch.right->type;
    }
    return true;
}

// Tells two faults apart: related types of which only one is an array, such as number and number
// array, and unrelated types, such as number and string. The error is placed at `other`, as
// `first` sets the expectation.
bool FLFormulaCompiler::requireSameShape(const FLParseNode& first, const FLParseNode& other) {
    const bool areOfOneKind = areRelated(first.type, other.type);
    if (areOfOneKind && FLType::isArray(first.type) == FLType::isArray(other.type)) return true;
    return fail(areOfOneKind ? subscriptRequired : requiredTypeError(first.type), &other);
}

// Makes both sides of an if statement agree in type and gives the pair that type.
bool FLFormulaCompiler::checkBranches(FLParseNode& pair) {
    FLParseNode& then = *pair.left;
    if (!pair.right) {
        // Adds the default value of the type if there is no "else".
        const FLType::Code type = then.type;
        // Only a scalar has a default value to fall back on, so an array or a range as the result
        // needs a written "else".
        if (!FLType::isScalar(type)) return fail(elseMissing, &then);
        pair.right = FLParseNode::constant(defaultValue(kindOfType(type)), then.end, then.end);
        // The pair has got a child after it was built, so its stored height must be renewed.
        pair.updateHeight();
    }
    if (!requireSameShape(then, *pair.right)) return false;
    const bool anyRange = FLType::isRangeType(then.type) || FLType::isRangeType(pair.right->type);
    // One range is enough to make both sides ranges: for 1 and 2 to 5, the 1 is converted as well.
    // The type of the pair is read only after these conversions.
    if ((anyRange && !convertBoth(pair, convertToRange)) || !shareBase(pair)) return false;
    pair.type = pair.left->type;
    return true;
}

bool FLFormulaCompiler::checkFor(FLParseNode& node) {
    node.type = FLType::boolean;
    FLParseNode& header = *node.left;
    // The header is a list of the counter's assignment, the last value and, if there is one, the step.
    const bool hasStep = header.right->kind == FLNodeKind::list;
    const FLParseNode* last = hasStep ? header.right->left.get() : header.right.get();
    if (!requireNumber(*last)) return false;
    if (hasStep) return requireNumber(*header.right->right);
    // The default step is one, written as 100 because numbers count hundredths. Adding it gives
    // every checked loop the same header, with a list of last value and step on the right.
    Node step = FLParseNode::constant(FLValue::number(100), node.end, node.end);
    const LONG start = header.right->start;
    header.right =
        FLParseNode::operation(FLNodeKind::list, std::move(header.right), std::move(step), start, node.end);
    return true;
}

// Needs a variable that is already known as an array, since a new size says nothing about the
// element type. `checkOperands` leaves the left side unwrapped so that its kind can be tested
// here.
bool FLFormulaCompiler::checkRedim(FLParseNode& node) {
    if (node.left->kind != FLNodeKind::variable || !FLType::isArray(node.left->type)) {
        return fail(arrayRequired, node.left.get());
    }
    noteVariableUse(*node.left);
    node.type = node.left->type;
    return requireNumber(*node.right);
}

}  // namespace varnock
