// The type rules of operators. They convert and swap operands until the table of operators has a row for
// them.
#include "formula/code/operators.h"
#include "formula/compiler/compiler.h"

namespace varnock {

using namespace compilerErrors;

namespace {

bool isRange(const FLParseNode& node) {
    return FLType::isRangeType(node.type);
}

bool isPlainArray(FLType::Code type) {
    return type >= FLType::numberArray && type <= FLType::stringArray;
}

bool isMoment(FLType::Code type) {
    return type >= FLType::date && type <= FLType::dateTime;
}

bool isDayAndMoment(const FLParseNode& day, const FLParseNode& moment) {
    return day.type == FLType::date && moment.type == FLType::dateTime;
}

// Replaces an operator by its operand, which gets the operator's place in the text.
void replaceByOperand(FLParseNode::Ptr& node, FLParseNode::Ptr operand) {
    operand->start = node->start;
    operand->end = node->end;
    node = std::move(operand);
}

}  // namespace

bool FLFormulaCompiler::findOperatorType(FLParseNode& node) {
    const FLOperator* const found = findOperator(node);
    if (!found) return false;
    node.type = found->result;
    return true;
}

bool FLFormulaCompiler::checkOperator(Node& node) {
    switch (node->kind) {
        case FLNodeKind::percent:
            return checkPercent(*node);
        case FLNodeKind::logicalNot:
            return checkNot(node);
        case FLNodeKind::unaryPlus:
        case FLNodeKind::unaryMinus:
        case FLNodeKind::toCurrency:
            return checkPrefix(node);
        case FLNodeKind::multiply:
        case FLNodeKind::divide:
        case FLNodeKind::integerDivide:
        case FLNodeKind::modulo:
            return checkProduct(*node);
        case FLNodeKind::power:
            return findOperatorType(*node) || (requireNumber(*node->left) && requireNumber(*node->right));
        case FLNodeKind::concatenate:
            for (const FLParseNode* side : {node->left.get(), node->right.get()}) {
                if (FLType::isScalar(side->type)) continue;
                return fail(isPlainArray(side->type) ? subscriptRequired : scalarRequired, side);
            }
            return findOperatorType(*node);
        case FLNodeKind::add:
            return checkAdd(*node);
        case FLNodeKind::subtract:
            return checkSubtract(*node);
        case FLNodeKind::in:
            return checkIn(*node);
        case FLNodeKind::less:
        case FLNodeKind::greater:
            return checkOrder(*node);
        case FLNodeKind::equal:
            return checkEqual(*node);
        case FLNodeKind::like:
        case FLNodeKind::startsWith:
            facts_.usesStringComparison = true;
            return findOperatorType(*node) ||
                   fail(stringRequired,
                        node->left->type == FLType::string ? node->right.get() : node->left.get());
        default:
            break;
    }
    if (node->kind >= FLNodeKind::rangeTo && node->kind <= FLNodeKind::upFromOpen) {
        return checkRangeMaker(*node);
    }
    if (node->kind >= FLNodeKind::logicalAnd && node->kind <= FLNodeKind::logicalImp) {
        node->type = FLType::boolean;
        return requireBoolean(*node->left) && requireBoolean(*node->right);
    }
    return fail(badTree, node.get());
}

bool FLFormulaCompiler::checkNot(Node& node) {
    if (!requireBoolean(*node->left)) return false;
    node->type = FLType::boolean;
    // Removes two negations in a row, which cancel each other.
    if (node->left->kind == FLNodeKind::logicalNot) replaceByOperand(node, std::move(node->left->left));
    return true;
}

bool FLFormulaCompiler::requireAmount(const FLParseNode& value) {
    if (value.type == FLType::number || value.type == FLType::currency) return true;
    const bool isArray = value.type == FLType::numberArray || value.type == FLType::currencyArray;
    return fail(isArray ? subscriptRequired : numberOrCurrencyRequired, &value);
}

// Checks a sign or currency mark. Before a constant, it becomes part of the constant.
bool FLFormulaCompiler::checkPrefix(Node& node) {
    FLParseNode& operand = *node->left;
    if (!requireAmount(operand)) return false;
    const bool isCurrencyMark = node->kind == FLNodeKind::toCurrency;
    const bool isMinus = node->kind == FLNodeKind::unaryMinus;
    node->type = isCurrencyMark ? FLType::currency : operand.type;
    const bool isAmount = operand.kind == FLNodeKind::number || operand.kind == FLNodeKind::currency;
    Node replacement;
    if (isMinus && operand.kind == FLNodeKind::unaryMinus) {
        replacement = std::move(operand.left);
    } else if (isMinus && isAmount) {
        operand.value.setNumeric(operand.value.kind(), -operand.value.engineNumber());
    } else if (isCurrencyMark && operand.kind == FLNodeKind::number) {
        operand.kind = FLNodeKind::currency;
        operand.type = FLType::currency;
        operand.value.setNumeric(FLValueKind::currency, operand.value.engineNumber());
    } else if (isMinus || operand.type != node->type) {
        return true;
    }
    replaceByOperand(node, replacement ? std::move(replacement) : std::move(node->left));
    return true;
}

bool FLFormulaCompiler::convertBoth(FLParseNode& node, ErrorNumber (*convert)(Node&)) {
    return checked(convert(node.left), node.left.get()) && checked(convert(node.right), node.right.get());
}

bool FLFormulaCompiler::shareBase(FLParseNode& node) {
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    if (hasCurrencyBase(left) || hasCurrencyBase(right)) return convertBoth(node, convertToCurrency);
    if (!hasDateTimeBase(left) && !hasDateTimeBase(right)) return true;
    return convertBoth(node, [](Node& side) { return convertToDateTime(side); });
}

bool FLFormulaCompiler::checkAdd(FLParseNode& node) {
    if (areRelated(node.left->type, node.right->type)) {
        const bool anyRange = isRange(*node.left) || isRange(*node.right);
        const bool anyArray =
            anyRange || FLType::isArray(node.left->type) || FLType::isArray(node.right->type);
        if (anyRange && !convertBoth(node, convertToRange)) return false;
        if (!shareBase(node)) return false;
        if (anyArray && !convertBoth(node, convertToArray)) return false;
    }
    if (node.left->type == FLType::number && isMoment(node.right->type)) node.left.swap(node.right);
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    if (findOperatorType(node)) {
        // Converts whole numbers of days and seconds to integers, which are faster.
        if (isMoment(left)) node.right->toIntegerConstant();
        return true;
    }
    if (isMoment(left)) return fail(wrongTypeError(right, FLType::number), node.right.get());
    switch (left) {
        case FLType::number: {
            const bool isMomentArray = right >= FLType::dateArray && right <= FLType::dateTimeArray;
            return fail(isMomentArray ? subscriptRequired : numberOrDateRequired, node.right.get());
        }
        case FLType::currency:
            return fail(currencyRequired, node.right.get());
        case FLType::boolean:
            // Booleans can be added only as arrays, which are joined.
            return fail(right == FLType::boolean ? booleanArrayRequired : numberOrDateRequired,
                        node.left.get());
        case FLType::string:
            return fail(stringRequired, node.right.get());
        default:
            return fail(orderedValueRequired, FLType::isArray(left) ? node.right.get() : node.left.get());
    }
}

bool FLFormulaCompiler::checkSubtract(FLParseNode& node) {
    const bool bothNumeric = FLType::isNumeric(node.left->type) && FLType::isNumeric(node.right->type);
    const bool bothDates = FLType::isDateLike(node.left->type) && FLType::isDateLike(node.right->type);
    if ((bothNumeric || bothDates) && !shareBase(node)) return false;
    const FLType::Code left = node.left->type;
    const FLType::Code right = node.right->type;
    if (findOperatorType(node)) {
        if (isMoment(left)) node.right->toIntegerConstant();
        return true;
    }
    if (left == FLType::number || left == FLType::currency || isMoment(left)) {
        const bool isArray = right == FLType::numberArray || right == FLType::toArrayType(left);
        const ErrorNumber error = left == FLType::currency ? currencyRequired : numberRequired;
        return fail(isArray ? subscriptRequired : error, node.right.get());
    }
    const bool isArray = left >= FLType::numberArray && left <= FLType::dateTimeArray;
    return fail(isArray ? subscriptRequired : numberOrDateRequired, node.left.get());
}

bool FLFormulaCompiler::checkProduct(FLParseNode& node) {
    const bool isProduct = node.kind == FLNodeKind::multiply;
    if (isProduct && node.left->type == FLType::number && node.right->type == FLType::currency) {
        node.left.swap(node.right);
    }
    if (findOperatorType(node)) return true;
    if (!requireAmount(*node.left)) return false;
    const bool isCurrency = node.left->type == FLType::currency;
    if (isCurrency && node.kind == FLNodeKind::modulo)
        return fail(numberOrCurrencyRequired, node.right.get());
    const bool takesCurrency = isProduct != isCurrency;
    return takesCurrency ? requireAmount(*node.right) : requireNumber(*node.right);
}

bool FLFormulaCompiler::checkPercent(FLParseNode& node) {
    if ((hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) && !shareBase(node)) {
        return false;
    }
    if (findOperatorType(node)) return true;
    return requireAmount(*node.left) &&
           fail(wrongTypeError(node.right->type, node.left->type), node.right.get());
}

bool FLFormulaCompiler::checkEqual(FLParseNode& node) {
    const auto isCollection = [](const FLParseNode& side) {
        return isRange(side) || FLType::isArray(side.type);
    };
    if (isCollection(*node.left) && areRelated(node.left->type, node.right->type)) node.left.swap(node.right);
    // Puts the date on the right, because the comparison becomes "date-time in date", which is true for all
    // times of that day.
    if (isDayAndMoment(*node.left, *node.right)) node.left.swap(node.right);
    if (isCollection(*node.right) || isDayAndMoment(*node.right, *node.left)) {
        node.kind = FLNodeKind::in;
        return checkIn(node);
    }
    if ((hasCurrencyBase(node.left->type) || hasCurrencyBase(node.right->type)) && !shareBase(node)) {
        return false;
    }
    const FLType::Code type = node.left->type;
    if (type == FLType::string) facts_.usesStringComparison = true;
    if (findOperatorType(node)) return true;
    const FLType::Code wanted = FLType::baseOf(type);
    if (!FLType::isScalar(wanted)) return fail(scalarRequired, node.left.get());
    return fail(requiredTypeError(wanted), node.right.get());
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
    if (!shareBase(node)) return false;
    if (isRange(*node.left) && FLType::isScalar(node.right->type) &&
        areRelated(node.left->type, node.right->type)) {
        reverse();
    }
    if (findOperatorType(node)) return true;
    const FLType::Code wanted = FLType::baseOf(node.left->type);
    const bool isOrdered = FLType::isScalar(wanted) && wanted != FLType::boolean;
    return fail(isOrdered ? requiredTypeError(wanted) : orderedValueRequired,
                isOrdered ? node.right.get() : node.left.get());
}

bool FLFormulaCompiler::checkIn(FLParseNode& node) {
    if (node.left->type == FLType::dateTime && FLType::baseOf(node.right->type) == FLType::date) {
        if (!checked(convertToRange(node.right), node.right.get())) return false;
    }
    if (!shareBase(node)) return false;
    const FLType::Code left = node.left->type;
    if (left == FLType::string) facts_.usesStringComparison = true;
    if (findOperatorType(node)) return true;
    if (!FLType::isScalar(left)) {
        return fail(isPlainArray(left) ? subscriptRequired : orderedValueRequired, node.left.get());
    }
    if (left == FLType::boolean) return fail(booleanArrayRequired, node.right.get());
    return fail(left == FLType::string ? stringRequired : requiredTypeError(FLType::toRangeType(left)),
                node.right.get());
}

bool FLFormulaCompiler::checkRangeMaker(FLParseNode& node) {
    const bool hasTwoBounds = node.kind <= FLNodeKind::rangeToOpen;
    if (hasTwoBounds) {
        // Converts the date to a date-time only at run time: it becomes the beginning or the end of the day,
        // depending on which of the two values is earlier.
        if (isDayAndMoment(*node.left, *node.right) || isDayAndMoment(*node.right, *node.left)) {
            node.type = FLType::dateTimeRange;
            return true;
        }
        if (!shareBase(node)) return false;
    }
    const FLType::Code type = node.left->type;
    if (!FLType::isScalar(type) || type == FLType::boolean) {
        const bool isArray = isPlainArray(type) && type != FLType::booleanArray;
        return fail(isArray ? subscriptRequired : orderedValueRequired, node.left.get());
    }
    if (hasTwoBounds && node.right->type != type) {
        return fail(wrongTypeError(node.right->type, type), node.right.get());
    }
    if (type == FLType::string) facts_.usesStringComparison = true;
    node.type = FLType::toRangeType(type);
    return true;
}

}  // namespace varnock
