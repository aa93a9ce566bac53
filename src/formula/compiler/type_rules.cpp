// The type of every operator and control structure, and the conversions that make its operands fit.
#include <algorithm>

#include "formula/compiler/compiler.h"

namespace varnock {

using namespace compilerErrors;

namespace {

bool isRange(const FLParseNode& node) {
    return FLType::isRangeType(node.type);
}

bool isPlainDate(FLType::Code type) {
    return FLType::baseOf(type) == FLType::date;
}

// The error for a value that should have been of the type, or its array by mistake.
ErrorNumber wantedError(FLType::Code have, FLType::Code wanted) {
    return have == FLType::toArrayType(wanted) ? subscriptRequired : requiredTypeError(wanted);
}

// What remains of a prefix operator covers its text too.
void replaceByOperand(FLParseNode::Ptr& node, FLParseNode::Ptr operand) {
    operand->start = node->start;
    operand->end = node->end;
    node = std::move(operand);
}

// Whole numbers that count days and seconds run faster as integers.
void preferInteger(FLParseNode& node) {
    node.toIntegerConstant();
}

}  // namespace

bool FLFormulaCompiler::requireBoolean(const FLParseNode& value) {
    return value.type == FLType::boolean || fail(wantedError(value.type, FLType::boolean), &value);
}

bool FLFormulaCompiler::requireNumber(const FLParseNode& value) {
    return value.type == FLType::number || fail(wantedError(value.type, FLType::number), &value);
}

void FLFormulaCompiler::readAsValue(Node& node) {
    Node* last = &node;
    while (*last && (*last)->kind == FLNodeKind::sequence) last = &(*last)->right;
    if (!*last || (*last)->kind != FLNodeKind::variable) return;
    const LONG start = (*last)->start;
    const LONG end = (*last)->end;
    const FLType::Code type = (*last)->type;
    *last = FLParseNode::operation(FLNodeKind::declarationValue, std::move(*last), nullptr, start, end);
    (*last)->type = type;
}

bool FLFormulaCompiler::checkNode(Node& node) {
    if (!node) return true;
    switch (node->kind) {
        case FLNodeKind::number:
        case FLNodeKind::integer:
            node->type = FLType::number;
            return true;
        case FLNodeKind::currency:
            node->type = FLType::currency;
            return true;
        case FLNodeKind::boolean:
        case FLNodeKind::exitLoop:
        case FLNodeKind::exitFor:
        case FLNodeKind::exitFunction:
            node->type = FLType::boolean;
            return true;
        case FLNodeKind::date:
        case FLNodeKind::time:
        case FLNodeKind::dateTime:
        case FLNodeKind::string:
        case FLNodeKind::numberRange:
        case FLNodeKind::currencyRange:
        case FLNodeKind::integerRange:
        case FLNodeKind::dateRange:
        case FLNodeKind::timeRange:
        case FLNodeKind::dateTimeRange:
        case FLNodeKind::stringRange:
            return true;  // constants know their type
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
            // Long texts are long chains of statements: first ones first, without recursion.
            std::vector<FLParseNode*> chain;
            Node* first = &node;
            for (; *first && (*first)->kind == FLNodeKind::sequence; first = &(*first)->left) {
                chain.push_back(first->get());
            }
            if (!checkNode(*first)) return false;
            for (; !chain.empty(); chain.pop_back()) {
                FLParseNode& sequence = *chain.back();
                if (!checkNode(sequence.right)) return false;
                sequence.type = sequence.right ? sequence.right->type : FLType::noValue;
            }
            return true;
        }
        case FLNodeKind::customFunction:
            // Parameters are declared here, not read.
            for (FLParseNode* rest = node->left.get(); rest;) {
                const bool isCell = rest->kind == FLNodeKind::list;
                FLParseNode* parameter = isCell ? rest->left.get() : rest;
                if (parameter->kind == FLNodeKind::optionalParameter &&
                    (!checkNode(parameter->right) || !requireType(parameter->right, parameter->left->type))) {
                    return false;
                }
                rest = isCell ? rest->right.get() : nullptr;
            }
            if (!checkNode(node->right)) return false;
            readAsValue(node->right);
            return applyRule(node);
        default:
            return checkOperands(node) && applyRule(node);
    }
}

bool FLFormulaCompiler::checkList(Node& list) {
    for (Node* rest = &list; *rest; rest = &(*rest)->right) {
        const bool isCell = (*rest)->kind == FLNodeKind::list;
        Node& element = isCell ? (*rest)->left : *rest;
        if (!checkNode(element)) return false;
        readAsValue(element);
        if (!isCell) break;
    }
    return true;
}

bool FLFormulaCompiler::checkOperands(Node& node) {
    // What these write to isn't read.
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
    if (!writesLeft) readAsValue(node->left);
    if (!checkNode(node->right)) return false;
    if (node->kind != FLNodeKind::forLoop) readAsValue(node->right);
    return true;
}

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
        case FLNodeKind::percent:
            return checkPercent(*node);
        case FLNodeKind::logicalNot:
            return checkNot(node);
        case FLNodeKind::unaryPlus:
        case FLNodeKind::unaryMinus:
            return checkSign(node);
        case FLNodeKind::toCurrency:
            return checkToCurrency(node);
        case FLNodeKind::multiply:
            return checkMultiply(*node);
        case FLNodeKind::divide:
        case FLNodeKind::integerDivide:
            return checkDivide(*node);
        case FLNodeKind::power:
            node->type = FLType::number;
            return requireNumber(*node->left) && requireNumber(*node->right);
        case FLNodeKind::modulo:
            return checkModulo(*node);
        case FLNodeKind::concatenate:
            node->type = FLType::string;
            for (const FLParseNode* side : {node->left.get(), node->right.get()}) {
                if (FLType::isScalar(side->type)) continue;
                const bool isArray = side->type >= FLType::numberArray && side->type <= FLType::stringArray;
                return fail(isArray ? subscriptRequired : scalarRequired, side);
            }
            return true;
        case FLNodeKind::add:
            return checkAdd(*node);
        case FLNodeKind::subtract:
            return checkSubtract(*node);
        case FLNodeKind::rangeTo:
        case FLNodeKind::rangeToOpenLow:
        case FLNodeKind::rangeToOpenHigh:
        case FLNodeKind::rangeToOpen:
        case FLNodeKind::upTo:
        case FLNodeKind::upToOpen:
        case FLNodeKind::upFrom:
        case FLNodeKind::upFromOpen:
            return checkRangeMaker(*node);
        case FLNodeKind::in:
            return checkIn(*node);
        case FLNodeKind::less:
        case FLNodeKind::greater:
            return checkOrder(*node);
        case FLNodeKind::equal:
            return checkEqual(*node);
        case FLNodeKind::like:
        case FLNodeKind::startsWith:
            if (node->left->type != FLType::string) return fail(stringRequired, node->left.get());
            if (FLType::baseOf(node->right->type) != FLType::string || isRange(*node->right)) {
                return fail(stringRequired, node->right.get());
            }
            facts_.usesStringComparison = true;
            node->type = FLType::boolean;
            return true;
        case FLNodeKind::logicalAnd:
        case FLNodeKind::logicalOr:
        case FLNodeKind::logicalXor:
        case FLNodeKind::logicalEqv:
        case FLNodeKind::logicalImp:
            return checkLogical(*node);
        case FLNodeKind::ifThen:
            node->type = node->right->type;
            return requireBoolean(*node->left);
        case FLNodeKind::thenElse:
            return checkBranches(*node);
        case FLNodeKind::preTestedLoop:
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
            return fail(badTree, node.get());
    }
}

bool FLFormulaCompiler::checkLogical(FLParseNode& node) {
    node.type = FLType::boolean;
    return requireBoolean(*node.left) && requireBoolean(*node.right);
}

bool FLFormulaCompiler::checkNot(Node& node) {
    if (!requireBoolean(*node->left)) return false;
    node->type = FLType::boolean;
    if (node->left->kind != FLNodeKind::logicalNot) return true;
    // Two in a row cancel each other.
    replaceByOperand(node, std::move(node->left->left));
    return true;
}

bool FLFormulaCompiler::checkSign(Node& node) {
    FLParseNode& operand = *node->left;
    if (operand.type != FLType::number && operand.type != FLType::currency) {
        const bool isArray = operand.type == FLType::numberArray || operand.type == FLType::currencyArray;
        return fail(isArray ? subscriptRequired : numberOrCurrencyRequired, &operand);
    }
    node->type = operand.type;
    Node replacement;
    if (node->kind == FLNodeKind::unaryPlus) {
        replacement = std::move(node->left);
    } else if (operand.kind == FLNodeKind::unaryMinus) {
        replacement = std::move(operand.left);
    } else if (operand.kind == FLNodeKind::number || operand.kind == FLNodeKind::currency) {
        operand.value.setNumeric(operand.value.kind(), -operand.value.engineNumber());
        replacement = std::move(node->left);
    } else {
        return true;
    }
    replaceByOperand(node, std::move(replacement));
    return true;
}

bool FLFormulaCompiler::checkToCurrency(Node& node) {
    FLParseNode& operand = *node->left;
    if (operand.type != FLType::number && operand.type != FLType::currency) {
        const bool isArray = operand.type == FLType::numberArray || operand.type == FLType::currencyArray;
        return fail(isArray ? subscriptRequired : numberOrCurrencyRequired, &operand);
    }
    node->type = FLType::currency;
    if (operand.kind == FLNodeKind::number) {
        operand.kind = FLNodeKind::currency;
        operand.type = FLType::currency;
        operand.value.setNumeric(FLValueKind::currency, operand.value.engineNumber());
    } else if (operand.type != FLType::currency) {
        return true;
    }
    replaceByOperand(node, std::move(node->left));
    return true;
}

bool FLFormulaCompiler::bothToCurrency(FLParseNode& node) {
    return checked(convertToCurrency(node.left), node.left.get()) &&
           checked(convertToCurrency(node.right), node.right.get());
}

bool FLFormulaCompiler::bothToDateTime(FLParseNode& node) {
    return checked(convertToDateTime(node.left), node.left.get()) &&
           checked(convertToDateTime(node.right), node.right.get());
}

bool FLFormulaCompiler::checkAdd(FLParseNode& node) {
    if (areRelated(node.left->type, node.right->type)) {
        const bool anyRange = isRange(*node.left) || isRange(*node.right);
        const bool anyArray =
            anyRange || FLType::isArray(node.left->type) || FLType::isArray(node.right->type);
        for (Node* side : {&node.left, &node.right}) {
            if (anyRange && !checked(convertToRange(*side), side->get())) return false;
        }
        if (hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) {
            if (!bothToCurrency(node)) return false;
        } else if (hasDateTimeBase(node.left->type) || hasDateTimeBase(node.right->type)) {
            if (!bothToDateTime(node)) return false;
        }
        for (Node* side : {&node.left, &node.right}) {
            if (anyArray && !checked(convertToArray(*side), side->get())) return false;
        }
    }
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    const auto isMoment = [](FLType::Code type) { return type >= FLType::date && type <= FLType::dateTime; };
    node.type = left;
    if (left == FLType::number) {
        if (right == FLType::number) return true;
        if (isMoment(right)) {
            node.left.swap(node.right);
            node.type = right;
            preferInteger(*node.right);
            return true;
        }
        const bool isMomentArray = right >= FLType::dateArray && right <= FLType::dateTimeArray;
        return fail(isMomentArray ? subscriptRequired : numberOrDateRequired, node.right.get());
    }
    if (left == FLType::currency)
        return right == FLType::currency || fail(currencyRequired, node.right.get());
    if (left == FLType::boolean) return fail(booleanArrayRequired, node.left.get());
    if (isMoment(left)) {
        if (right == FLType::number) {
            preferInteger(*node.right);
            return true;
        }
        if (left == FLType::date && right == FLType::time) {
            node.type = FLType::dateTime;
            return true;
        }
        return fail(wantedError(right, FLType::number), node.right.get());
    }
    if (left == FLType::string) return right == FLType::string || fail(stringRequired, node.right.get());
    if (FLType::isArray(left) && left == right) return true;
    return fail(orderedValueRequired, FLType::isArray(left) ? node.right.get() : node.left.get());
}

bool FLFormulaCompiler::checkSubtract(FLParseNode& node) {
    const auto hasBase = [&node](bool (*test)(FLType::Code) noexcept) {
        return test(node.left->type) || test(node.right->type);
    };
    if (FLType::isNumeric(node.left->type) && FLType::isNumeric(node.right->type)) {
        if (hasBase(hasCurrencyBase) && !bothToCurrency(node)) return false;
    } else if (FLType::isDateLike(node.left->type) && FLType::isDateLike(node.right->type)) {
        if (hasBase(hasDateTimeBase) && !bothToDateTime(node)) return false;
    }
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    const bool isMoment = left >= FLType::date && left <= FLType::dateTime;
    if (left == FLType::number || left == FLType::currency || isMoment) {
        if (right == left) {
            node.type = isMoment ? FLType::number : left;
            return true;
        }
        if (isMoment && right == FLType::number) {
            node.type = left;
            preferInteger(*node.right);
            return true;
        }
        const bool isArray = right == FLType::numberArray || right == FLType::toArrayType(left);
        const ErrorNumber error = left == FLType::currency ? currencyRequired : numberRequired;
        return fail(isArray ? subscriptRequired : error, node.right.get());
    }
    const bool isArray = left >= FLType::numberArray && left <= FLType::dateTimeArray;
    return fail(isArray ? subscriptRequired : numberOrDateRequired, node.left.get());
}

bool FLFormulaCompiler::checkMultiply(FLParseNode& node) {
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    node.type = left;
    if (left == FLType::number) {
        if (right == FLType::number) return true;
        if (right == FLType::currency) {
            node.left.swap(node.right);
            node.type = FLType::currency;
            return true;
        }
        const bool isArray = right == FLType::numberArray || right == FLType::currencyArray;
        return fail(isArray ? subscriptRequired : numberOrCurrencyRequired, node.right.get());
    }
    if (left == FLType::currency) return requireNumber(*node.right);
    const bool isArray = left == FLType::numberArray || left == FLType::currencyArray;
    return fail(isArray ? subscriptRequired : numberOrCurrencyRequired, node.left.get());
}

bool FLFormulaCompiler::checkDivide(FLParseNode& node) {
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    if (left == FLType::number) {
        node.type = FLType::number;
        return requireNumber(*node.right);
    }
    const auto isNumericArray = [](FLType::Code type) {
        return type == FLType::numberArray || type == FLType::currencyArray;
    };
    if (left == FLType::currency) {
        node.type = right == FLType::currency ? FLType::number : FLType::currency;
        if (right == FLType::currency || right == FLType::number) return true;
        return fail(isNumericArray(right) ? subscriptRequired : numberOrCurrencyRequired, node.right.get());
    }
    return fail(isNumericArray(left) ? subscriptRequired : numberOrCurrencyRequired, node.left.get());
}

bool FLFormulaCompiler::checkModulo(FLParseNode& node) {
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    node.type = left;
    if (left == FLType::number) return requireNumber(*node.right);
    if (left == FLType::currency && (right == FLType::number || right == FLType::currency)) return true;
    const bool isArray = left == FLType::numberArray || left == FLType::currencyArray;
    return fail(isArray ? subscriptRequired : numberOrCurrencyRequired,
                left == FLType::currency ? node.right.get() : node.left.get());
}

bool FLFormulaCompiler::checkPercent(FLParseNode& node) {
    if ((hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) && !bothToCurrency(node)) {
        return false;
    }
    node.type = FLType::number;
    const FLType::Code left = node.left->type;
    if (left != FLType::number && left != FLType::currency) {
        const bool isArray = left == FLType::numberArray || left == FLType::currencyArray;
        return fail(isArray ? subscriptRequired : numberOrCurrencyRequired, node.left.get());
    }
    return node.right->type == left || fail(wantedError(node.right->type, left), node.right.get());
}

bool FLFormulaCompiler::checkEqual(FLParseNode& node) {
    const auto isCollection = [](const FLParseNode& side) {
        return FLType::isRangeType(side.type) || FLType::isArray(side.type);
    };
    if (isCollection(*node.left)) node.left.swap(node.right);
    if (isCollection(*node.right)) {
        node.kind = FLNodeKind::in;
        return checkIn(node);
    }
    const bool dateAndDateTime = (node.left->type == FLType::date && node.right->type == FLType::dateTime) ||
                                 (node.left->type == FLType::dateTime && node.right->type == FLType::date);
    if (dateAndDateTime) {
        // Equal means that the date-time lies within the day.
        if (node.left->type == FLType::date) node.left.swap(node.right);
        node.kind = FLNodeKind::in;
        return checkIn(node);
    }
    if ((hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) && !bothToCurrency(node)) {
        return false;
    }
    node.type = FLType::boolean;
    const FLType::Code type = node.left->type;
    if (!FLType::isScalar(type)) return fail(scalarRequired, node.left.get());
    if (node.right->type != type) return fail(requiredTypeError(type), node.right.get());
    if (type == FLType::string) facts_.usesStringComparison = true;
    return true;
}

bool FLFormulaCompiler::checkOrder(FLParseNode& node) {
    const auto reverse = [&node] {
        node.left.swap(node.right);
        node.kind = node.kind == FLNodeKind::less ? FLNodeKind::greater : FLNodeKind::less;
    };
    for (const FLParseNode* side : {node.left.get(), node.right.get()}) {
        if (FLType::isArray(side->type)) return fail(subscriptRequired, side);
    }
    if (node.left->type == FLType::date && node.right->type == FLType::dateTime) reverse();
    if (node.left->type == FLType::dateTime && node.right->type == FLType::date) {
        if (!checked(convertToRange(node.right), node.right.get())) return false;
    }
    if (hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) {
        if (!bothToCurrency(node)) return false;
    } else if (hasDateTimeBase(node.left->type) || hasDateTimeBase(node.right->type)) {
        if (!bothToDateTime(node)) return false;
    }
    if (isRange(*node.left) && FLType::isScalar(node.right->type)) reverse();

    node.type = FLType::boolean;
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    if (FLType::isScalar(left) && left != FLType::boolean &&
        (right == left || right == FLType::toRangeType(left))) {
        return true;
    }
    const FLType::Code wanted = FLType::baseOf(left);
    const bool isOrdered = FLType::isScalar(wanted) && wanted != FLType::boolean;
    return fail(isOrdered ? requiredTypeError(wanted) : orderedValueRequired,
                isOrdered ? node.right.get() : node.left.get());
}

bool FLFormulaCompiler::checkIn(FLParseNode& node) {
    if (node.left->type == FLType::dateTime && isPlainDate(node.right->type)) {
        if (!checked(convertToRange(node.right), node.right.get())) return false;
    }
    if (hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) {
        if (!bothToCurrency(node)) return false;
    } else if (hasDateTimeBase(node.left->type) || hasDateTimeBase(node.right->type)) {
        if (!bothToDateTime(node)) return false;
    }
    node.type = FLType::boolean;
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    if (!FLType::isScalar(left)) {
        const bool isArray = left >= FLType::numberArray && left <= FLType::stringArray;
        return fail(isArray ? subscriptRequired : orderedValueRequired, node.left.get());
    }
    const bool isSubstringTest = left == FLType::string && right == FLType::string;
    const bool isMember = FLType::baseOf(right) == left && right != left && !FLType::isScalar(right);
    if (left == FLType::string) facts_.usesStringComparison = true;
    if (isMember || isSubstringTest) return true;
    if (left == FLType::boolean) return fail(booleanArrayRequired, node.right.get());
    return fail(left == FLType::string ? stringRequired : requiredTypeError(FLType::toRangeType(left)),
                node.right.get());
}

bool FLFormulaCompiler::checkRangeMaker(FLParseNode& node) {
    const bool hasTwoBounds = node.kind <= FLNodeKind::rangeToOpen;
    if (hasTwoBounds) {
        const FLType::Code left = node.left->type;
        const FLType::Code right = node.right->type;
        if (hasCurrencyBase(left) || hasCurrencyBase(right)) {
            if (!bothToCurrency(node)) return false;
        } else if (hasDateTimeBase(left) || hasDateTimeBase(right)) {
            if (!checked(convertToDateTime(node.left, DayEdge::start), node.left.get()) ||
                !checked(convertToDateTime(node.right, DayEdge::end), node.right.get())) {
                return false;
            }
        }
    }
    const FLType::Code type = node.left->type;
    if (!FLType::isScalar(type) || type == FLType::boolean) {
        const bool isArray =
            type >= FLType::numberArray && type <= FLType::stringArray && type != FLType::booleanArray;
        return fail(isArray ? subscriptRequired : orderedValueRequired, node.left.get());
    }
    if (hasTwoBounds && node.right->type != type) {
        return fail(wantedError(node.right->type, type), node.right.get());
    }
    if (type == FLType::string) facts_.usesStringComparison = true;
    node.type = FLType::toRangeType(type);
    return true;
}

bool FLFormulaCompiler::unify(const std::vector<Node*>& values, bool ofArray, FLType::Code& type) {
    type = (*values.front())->type;
    for (Node* value : values) {
        if (ofArray && FLType::isArray((*value)->type)) return fail(subscriptRequired, value->get());
        if (value == values.front()) continue;
        if (!areRelated(type, (*value)->type)) {
            if (!requireType(*value, type)) return false;
        } else {
            type = unifiedType(type, (*value)->type);
        }
    }
    return std::ranges::all_of(values, [&](Node* value) { return requireType(*value, type); });
}

bool FLFormulaCompiler::checkArrayLiteral(FLParseNode& node) {
    constexpr std::size_t mostItems = 1000;
    std::vector<Node*> items;
    for (Node* rest = &node.left; *rest; rest = &(*rest)->right) {
        const bool isCell = (*rest)->kind == FLNodeKind::list;
        items.push_back(isCell ? &(*rest)->left : rest);
        if (items.size() > mostItems) return fail(tooManyItems, items.back()->get());
        if (!isCell) break;
    }
    if (items.empty()) return fail(notEnoughArguments, &node);
    FLType::Code type = FLType::none;
    if (!unify(items, true, type)) return false;
    node.type = FLType::toArrayType(type);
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
        return fail(wantedError(index, FLType::number), node.right.get());
    }
    node.type = whole == FLType::string || index == FLType::numberRange ? whole : FLType::elementOf(whole);
    return true;
}

bool FLFormulaCompiler::checkBranches(FLParseNode& pair) {
    FLParseNode& then = *pair.left;
    if (!pair.right) {
        // Without "else" the other result is the type's empty value.
        const FLType::Code type = then.type;
        if (!FLType::isScalar(type)) return fail(elseMissing, &then);
        pair.right = FLParseNode::constant(defaultValue(kindOfType(type)), then.end, then.end);
        pair.updateHeight();
    } else if (areRelated(then.type, pair.right->type)) {
        if (isRange(*pair.left) || isRange(*pair.right)) {
            for (Node* side : {&pair.left, &pair.right}) {
                if (!checked(convertToRange(*side), side->get())) return false;
            }
        }
        if (hasCurrencyBase(pair.left->type) || hasCurrencyBase(pair.right->type)) {
            if (!bothToCurrency(pair)) return false;
        } else if (hasDateTimeBase(pair.left->type) || hasDateTimeBase(pair.right->type)) {
            if (!bothToDateTime(pair)) return false;
        }
    }
    const FLType::Code type = pair.left->type;
    const FLType::Code other = pair.right->type;
    pair.type = type;
    if (type == other) return true;
    const bool isArrayOfOther = (FLType::isScalar(type) && other == FLType::toArrayType(type)) ||
                                (FLType::isScalar(other) && type == FLType::toArrayType(other)) ||
                                (FLType::isRangeArray(type) && other == FLType::baseOf(type));
    return fail(isArrayOfOther ? subscriptRequired : requiredTypeError(type), pair.right.get());
}

bool FLFormulaCompiler::checkFor(FLParseNode& node) {
    node.type = FLType::boolean;
    FLParseNode& header = *node.left;
    // The counter's assignment, then the last value, and behind it the step.
    const bool hasStep = header.right->kind == FLNodeKind::list;
    const FLParseNode* last = hasStep ? header.right->left.get() : header.right.get();
    if (!requireNumber(*last)) return false;
    if (hasStep) return requireNumber(*header.right->right);
    Node step = FLParseNode::constant(FLValue::number(100), node.end, node.end);
    const LONG start = header.right->start;
    header.right =
        FLParseNode::operation(FLNodeKind::list, std::move(header.right), std::move(step), start, node.end);
    return true;
}

bool FLFormulaCompiler::checkRedim(FLParseNode& node) {
    if (node.left->kind != FLNodeKind::variable || !FLType::isArray(node.left->type)) {
        return fail(arrayRequired, node.left.get());
    }
    noteVariableUse(*node.left);
    node.type = node.left->type;
    return requireNumber(*node.right);
}

}  // namespace varnock
