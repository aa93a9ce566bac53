#include "formula/parser/varnock_parser.h"

#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLVarnockSyntaxParser, FLSyntaxParser)

ErrorNumber FLVarnockSyntaxParser::parse(const RDFormulaFieldDefinitionBase& formula, Node& result) {
    result.reset();
    begin(formula.text(), &formula);
    const bool parsed = isInCustomFunction() ? parseCustomFunction(result) : parseBody(result);
    variables_.clear();
    if (parsed && !atEnd()) reportRemainingText();
    return firstError_;
}

bool FLVarnockSyntaxParser::parseBody(Node& result) {
    if (!is(FLNodeKind::option)) return parseStatements(result, false);
    Node option;
    if (!parseOptionLoop(option, u"loop")) return false;
    if (atEnd()) {
        result = std::move(option);
        return true;
    }
    Node statements;
    if (!expect(FLNodeKind::sequence, formulaErrors::remainingText) || !parseStatements(statements, false)) {
        return false;
    }
    if (!statements) {
        result = std::move(option);
        return true;
    }
    const LONG start = option->start;
    const LONG end = statements->end;
    return build(result, FLNodeKind::sequence, std::move(option), std::move(statements), start, end);
}

bool FLVarnockSyntaxParser::parseStatements(Node& result, bool) {
    if (!parseStatement(result)) return false;
    while (is(FLNodeKind::sequence)) {
        nextToken();
        Node next;
        if (!parseStatement(next)) return false;
        if (!result) {
            result = std::move(next);
        } else if (next) {
            const LONG start = result->start;
            const LONG end = next->end;
            if (!build(result, FLNodeKind::sequence, std::move(result), std::move(next), start, end)) {
                return false;
            }
        }
    }
    return true;
}

bool FLVarnockSyntaxParser::parseStatement(Node& result) {
    result.reset();
    switch (token_.kind) {
        case FLNodeKind::doLoop:
            return parseDo(result);
        case FLNodeKind::forLoop:
            return parseFor(result);
        case FLNodeKind::whileLoop:
            return parseWhile(result);
        case FLNodeKind::exit:
            return parseExit(result);
        default:
            return parseExpression(result);
    }
}

bool FLVarnockSyntaxParser::parsePostfix(Node& result) {
    return parsePrimary(result) && parseSubscripts(result, FLNodeKind::openBracket, FLNodeKind::closeBracket,
                                                   formulaErrors::closeBracketMissing);
}

bool FLVarnockSyntaxParser::parsePrimary(Node& result) {
    result.reset();
    if (takeLiteral(result)) return true;
    switch (token_.kind) {
        case FLNodeKind::openParenthesis:
            return parseParenthesis(result);
        case FLNodeKind::functionName:
            return parseCall(result);
        case FLNodeKind::variable:
            return parseVariable(result);
        case FLNodeKind::openBracket:
            return parseArrayLiteral(result);
        case FLNodeKind::ifThen:
            return parseIf(result);
        case FLNodeKind::select:
            return parseSelect(result);
        case FLNodeKind::redim:
            return parseRedim(result);
        default:
            return parseDeclaration(result);
    }
}

bool FLVarnockSyntaxParser::parseParenthesis(Node& result) {
    const LONG start = token_.start;
    nextToken();
    if (!parseStatements(result, false)) return false;
    if (!is(FLNodeKind::closeParenthesis)) return reportError(formulaErrors::closeParenthesisMissing);
    if (result) {
        result->start = start;
        result->end = token_.end;
    }
    nextToken();
    return true;
}

bool FLVarnockSyntaxParser::parseArrayLiteral(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node elements;
    if (!requireList(elements)) return false;
    if (!is(FLNodeKind::closeBracket)) return reportError(formulaErrors::closeBracketMissing);
    const LONG end = token_.end;
    nextToken();
    return build(result, FLNodeKind::arrayLiteral, std::move(elements), nullptr, start, end);
}

bool FLVarnockSyntaxParser::parseIndex(Node& index, LONG& end) {
    nextToken();
    if (!requireExpression(index)) return false;
    end = token_.end;
    return expect(FLNodeKind::closeBracket, formulaErrors::closeBracketMissing);
}

bool FLVarnockSyntaxParser::parseVariable(Node& result) {
    Node target = token_.node();
    const LONG start = target->start;
    nextToken();
    bool isElement = false;
    if (is(FLNodeKind::openBracket)) {
        Node index;
        LONG end = 0;
        if (!parseIndex(index, end)) return false;
        isElement = is(FLNodeKind::assignment);
        const FLNodeKind kind = isElement ? FLNodeKind::list : FLNodeKind::variableSubscript;
        if (!build(target, kind, std::move(target), std::move(index), start, end)) return false;
    }
    if (!is(FLNodeKind::assignment)) {
        result = std::move(target);
        return true;
    }
    nextToken();
    Node value;
    if (!requireExpression(value)) return false;
    const LONG end = value->end;
    return build(result, isElement ? FLNodeKind::elementAssignment : FLNodeKind::assignment,
                 std::move(target), std::move(value), start, end);
}

bool FLVarnockSyntaxParser::parseIf(Node& result) {
    std::vector<Branch> branches;
    Node otherwise;
    LONG end = 0;
    // "else if" goes on in the same chain, so that long chains need no deep recursion.
    while (is(FLNodeKind::ifThen)) {
        Branch& branch = branches.emplace_back();
        branch.start = token_.start;
        nextToken();
        if (!requireExpression(branch.condition)) return false;
        branch.branchStart = token_.start;
        if (!expectKeyword(FLNodeKind::then, u"then") || !requireStatement(branch.statement)) return false;
        end = branch.statement->end;
        if (!is(FLNodeKind::otherwise)) return buildChain(result, std::move(branches), nullptr, end);
        nextToken();
    }
    if (!requireStatement(otherwise)) return false;
    end = otherwise->end;
    return buildChain(result, std::move(branches), std::move(otherwise), end);
}

bool FLVarnockSyntaxParser::parseSelect(Node& result) {
    const LONG start = token_.start;
    const LONG selectEnd = token_.end;
    const CString variable = declareHiddenVariable();
    nextToken();
    Node selected;
    if (!requireExpression(selected)) return false;

    std::vector<Branch> branches;
    LONG end = selected->end;
    while (is(FLNodeKind::caseLabel)) {
        Branch& branch = branches.emplace_back();
        branch.start = branches.size() == 1 ? start : token_.start;
        nextToken();
        Node labels;
        if (!requireList(labels)) return false;
        branch.condition = caseCondition(variable, start, selectEnd, std::move(selected), std::move(labels));
        if (!expect(FLNodeKind::colon, formulaErrors::colonExpected) || !requireStatement(branch.statement)) {
            return false;
        }
        branch.branchStart = branch.statement->start;
        end = branch.statement->end;
    }
    Node otherwise;
    if (is(FLNodeKind::defaultLabel)) {
        nextToken();
        if (!expect(FLNodeKind::colon, formulaErrors::colonExpected) || !requireStatement(otherwise)) {
            return false;
        }
        end = otherwise->end;
    }
    if (!branches.empty()) {
        if (!buildChain(result, std::move(branches), std::move(otherwise), end)) return false;
    } else {
        variables_.remove(variable);
        if (!otherwise) otherwise = trueConstant(start);
        if (!build(result, FLNodeKind::sequence, std::move(selected), std::move(otherwise), start, end)) {
            return false;
        }
    }
    return true;
}

bool FLVarnockSyntaxParser::parseRedim(Node& result) {
    const LONG start = token_.start;
    FLNodeKind kind = FLNodeKind::redim;
    nextToken();
    if (is(FLNodeKind::redimPreserve)) {
        kind = FLNodeKind::redimPreserve;
        nextToken();
    }
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node variable = token_.node();
    nextToken();
    if (!is(FLNodeKind::openBracket)) return reportError(formulaErrors::openBracketExpected);
    Node size;
    LONG end = 0;
    return parseIndex(size, end) && build(result, kind, std::move(variable), std::move(size), start, end);
}

bool FLVarnockSyntaxParser::parseWhile(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node condition;
    Node body;
    if (!requireExpression(condition) || !expectKeyword(FLNodeKind::doLoop, u"do") ||
        !requireStatement(body)) {
        return false;
    }
    return build(result, FLNodeKind::preTestedLoop, std::move(condition), std::move(body), start, token_.end);
}

bool FLVarnockSyntaxParser::parseDo(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node body;
    Node condition;
    if (!requireStatement(body) || !expectKeyword(FLNodeKind::whileLoop, u"while") ||
        !requireExpression(condition)) {
        return false;
    }
    return build(result, FLNodeKind::postTestedLoop, std::move(body), std::move(condition), start,
                 token_.end);
}

bool FLVarnockSyntaxParser::parseFor(Node& result) {
    const LONG start = token_.start;
    nextToken();
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node counter = token_.node();
    nextToken();
    Node first;
    Node last;
    Node step;
    if (!expect(FLNodeKind::assignment, formulaErrors::assignmentExpected) || !requireBound(first) ||
        !expectKeyword(FLNodeKind::rangeTo, u"to") || !requireBound(last)) {
        return false;
    }
    if (is(FLNodeKind::step)) {
        nextToken();
        if (!requireBound(step)) return false;
    }
    Node body;
    if (!expectKeyword(FLNodeKind::doLoop, u"do") || !requireStatement(body)) return false;
    Node header = forHeader(std::move(counter), std::move(first), std::move(last), std::move(step));
    return build(result, FLNodeKind::forLoop, std::move(header), std::move(body), start, token_.end);
}

bool FLVarnockSyntaxParser::parseExit(Node& result) {
    const LONG start = token_.start;
    nextToken();
    FLNodeKind kind = FLNodeKind::exitLoop;
    if (is(FLNodeKind::forLoop)) {
        kind = FLNodeKind::exitFor;
    } else if (!is(FLNodeKind::whileLoop)) {
        return reportError(formulaErrors::keywordMissing, u"while");
    }
    const LONG end = token_.end;
    nextToken();
    return build(result, kind, nullptr, nullptr, start, end);
}

bool FLVarnockSyntaxParser::parseDeclaration(Node& result) {
    const LONG start = token_.start;
    FLScope scope = isInCustomFunction() ? FLScope::local : FLScope::global;
    const bool hasScope = token_.kind >= FLNodeKind::sharedScope && token_.kind <= FLNodeKind::localScope;
    if (hasScope) {
        scope =
            static_cast<FLScope>(static_cast<LONG>(token_.kind) - static_cast<LONG>(FLNodeKind::sharedScope));
        if (isInCustomFunction() && scope != FLScope::local) {
            return reportError(formulaErrors::onlyLocalVariables);
        }
        nextToken();
    } else if (token_.kind < FLNodeKind::numberType || token_.kind > FLNodeKind::stringType) {
        return true;
    }
    FLType::Code type = FLType::none;
    if (!parseType(type, u"numberVar")) return false;
    if (is(FLNodeKind::variable)) {
        if (token_.type != type) return reportError(formulaErrors::redeclaredWithOtherType);
    } else if (!isNameToken()) {
        return reportError(formulaErrors::variableNameExpected);
    }
    Node declaration = declareVariable(type, scope, start);
    if (!is(FLNodeKind::assignment)) {
        result = std::move(declaration);
        return true;
    }
    nextToken();
    Node value;
    if (!requireExpression(value)) return false;
    const LONG end = value->end;
    return build(result, FLNodeKind::assignment, std::move(declaration), std::move(value), start, end);
}

bool FLVarnockSyntaxParser::parseCustomFunction(Node& result) {
    const LONG start = token_.start;
    if (!expectKeyword(FLNodeKind::customFunction, u"function") ||
        !expect(FLNodeKind::openParenthesis, formulaErrors::openParenthesisExpected)) {
        return false;
    }
    Node parameters;
    if (!is(FLNodeKind::closeParenthesis) && !parseParameters(parameters)) return false;
    Node body;
    if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing) ||
        !parseStatements(body, false)) {
        return false;
    }
    if (!body) return reportError(formulaErrors::valueExpected);
    const LONG end = body->end;
    return build(result, FLNodeKind::customFunction, std::move(parameters), std::move(body), start, end);
}

bool FLVarnockSyntaxParser::parseParameter(Node& result, bool& optional) {
    const LONG start = token_.start;
    if (is(FLNodeKind::optionalParameter)) {
        optional = true;
        nextToken();
    } else if (optional) {
        return reportError(formulaErrors::keywordMissing, u"optional");
    }
    FLType::Code type = FLType::none;
    if (!parseType(type, u"numberVar")) return false;
    if (is(FLNodeKind::variable)) return reportError(formulaErrors::redeclaredWithOtherType);
    if (!isNameToken()) return reportError(formulaErrors::variableNameExpected);
    result = declareVariable(type, FLScope::local, start);
    if (!optional) return true;
    Node value;
    if (!expect(FLNodeKind::assignment, formulaErrors::assignmentExpected) || !requireExpression(value)) {
        return false;
    }
    const LONG end = value->end;
    return build(result, FLNodeKind::optionalParameter, std::move(result), std::move(value), start, end);
}

}  // namespace varnock
