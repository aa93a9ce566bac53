#include "formula/parser/syntax_parser.h"

#include <string>

#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLSyntaxParser, FLLexer)

namespace {

constexpr int prefixLevel = 14;

struct BinaryOperator {
    int level = 0;      // higher binds more tightly; 0: not an operator
    bool once = false;  // a = b = c is no expression
};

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
            return {};
    }
}

// The comparison whose opposite an operator is; `invalid` for none.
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

}  // namespace

FLParseNode::Ptr FLToken::node() const {
    FLParseNode::Ptr node;
    if (!value.isNone()) {
        node = FLParseNode::constant(value, start, end);
    } else {
        node = std::make_unique<FLParseNode>(kind, type);
        node->start = start;
        node->end = end;
        node->text = text;
    }
    node->scope = scope;
    node->functionId = functionId;
    node->libraryFunction = libraryFunction;
    if (field) node->field.set(field);
    return node;
}

bool FLSyntaxParser::build(Node& result, FLNodeKind kind, Node left, Node right, LONG start, LONG end) {
    result = FLParseNode::operation(kind, std::move(left), std::move(right), start, end);
    return result->height <= maxHeight || reportError(formulaErrors::tooComplex);
}

bool FLSyntaxParser::expect(FLNodeKind kind, ErrorNumber error, const char16_t* word) {
    if (!is(kind)) return reportError(error, word);
    nextToken();
    return true;
}

bool FLSyntaxParser::requireExpression(Node& result) {
    return parseExpression(result) && (result || reportError(formulaErrors::valueExpected));
}

bool FLSyntaxParser::requireBound(Node& result) {
    return parseBound(result) && (result || reportError(formulaErrors::valueExpected));
}

bool FLSyntaxParser::requireStatement(Node& result) {
    return parseStatement(result) && (result || reportError(formulaErrors::valueExpected));
}

bool FLSyntaxParser::requireList(Node& result) {
    return parseList(result) && (result || reportError(formulaErrors::valueExpected));
}

// Operators are taken as long as they bind at least as tightly as `lowest`, and not more tightly than the one
// that made the left side: that one would have taken them.
bool FLSyntaxParser::parseBinary(int lowest, Node& result) {
    result.reset();
    if (!parsePrefix(result)) return false;
    if (!result) return true;

    int leftLevel = prefixLevel;
    for (;;) {
        const FLNodeKind kind = token_.kind;
        const BinaryOperator found = binaryOperator(kind);
        if (found.level < lowest || found.level > leftLevel || (found.once && found.level == leftLevel)) {
            return true;
        }
        nextToken();
        Node right;
        if (!parseBinary(found.level + 1, right)) return false;
        if (!right) return reportError(formulaErrors::valueExpected);

        const LONG start = result->start;
        const LONG end = right->end;
        const FLNodeKind opposite = oppositeOf(kind);
        const bool isNegated = opposite != FLNodeKind::invalid;
        Node node;
        if (!build(node, isNegated ? opposite : kind, std::move(result), std::move(right), start, end)) {
            return false;
        }
        if (!isNegated) {
            result = std::move(node);
        } else if (!build(result, FLNodeKind::logicalNot, std::move(node), nullptr, start, end)) {
            return false;
        }
        leftLevel = found.level;
    }
}

// The prefix operator that begins here, with its token taken; `invalid` for none or after an error.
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
    if (firstError_) return false;
    if (kind == FLNodeKind::invalid) return parsePower(result);

    const Nesting nesting(*this);
    if (!nesting) return false;
    Node operand;
    if (!parsePrefix(operand)) return false;
    if (!operand) return reportError(formulaErrors::valueExpected);
    const LONG end = operand->end;
    return build(result, kind, std::move(operand), nullptr, start, end);
}

bool FLSyntaxParser::parsePower(Node& result) {
    const Nesting nesting(*this);
    if (!nesting || !parsePostfix(result)) return false;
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

bool FLSyntaxParser::parseSubscripts(Node& result, FLNodeKind open, FLNodeKind close,
                                     ErrorNumber closeMissing) {
    while (result && is(open)) {
        nextToken();
        Node index;
        if (!requireExpression(index)) return false;
        if (!is(close)) return reportError(closeMissing);
        const LONG start = result->start;
        const FLNodeKind kind =
            result->kind == FLNodeKind::variable ? FLNodeKind::variableSubscript : FLNodeKind::subscript;
        if (!build(result, kind, std::move(result), std::move(index), start, token_.end)) return false;
        nextToken();
    }
    return true;
}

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

bool FLSyntaxParser::parseOptionLoop(Node& result, const char16_t* loopWord) {
    const LONG start = token_.start;
    nextToken();
    if (!expectKeyword(FLNodeKind::loop, loopWord)) return false;
    Node limit;
    if (is(FLNodeKind::number)) limit = token_.node();
    if (!limit || !limit->toIntegerConstant()) return reportError(formulaErrors::positiveIntegerExpected);
    const LONG end = token_.end;
    nextToken();
    return build(result, FLNodeKind::loopLimit, std::move(limit), nullptr, start, end);
}

CString FLSyntaxParser::declareHiddenVariable() {
    CString name = u"__selectExprVar";
    for (const char digit : std::to_string(++hiddenNames_)) name += static_cast<char16_t>(digit);
    variables_.add(name, FLType::noValue, FLScope::local);
    return name;
}

FLParseNode::Ptr FLSyntaxParser::caseCondition(const CString& variable, LONG selectStart, LONG selectEnd,
                                               Node selected, Node labels) {
    const LONG start = labels->start;
    const LONG end = labels->end;
    Node value;
    if (selected) {
        const LONG valueStart = selected->start;
        const LONG valueEnd = selected->end;
        value = FLParseNode::operation(FLNodeKind::assignment,
                                       FLParseNode::variableDeclaration(
                                           variable, FLType::noValue, FLScope::local, selectStart, selectEnd),
                                       std::move(selected), valueStart, valueEnd);
        value->left->start = valueStart;
    } else {
        value = FLParseNode::variableDeclaration(variable, FLType::noValue, FLScope::local, start, start);
    }
    const LONG conditionStart = value->start;
    Node array = FLParseNode::operation(FLNodeKind::arrayLiteral, std::move(labels), nullptr, start, end);
    return FLParseNode::operation(FLNodeKind::in, std::move(value), std::move(array), conditionStart, end);
}

FLParseNode::Ptr FLSyntaxParser::forHeader(Node counter, Node first, Node last, Node step) {
    const LONG start = counter->start;
    const LONG end = first->end;
    std::vector<Node> parts;
    parts.push_back(
        FLParseNode::operation(FLNodeKind::forCounter, std::move(counter), std::move(first), start, end));
    parts.push_back(std::move(last));
    if (step) parts.push_back(std::move(step));
    return makeList(std::move(parts));
}

FLParseNode::Ptr FLSyntaxParser::trueConstant(LONG at) {
    return FLParseNode::constant(FLValue::boolean(true), at, at);
}

bool FLSyntaxParser::buildChain(Node& result, std::vector<Branch> branches, Node otherwise, LONG end) {
    result = std::move(otherwise);
    while (!branches.empty()) {
        Branch& branch = branches.back();
        Node pair = FLParseNode::operation(FLNodeKind::thenElse, std::move(branch.statement),
                                           std::move(result), branch.branchStart, end);
        result = FLParseNode::operation(FLNodeKind::ifThen, std::move(branch.condition), std::move(pair),
                                        branch.start, end);
        branches.pop_back();
    }
    return result->height <= maxHeight || reportError(formulaErrors::tooComplex);
}

bool FLSyntaxParser::isInCustomFunction() const {
    return formula_ && formula_->getKind() == FieldKind::customFunction;
}

bool FLSyntaxParser::parseType(FLType::Code& type, const char16_t* example) {
    if (token_.kind < FLNodeKind::numberType || token_.kind > FLNodeKind::stringType) {
        return reportError(formulaErrors::variableTypeMissing, example);
    }
    type = static_cast<FLType::Code>(static_cast<LONG>(token_.kind) -
                                     static_cast<LONG>(FLNodeKind::numberType) + FLType::number);
    nextToken();
    if (is(FLNodeKind::range)) {
        type = FLType::toRangeType(type);
        if (type == FLType::none) return reportError(formulaErrors::booleanRangeVariable);
        nextToken();
    }
    if (is(FLNodeKind::array)) {
        type = FLType::toArrayType(type);
        nextToken();
    }
    return true;
}

FLParseNode::Ptr FLSyntaxParser::declareVariable(FLType::Code type, FLScope scope, LONG start) {
    Node declaration = FLParseNode::variableDeclaration(token_.text, type, scope, start, token_.end);
    variables_.add(token_.text, type, scope);
    nextToken();
    return declaration;
}

bool FLSyntaxParser::parseParameters(Node& result) {
    std::vector<Node> parameters;
    bool optional = false;
    for (;;) {
        if (!parseParameter(parameters.emplace_back(), optional)) return false;
        if (!is(FLNodeKind::list)) break;
        nextToken();
    }
    result = makeList(std::move(parameters));
    return true;
}

}  // namespace varnock
