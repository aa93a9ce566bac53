// The grammar of expressions, the same in both syntaxes.
#include "formula/parser/syntax_parser.h"

namespace varnock {

namespace {

// Above all levels in binaryOperator(), so that any of these operators may follow the first
// operand.
constexpr int prefixLevel = 14;

struct BinaryOperator {
    int level = 0;      // higher binds more tightly; 0: not an operator
    bool once = false;  // true if the operator can't be repeated, as in a = b = c
};

// Gives the level of each binary operator except the power operator, which parsePower() handles
// because it binds more tightly than a prefix. The order of the levels decides the result: 7 mod 2
// * 3 is 7 mod 6, which is 1, because 13 is above 11.
BinaryOperator binaryOperator(FLNodeKind kind) {
    switch (kind) {
        case FLNodeKind::logicalImp:
            return {1};
        case FLNodeKind::logicalEqv:
            return {2};
        case FLNodeKind::logicalXor:
            return {3};
        case FLNodeKind::logicalOr:
            return {4};
        case FLNodeKind::logicalAnd:
            return {5};
        case FLNodeKind::equal:
        case FLNodeKind::notEqual:
        case FLNodeKind::startsWith:
        case FLNodeKind::like:
        case FLNodeKind::in:
            return {6, true};
        case FLNodeKind::less:
        case FLNodeKind::greater:
        case FLNodeKind::greaterOrEqual:
        case FLNodeKind::lessOrEqual:
            return {7, true};
        case FLNodeKind::concatenate:
            return {8};
        case FLNodeKind::rangeTo:
        case FLNodeKind::rangeToOpenLow:
        case FLNodeKind::rangeToOpenHigh:
        case FLNodeKind::rangeToOpen:
            return {9, true};
        case FLNodeKind::add:
        case FLNodeKind::subtract:
            return {10};
        case FLNodeKind::modulo:
            return {11};
        case FLNodeKind::integerDivide:
            return {12};
        case FLNodeKind::multiply:
        case FLNodeKind::divide:
        case FLNodeKind::percent:
            return {13};
        default:
            // Level 0 is below any `lowest` from 1 up, so parseBinary() stops at such a token.
            return {};
    }
}

// Returns the opposite of a comparison: "=" for "<>", "<" for ">=", and ">" for "<=". Returns `invalid` for
// all other operators.
FLNodeKind oppositeOf(FLNodeKind kind) {
    switch (kind) {
        case FLNodeKind::notEqual:
            return FLNodeKind::equal;
        case FLNodeKind::greaterOrEqual:
            return FLNodeKind::less;
        case FLNodeKind::lessOrEqual:
            return FLNodeKind::greater;
        default:
            return FLNodeKind::invalid;
    }
}

// Whether a chain of this operator, such as a & b & c, can be grouped in any way without a change of the
// result or of the order in which operands are computed.
bool isJoinedInAnyOrder(FLNodeKind kind) {
    return kind == FLNodeKind::logicalAnd || kind == FLNodeKind::logicalOr || kind == FLNodeKind::concatenate;
}

}  // namespace

// Builds the tree for a chain of one operator, such as a & b & c. Splits long chains in the middle, because
// the tree would otherwise be too high for recursion.
bool FLSyntaxParser::buildRun(Node& result, FLNodeKind kind, std::span<Node> operands) {
    // Needs at least one operand. With 250 operands, the halves of 125 are split again into 62 and
    // 63, which become plain chains. The longest path then has 64 operators instead of 249.
    constexpr std::size_t maxChainLength = 100;
    if (operands.size() == 1) {
        result = std::move(operands.front());
        return true;
    }
    // In a short chain only the last operand goes to the right, so the tree leans to the left as
    // for other operators.
    const std::size_t count = operands.size() > maxChainLength ? operands.size() / 2 : operands.size() - 1;
    Node left, right;
    if (!buildRun(left, kind, operands.first(count)) || !buildRun(right, kind, operands.subspan(count)))
        return false;
    const LONG start = left->start;
    const LONG end = right->end;
    return build(result, kind, std::move(left), std::move(right), start, end);
}

// Parses an operand and the operators after it that bind at least as tightly as `lowest`. Stops before an
// operator that can't be repeated, such as the second one in a = b = c.
bool FLSyntaxParser::parseBinary(int lowest, Node& result) {
    result.reset();
    if (!parsePrefix(result)) return false;
    // No operand is not an error at this point; the caller decides with the null result.
    if (!result) return true;

    // The level of the operator at the top of `result`, which limits what may follow it.
    int leftLevel = prefixLevel;
    for (;;) {
        const FLNodeKind kind = token_.kind;
        const BinaryOperator found = binaryOperator(kind);
        // The second test matters after a tighter operator that can't be repeated. In a = b < c <
        // d the right side takes b < c and stops. Here 7 is above 6, so the last comparison isn't
        // applied to the result of the equality.
        if (found.level < lowest || found.level > leftLevel || (found.once && found.level == leftLevel)) {
            return true;
        }
        if (isJoinedInAnyOrder(kind)) {
            // Collects the whole chain in a loop, so that its length adds no recursion, and leaves
            // the shape of the tree to buildRun().
            std::vector<Node> operands;
            operands.push_back(std::move(result));
            while (is(kind)) {
                nextToken();
                if (!parseBinary(found.level + 1, operands.emplace_back())) return false;
                if (!operands.back()) return reportError(formulaErrors::valueExpected);
            }
            if (!buildRun(result, kind, operands)) return false;
            leftLevel = found.level;
            continue;
        }
        nextToken();
        Node right;
        // The higher limit keeps operators of the same level out of the right side, which groups
        // them from the left: 10 - 4 - 3 is (10 - 4) - 3, which is 3.
        if (!parseBinary(found.level + 1, right)) return false;
        if (!right) return reportError(formulaErrors::valueExpected);

        const LONG start = result->start;
        const LONG end = right->end;
        const FLNodeKind opposite = oppositeOf(kind);
        const bool isNegated = opposite != FLNodeKind::invalid;
        Node node;
        // The tree has no nodes for these comparisons: a >= b is built as not (a < b), with the
        // same range for both nodes.
        if (!build(node, isNegated ? opposite : kind, std::move(result), std::move(right), start, end)) {
            return false;
        }
        if (!isNegated) {
            result = std::move(node);
        } else if (!build(result, FLNodeKind::logicalNot, std::move(node), nullptr, start, end)) {
            return false;
        }
        // Keeps the level of the comparison even if a negation is now at the top, so a <> b <> c
        // stops at the second operator too.
        leftLevel = found.level;
    }
}

// Skips the prefix operator at the current token and returns it, or `invalid` if there is none or after an
// error.
FLNodeKind FLSyntaxParser::prefixOperator() {
    FLNodeKind kind = token_.kind;
    switch (kind) {
        case FLNodeKind::add:
            kind = FLNodeKind::unaryPlus;
            break;
        case FLNodeKind::subtract:
            kind = FLNodeKind::unaryMinus;
            break;
        case FLNodeKind::toCurrency:
        case FLNodeKind::logicalNot:
        case FLNodeKind::upTo:
        case FLNodeKind::upToOpen:
        case FLNodeKind::upFrom:
        case FLNodeKind::upFromOpen:
            break;
        case FLNodeKind::is:
            // "is" counts only together with a comparison: "is < 5" gives upToOpen, and "is <= 5"
            // gives upTo. The nextToken() at the end then skips the comparison.
            nextToken();
            if (is(FLNodeKind::less)) {
                kind = FLNodeKind::upToOpen;
            } else if (is(FLNodeKind::lessOrEqual)) {
                kind = FLNodeKind::upTo;
            } else if (is(FLNodeKind::greater)) {
                kind = FLNodeKind::upFromOpen;
            } else if (is(FLNodeKind::greaterOrEqual)) {
                kind = FLNodeKind::upFrom;
            } else {
                reportError(formulaErrors::comparisonExpected);
                return FLNodeKind::invalid;
            }
            break;
        default:
            return FLNodeKind::invalid;
    }
    nextToken();
    return kind;
}

bool FLSyntaxParser::parsePrefix(Node& result) {
    const LONG start = token_.start;
    const FLNodeKind kind = prefixOperator();
    // prefixOperator() returns `invalid` both for no operator and for an error, and only
    // `firstError_` tells them apart.
    if (firstError_) return false;
    if (kind == FLNodeKind::invalid) return parsePower(result);

    const Nesting nesting(*this);
    if (!nesting) return false;
    Node operand;
    // Calling itself allows several prefixes in a row. The operand includes powers but no binary
    // operators, so -2 ^ 2 is -(2 ^ 2), which is -4.
    if (!parsePrefix(operand)) return false;
    if (!operand) return reportError(formulaErrors::valueExpected);
    const LONG end = operand->end;
    return build(result, kind, std::move(operand), nullptr, start, end);
}

bool FLSyntaxParser::parsePower(Node& result) {
    const Nesting nesting(*this);
    if (!nesting || !parsePostfix(result)) return false;
    // Groups powers from the left: 2 ^ 3 ^ 2 is (2 ^ 3) ^ 2, which is 64. An exponent is read
    // without prefix operators.
    while (result && is(FLNodeKind::power)) {
        nextToken();
        Node exponent;
        if (!parsePostfix(exponent)) return false;
        if (!exponent) return reportError(formulaErrors::valueExpected);
        const LONG start = result->start;
        const LONG end = exponent->end;
        if (!build(result, FLNodeKind::power, std::move(result), std::move(exponent), start, end))
            return false;
    }
    return true;
}

// Makes a list only if there is a comma. A single value is returned as it is, and no value as
// null, so findNames() can read a single argument directly. After a comma a value is required.
bool FLSyntaxParser::parseList(Node& result) {
    if (!parseExpression(result)) return false;
    if (!result || !is(FLNodeKind::list)) return true;
    std::vector<Node> elements;
    elements.push_back(std::move(result));
    while (is(FLNodeKind::list)) {
        nextToken();
        if (!requireExpression(elements.emplace_back())) return false;
    }
    result = makeList(std::move(elements));
    return true;
}

bool FLSyntaxParser::parsePostfix(Node& result) {
    if (!parsePrimary(result)) return false;
    while (result && is(spelling_.openSubscript)) {
        const LONG start = result->start;
        // Only the first subscript of a variable gets variableSubscript. In a second one the left
        // side is already a subscript node, so it gets the general kind.
        const FLNodeKind kind =
            result->kind == FLNodeKind::variable ? FLNodeKind::variableSubscript : FLNodeKind::subscript;
        Node index;
        LONG end = 0;
        if (!parseIndex(index, end) ||
            !build(result, kind, std::move(result), std::move(index), start, end)) {
            return false;
        }
    }
    return true;
}

// The parentheses are optional. Without them, and also with empty ones, the arguments are null,
// and only the range differs. The name is the left child, where findNames() reads the function's
// number.
bool FLSyntaxParser::parseCall(Node& result) {
    const LONG start = token_.start;
    LONG end = token_.end;
    Node name = token_.node();
    Node arguments;
    nextToken();
    if (is(FLNodeKind::openParenthesis)) {
        nextToken();
        if (!parseList(arguments)) return false;
        if (!is(FLNodeKind::closeParenthesis)) return reportError(formulaErrors::closeParenthesisMissing);
        end = token_.end;
        nextToken();
    }
    return build(result, FLNodeKind::call, std::move(name), std::move(arguments), start, end);
}

bool FLSyntaxParser::takeLiteral(Node& result) {
    switch (token_.kind) {
        case FLNodeKind::number:
        case FLNodeKind::boolean:
        case FLNodeKind::dateTime:
        case FLNodeKind::string:
        case FLNodeKind::field:
        case FLNodeKind::currency:
            result = token_.node();
            nextToken();
            return true;
        default:
            return false;
    }
}

}  // namespace varnock
