#include "formula/code/encoder.h"

#include <algorithm>
#include <ranges>

#include "fields/definitions/formula_field_base.h"
#include "formula/builtin_functions/function_ids.h"
#include "formula/code/code_writer.h"
#include "formula/code/operators.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "formula/evaluator/collections.h"
#include "formula/variables/variable.h"

namespace varnock {

namespace {

constexpr ErrorNumber badTree{29301};
constexpr ErrorNumber exitWhileOutside{29302};
constexpr ErrorNumber exitDoOutside{29303};
constexpr ErrorNumber exitForOutside{29304};

using enum FLOpcode;

// Returns the distance of the node's kind from `first`. Instructions of one family are in the same order as
// their node kinds.
LONG stepsFrom(FLNodeKind first, const FLParseNode& node) {
    return static_cast<LONG>(node.kind) - static_cast<LONG>(first);
}

// The range flags for each operator that makes a range, in the order of the node kinds from `rangeTo` on.
constexpr BYTE flagsOfRangeMakers[] = {3, 1, 2, 0, 11, 10, 7, 5};

class Encoder {
public:
    Encoder(FLFormulaInterface& environment, const RDFormulaFieldDefinitionBase* formula)
        : environment_(environment), formula_(formula) {}

    ErrorNumber run(FLParseNode* tree, std::shared_ptr<const FLCode>& code) {
        tree_ = tree;
        emit(tree);
        code_.write(End, FLParseNode());
        if (!error_) code = code_.finish();
        return error_;
    }

private:
    struct Loop {
        std::size_t depth;  // number of values on the stack when the loop's body begins
        std::vector<std::size_t> exits;
    };

    void fail(ErrorNumber error, const FLParseNode& node) {
        if (!error_) error_ = setFormulaError(error, formula_, node.start, node.end);
    }

    DWORD referenceTo(const CZObject* object, const FLParseNode& node) {
        if (!object) fail(badTree, node);
        return code_.referenceTo(object);
    }
    DWORD referenceTo(const FLParseNode& variable) {
        return referenceTo(environment_.variableManager().find(variable.text, variable.scope, formula_),
                           variable);
    }

    void emit(const FLParseNode* node);
    void emitNode(const FLParseNode& node);
    void emitOperator(const FLParseNode& node);
    void emitSequence(const FLParseNode& node);
    void emitArray(const FLParseNode& node);
    void emitCall(const FLParseNode& node);
    void emitSubscript(const FLParseNode& node);
    void emitShortCircuit(const FLParseNode& node);
    void emitIf(const FLParseNode& node);
    void emitBody(const FLParseNode* body, const FLParseNode& loop);
    void emitLoop(const FLParseNode& node);
    void emitPostTestedLoop(const FLParseNode& node);
    void emitFor(const FLParseNode& node);
    void emitExit(const FLParseNode& node);
    void emitFunction(const FLParseNode& node);

    FLFormulaInterface& environment_;
    const RDFormulaFieldDefinitionBase* formula_;
    const FLParseNode* tree_ = nullptr;
    ErrorNumber error_;
    FLCodeWriter code_;
    std::vector<Loop> whileLoops_;
    std::vector<Loop> forLoops_;
    std::vector<std::size_t> functionExits_;
    // How many values the formula or custom function has on the stack at this point of the code.
    std::size_t depth_ = 0;
};

void Encoder::emit(const FLParseNode* node) {
    for (; node && node->kind == FLNodeKind::list; node = node->right.get()) emit(node->left.get());
    if (!node || node->kind == FLNodeKind::functionName) return;
    const std::size_t depth = depth_;
    emitNode(*node);
    depth_ = depth + 1;
}

// Writes the instructions of one node. They always leave exactly one value on the stack.
void Encoder::emitNode(const FLParseNode& one) {
    const FLParseNode* const node = &one;
    if (node->isConstant()) return code_.writeConstant(node->value, *node);
    const FLParseNode* left = node->left.get();
    const FLParseNode* right = node->right.get();
    switch (node->kind) {
        case FLNodeKind::field:
            return code_.write(PushFieldValue, *node, referenceTo(node->field.get(), *node));
        case FLNodeKind::loopLimit:
            return code_.write(SetLoopLimit, *node, static_cast<DWORD>(left->value.integerValue()));
        case FLNodeKind::variable:
            return code_.write(PushVariable, *node, referenceTo(*node));
        case FLNodeKind::declarationValue:
            return code_.write(PushVariable, *node, referenceTo(*left));
        case FLNodeKind::assignment:
        case FLNodeKind::forCounter:
            while (left->kind == FLNodeKind::sequence) left = left->right.get();
            emit(right);
            return code_.write(StoreVariable, *node, referenceTo(*left));
        case FLNodeKind::sequence:
            return emitSequence(*node);
        case FLNodeKind::evaluateAfter:
            return code_.write(EvaluateAfter, *node, referenceTo(right->field.get(), *node));
        case FLNodeKind::previous:
        case FLNodeKind::next:
            return code_.write(node->kind == FLNodeKind::previous ? PushPreviousValue : PushNextValue, *node,
                               referenceTo(right->field.get(), *node));
        case FLNodeKind::previousIsNull:
        case FLNodeKind::isNull:
        case FLNodeKind::nextIsNull:
            return code_.write(PreviousIsNull + stepsFrom(FLNodeKind::previousIsNull, *node), *node,
                               referenceTo(right->field.get(), *node));
        case FLNodeKind::isAlertEnabled:
        case FLNodeKind::isAlertTriggered:
        case FLNodeKind::alertMessage:
            return code_.write(IsAlertEnabled + stepsFrom(FLNodeKind::isAlertEnabled, *node), *node,
                               referenceTo(right->alertObject.get(), *node));
        case FLNodeKind::arrayLiteral:
        case FLNodeKind::scalarToArray:
            return emitArray(*node);
        case FLNodeKind::call:
            return emitCall(*node);
        case FLNodeKind::subscript:
        case FLNodeKind::variableSubscript:
            return emitSubscript(*node);
        case FLNodeKind::elementAssignment:
            emit(left->right.get());
            emit(right);
            return code_.write(StoreArrayElement, *node, referenceTo(*left->left));
        case FLNodeKind::redim:
        case FLNodeKind::redimPreserve:
            emit(right);
            return code_.write(node->kind == FLNodeKind::redim ? Redim : RedimPreserve, *node,
                               referenceTo(*left));
        case FLNodeKind::logicalAnd:
        case FLNodeKind::logicalOr:
        case FLNodeKind::logicalImp:
        case FLNodeKind::logicalXor:
            return emitShortCircuit(*node);
        case FLNodeKind::ifThen:
            return emitIf(*node);
        case FLNodeKind::preTestedLoop:
        case FLNodeKind::whileWend:
            return emitLoop(*node);
        case FLNodeKind::postTestedLoop:
            return emitPostTestedLoop(*node);
        case FLNodeKind::forLoop:
            return emitFor(*node);
        case FLNodeKind::exitLoop:
        case FLNodeKind::exitFor:
        case FLNodeKind::exitFunction:
            return emitExit(*node);
        case FLNodeKind::customFunction:
            return emitFunction(*node);
        default:
            emit(left);
            emit(right);
            return emitOperator(*node);
    }
}

void Encoder::emitOperator(const FLParseNode& node) {
    if (node.kind == FLNodeKind::unaryPlus) return;
    const FLOperator* const found = findOperator(node);
    if (!found) return fail(badTree, node);
    code_.write(found->code, node,
                found->code == MakeRange ? flagsOfRangeMakers[stepsFrom(FLNodeKind::rangeTo, node)] : 0);
}

void Encoder::emitSequence(const FLParseNode& node) {
    const std::vector<FLParseNode*> statements = sequenceElements(const_cast<FLParseNode*>(&node));
    const std::size_t depth = depth_;
    for (const FLParseNode* statement : statements) {
        const bool isLast = statement == statements.back();
        // Skips declarations before the last statement, because they do nothing at run time.
        const bool isDeclaration = statement && (statement->kind == FLNodeKind::variable ||
                                                 statement->kind == FLNodeKind::declarationValue);
        if (!isLast && isDeclaration) continue;
        emit(statement);
        if (isLast || !statement) continue;
        code_.write(Pop, *statement);
        depth_ = depth;
    }
}

void Encoder::emitArray(const FLParseNode& node) {
    const std::vector<FLParseNode*> elements = listElements(node.left.get());
    if (std::ranges::all_of(elements, &FLParseNode::isConstant)) {
        std::vector<FLValue> values;
        for (const FLParseNode* element : elements) values.push_back(element->value);
        FLValue array;
        if (!makeArray(node.type, values.data(), values.size(), array))
            return code_.writeConstant(std::move(array), node);
    }
    emit(node.left.get());
    code_.write(MakeArray, node, node.type, elements.size());
}

void Encoder::emitCall(const FLParseNode& node) {
    const FLParseNode& name = *node.left;
    emit(node.right.get());
    const bool isCustom = name.functionId == functionIds::customFunctionCall;
    code_.write(CallFunction, node, name.functionId, listLength(node.right.get()),
                isCustom ? referenceTo(name.field.get(), name) : name.libraryFunction);
}

void Encoder::emitSubscript(const FLParseNode& node) {
    const bool ofText = node.left->type == FLType::string;
    const bool byRange = FLType::isRangeType(node.right->type);
    const LONG step = (ofText ? 0 : 2) + (byRange ? 1 : 0);
    if (node.kind == FLNodeKind::variableSubscript) {
        emit(node.right.get());
        return code_.write(SubscriptStringVar + step, node, referenceTo(*node.left));
    }
    emit(node.left.get());
    emit(node.right.get());
    code_.write(SubscriptString + step, node);
}

void Encoder::emitShortCircuit(const FLParseNode& node) {
    const std::size_t depth = depth_;
    emit(node.left.get());
    if (node.kind == FLNodeKind::logicalXor) {
        emit(node.right.get());
        const std::size_t keep = code_.jump(JumpIfFalse, node);
        code_.write(Not, node);
        return code_.land(keep);
    }
    const std::size_t onFalse = code_.jump(JumpIfFalse, node);
    depth_ = depth;
    const bool isOr = node.kind == FLNodeKind::logicalOr;
    if (isOr) {
        code_.writeConstant(FLValue::boolean(true), node);
    } else {
        emit(node.right.get());
    }
    const std::size_t done = code_.jump(Jump, node);
    code_.land(onFalse);
    if (isOr) {
        emit(node.right.get());
    } else {
        code_.writeConstant(FLValue::boolean(node.kind == FLNodeKind::logicalImp), node);
    }
    code_.land(done);
}

void Encoder::emitIf(const FLParseNode& node) {
    std::vector<std::size_t> ends;
    const std::size_t depth = depth_;
    // A null in a condition ends most formulas without a result. A formula that looks for a record's group
    // tests the condition of the next group instead.
    const bool passesOverNulls =
        &node == tree_ && formula_ && formula_->formulaKind() == FormulaKind::groupOrder;
    // Handles a chain of "else if" in a loop instead of by recursion.
    const FLParseNode* condition = &node;
    for (;;) {
        const FLParseNode& branches = *condition->right;
        const std::size_t onNull = passesOverNulls ? code_.jump(SetNullTarget, *condition) : 0;
        emit(condition->left.get());
        const std::size_t onFalse = code_.jump(JumpIfFalse, *condition);
        depth_ = depth;
        emit(branches.left.get());
        depth_ = depth;
        ends.push_back(code_.jump(Jump, *condition));
        code_.land(onFalse);
        if (passesOverNulls) code_.land(onNull);
        const FLParseNode* otherwise = branches.right.get();
        if (!otherwise || otherwise->kind != FLNodeKind::ifThen) {
            emit(otherwise);
            break;
        }
        condition = otherwise;
    }
    code_.land(ends);
}

void Encoder::emitBody(const FLParseNode* body, const FLParseNode& loop) {
    if (!body || body->kind == FLNodeKind::declarationValue || body->kind == FLNodeKind::variable) return;
    emit(body);
    code_.write(Pop, loop);
    --depth_;
}

void Encoder::emitLoop(const FLParseNode& node) {
    const bool canExit = node.kind == FLNodeKind::preTestedLoop;
    const std::size_t depth = depth_;
    const std::size_t top = code_.position();
    emit(node.left.get());
    const std::size_t done = code_.jump(LoopJumpIfFalse, node);
    depth_ = depth;
    if (canExit) whileLoops_.push_back({depth, {}});
    emitBody(node.right.get(), node);
    code_.write(Jump, node, top);
    code_.land(done);
    if (canExit) {
        code_.land(whileLoops_.back().exits);
        whileLoops_.pop_back();
    }
    code_.writeConstant(FLValue::boolean(true), node);
}

void Encoder::emitPostTestedLoop(const FLParseNode& node) {
    whileLoops_.push_back({depth_, {}});
    const std::size_t top = code_.position();
    emitBody(node.left.get(), node);
    emit(node.right.get());
    code_.write(Not, node);
    code_.write(LoopJumpIfFalse, node, top);
    code_.land(whileLoops_.back().exits);
    whileLoops_.pop_back();
    code_.writeConstant(FLValue::boolean(true), node);
}

void Encoder::emitFor(const FLParseNode& node) {
    const FLParseNode& counter = *node.left->left->left;
    // Leaves the counter, the last value and the step on the stack until the loop ends.
    emit(node.left.get());
    const std::size_t top = code_.position();
    const std::size_t done = code_.jump(ForTest, node);
    forLoops_.push_back({depth_, {}});
    emitBody(node.right.get(), node);
    code_.write(ForStep, node, referenceTo(counter), 0, top);
    code_.land(done);
    code_.land(forLoops_.back().exits);
    forLoops_.pop_back();
    code_.write(PopValues, node, 0, 3);
    code_.writeConstant(FLValue::boolean(true), node);
}

void Encoder::emitExit(const FLParseNode& node) {
    const bool isFor = node.kind == FLNodeKind::exitFor;
    const bool isFunction = node.kind == FLNodeKind::exitFunction;
    std::vector<Loop>& loops = isFor ? forLoops_ : whileLoops_;
    if (!isFunction && loops.empty()) {
        const bool isBasic = formula_ && formula_->syntax() == QVFormulaSyntax::basic;
        return fail(isFor ? exitForOutside : isBasic ? exitDoOutside : exitWhileOutside, node);
    }
    // Pops the values that inner loops and half-computed expressions have left on the stack.
    code_.write(PopValues, node, 0, depth_ - (isFunction ? 0 : loops.back().depth));
    if (isFunction) code_.writeConstant(FLValue::boolean(true), node);
    (isFunction ? functionExits_ : loops.back().exits).push_back(code_.jump(LoopJump, node));
}

void Encoder::emitFunction(const FLParseNode& node) {
    const std::vector<FLParseNode*> parameters = listElements(node.left.get());
    std::size_t optional = 0;
    for (const FLParseNode* parameter : parameters) {
        if (parameter->kind != FLNodeKind::optionalParameter) continue;
        ++optional;
        emit(parameter->right.get());
    }
    code_.write(EnterFunction, node, 0, parameters.size(), optional);
    for (const FLParseNode* parameter : parameters | std::views::reverse) {
        const bool isOptional = parameter->kind == FLNodeKind::optionalParameter;
        code_.addParameter(referenceTo(isOptional ? *parameter->left : *parameter));
    }
    depth_ = 0;
    emit(node.right.get());
    code_.land(functionExits_);
    functionExits_.clear();
}

}  // namespace

ErrorNumber FLEncoder::encode(const RDFormulaFieldDefinitionBase* formula, FLParseNode* tree,
                              std::shared_ptr<const FLCode>& code) {
    code.reset();
    return tree ? Encoder(environment_, formula).run(tree, code) : errors::none;
}

}  // namespace varnock
