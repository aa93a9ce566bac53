#include "formula/parser/basic_parser.h"

#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLBasicSyntaxParser, FLSyntaxParser)

ErrorNumber FLBasicSyntaxParser::parse(const RDFormulaFieldDefinitionBase& formula, Node& result) {
    result.reset();
    const bool isFunction = formula.getKind() == FieldKind::customFunction;
    resultName_ = isFunction ? formula.storedName() : CString(u"Formula");
    variables_.clear();
    variables_.add(resultName_, FLType::noValue, FLScope::local);
    begin(formula.text(), &formula);

    const bool parsed = isFunction ? parseCustomFunction(result) : parseBody(result);
    const DeclaredVariables::Variable* resultVariable = variables_.find(resultName_);
    const FLType::Code resultType = resultVariable ? resultVariable->type : FLType::noValue;
    variables_.clear();
    if (parsed && !atEnd()) reportRemainingText();
    if (firstError_ || !result) return firstError_;

    const LONG start = result->start;
    const LONG end = result->end;
    Node value = FLParseNode::variableDeclaration(resultName_, resultType, FLScope::local, end, end);
    if (build(result, FLNodeKind::sequence, std::move(result), std::move(value), start, end)) {
        result->type = FLType::noValue;
    }
    return firstError_;
}

bool FLBasicSyntaxParser::parseBody(Node& result) {
    skipSeparators();
    if (!is(FLNodeKind::option)) return parseStatements(result, false);
    Node option;
    if (!parseOptionLoop(option, u"Loop")) return false;
    Node statements;
    if (!atEnd()) {
        if (!is(FLNodeKind::endOfLine) && !is(FLNodeKind::colon)) {
            return reportError(formulaErrors::remainingText);
        }
        nextToken();
        if (!parseStatements(statements, false)) return false;
    }
    if (!statements) {
        result = std::move(option);
        return true;
    }
    const LONG start = option->start;
    const LONG end = statements->end;
    return build(result, FLNodeKind::sequence, std::move(option), std::move(statements), start, end);
}

bool FLBasicSyntaxParser::parseStatements(Node& result, bool singleLine) {
    if (!parseStatement(result)) return false;
    while (is(FLNodeKind::colon) || (!singleLine && is(FLNodeKind::endOfLine))) {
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

bool FLBasicSyntaxParser::parseStatement(Node& result) {
    result.reset();
    const Nesting nesting(*this);
    if (!nesting) return false;
    switch (token_.kind) {
        case FLNodeKind::endOfText:
        case FLNodeKind::endOfLine:
        case FLNodeKind::colon:
        case FLNodeKind::loop:
        case FLNodeKind::otherwise:
        case FLNodeKind::elseIf:
        case FLNodeKind::end:
        case FLNodeKind::wend:
        case FLNodeKind::loopNext:
        case FLNodeKind::caseLabel:
            return true;
        case FLNodeKind::remark:
            skipRemark();
            return true;
        case FLNodeKind::ifThen:
            return parseIf(result);
        case FLNodeKind::functionName:
        case FLNodeKind::callWord:
            return parseCallStatement(result);
        case FLNodeKind::variable:
        case FLNodeKind::let:
            return parseAssignment(result);
        case FLNodeKind::sharedScope:
        case FLNodeKind::globalScope:
        case FLNodeKind::localScope:
        case FLNodeKind::dim:
            return parseDeclaration(result);
        case FLNodeKind::doLoop:
            return parseDo(result);
        case FLNodeKind::forLoop:
            return parseFor(result);
        case FLNodeKind::whileLoop:
            return parseWhile(result);
        case FLNodeKind::exit:
            return parseExit(result);
        case FLNodeKind::select:
            return parseSelect(result);
        case FLNodeKind::redim:
            return parseRedim(result);
        default:
            return reportError(formulaErrors::statementExpected);
    }
}

bool FLBasicSyntaxParser::expectNewLine() {
    return is(FLNodeKind::endOfLine) || reportError(formulaErrors::newLineExpected);
}

bool FLBasicSyntaxParser::expectBlockEnd(FLNodeKind kind, const char16_t* both, const char16_t* word) {
    return expect(FLNodeKind::end, formulaErrors::blockEndExpected, both) && expectKeyword(kind, word);
}

bool FLBasicSyntaxParser::parseBranch(Node& result, bool singleLine) {
    const LONG start = token_.start;
    if (!parseStatements(result, singleLine)) return false;
    if (!result) {
        result = trueConstant(start);
        return true;
    }
    const LONG end = result->end;
    const LONG resultStart = result->start;
    return build(result, FLNodeKind::sequence, std::move(result), trueConstant(end), resultStart, end);
}

bool FLBasicSyntaxParser::parseCallStatement(Node& result) {
    if (is(FLNodeKind::callWord)) {
        nextToken();
        if (!is(FLNodeKind::functionName)) return reportError(formulaErrors::functionNameExpected);
    }
    return parseCall(result);
}

bool FLBasicSyntaxParser::parseAssignment(Node& result) {
    const LONG start = token_.start;
    if (is(FLNodeKind::let)) nextToken();
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node target = token_.node();
    nextToken();
    FLNodeKind kind = FLNodeKind::assignment;
    if (is(FLNodeKind::openParenthesis)) {
        nextToken();
        Node index;
        if (!requireExpression(index)) return false;
        const LONG targetStart = target->start;
        const LONG targetEnd = token_.end;
        if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing) ||
            !build(target, FLNodeKind::list, std::move(target), std::move(index), targetStart, targetEnd)) {
            return false;
        }
        kind = FLNodeKind::elementAssignment;
    }
    Node value;
    if (!expect(FLNodeKind::equal, formulaErrors::equalsExpected) || !requireExpression(value)) return false;
    const LONG end = value->end;
    return build(result, kind, std::move(target), std::move(value), start, end);
}

bool FLBasicSyntaxParser::parseIf(Node& result) {
    std::vector<Branch> branches;
    Node otherwise;
    const auto parseCondition = [&] {
        Branch& branch = branches.emplace_back();
        branch.start = token_.start;
        nextToken();
        if (!requireExpression(branch.condition)) return false;
        branch.branchStart = token_.start;
        return expectKeyword(FLNodeKind::then, u"Then");
    };
    if (!parseCondition()) return false;

    if (!is(FLNodeKind::endOfLine)) {
        if (!parseBranch(branches.back().statement, true)) return false;
        LONG end = branches.back().statement->end;
        if (is(FLNodeKind::otherwise)) {
            nextToken();
            if (!parseBranch(otherwise, true)) return false;
            end = otherwise->end;
        }
        return buildChain(result, std::move(branches), std::move(otherwise), end);
    }

    nextToken();
    if (!parseBranch(branches.back().statement, false)) return false;
    while (is(FLNodeKind::elseIf)) {
        if (!parseCondition() || !expectNewLine()) return false;
        nextToken();
        if (!parseBranch(branches.back().statement, false)) return false;
    }
    if (is(FLNodeKind::otherwise)) {
        nextToken();
        if (!expectNewLine()) return false;
        nextToken();
        if (!parseBranch(otherwise, false)) return false;
    }
    const LONG end = otherwise ? otherwise->end : branches.back().statement->end;
    return expectBlockEnd(FLNodeKind::ifThen, u"End If", u"If") &&
           buildChain(result, std::move(branches), std::move(otherwise), end);
}

bool FLBasicSyntaxParser::parseLoopCondition(Node& result) {
    const bool isUntil = is(FLNodeKind::until);
    const LONG start = token_.start;
    if (!isUntil && !is(FLNodeKind::whileLoop)) return reportError(formulaErrors::keywordMissing, u"While");
    nextToken();
    if (!requireExpression(result)) return false;
    const LONG end = result->end;
    return !isUntil || build(result, FLNodeKind::logicalNot, std::move(result), nullptr, start, end);
}

bool FLBasicSyntaxParser::parseDo(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node condition;
    Node body;
    const bool testsFirst = !is(FLNodeKind::endOfLine);
    if (testsFirst && (!parseLoopCondition(condition) || !expectNewLine())) return false;
    nextToken();
    if (!parseStatements(body, false)) return false;
    LONG end = token_.end;
    if (!expectKeyword(FLNodeKind::loop, u"Loop")) return false;
    if (testsFirst) {
        return build(result, FLNodeKind::preTestedLoop, std::move(condition), std::move(body), start, end);
    }
    if (!parseLoopCondition(condition)) return false;
    end = condition->end;
    return build(result, FLNodeKind::postTestedLoop, std::move(body), std::move(condition), start, end);
}

bool FLBasicSyntaxParser::parseWhile(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node condition;
    if (!requireExpression(condition) || !expectNewLine()) return false;
    nextToken();
    Node body;
    if (!parseStatements(body, false)) return false;
    const LONG end = token_.end;
    return expectKeyword(FLNodeKind::wend, u"Wend") &&
           build(result, FLNodeKind::whileWend, std::move(condition), std::move(body), start, end);
}

bool FLBasicSyntaxParser::parseFor(Node& result) {
    const LONG start = token_.start;
    nextToken();
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node counter = token_.node();
    const CString name = token_.text;
    nextToken();
    Node first;
    Node last;
    Node step;
    if (!expect(FLNodeKind::equal, formulaErrors::equalsExpected) || !requireBound(first) ||
        !expectKeyword(FLNodeKind::rangeTo, u"To") || !requireBound(last)) {
        return false;
    }
    if (is(FLNodeKind::step)) {
        nextToken();
        if (!requireBound(step)) return false;
    }
    if (!expectNewLine()) return false;
    nextToken();
    Node body;
    if (!parseStatements(body, false)) return false;
    LONG end = token_.end;
    if (!expectKeyword(FLNodeKind::loopNext, u"Next")) return false;
    if (is(FLNodeKind::variable)) {
        if (foldedName(token_.text) != foldedName(name))
            return reportError(formulaErrors::counterNamesDiffer);
        end = token_.end;
        nextToken();
    }
    Node header = forHeader(std::move(counter), std::move(first), std::move(last), std::move(step));
    return build(result, FLNodeKind::forLoop, std::move(header), std::move(body), start, end);
}

bool FLBasicSyntaxParser::parseExit(Node& result) {
    const LONG start = token_.start;
    nextToken();
    FLNodeKind kind = FLNodeKind::exitLoop;
    if (is(FLNodeKind::forLoop)) {
        kind = FLNodeKind::exitFor;
    } else if (is(FLNodeKind::customFunction) && isInCustomFunction()) {
        kind = FLNodeKind::exitFunction;
    } else if (!is(FLNodeKind::doLoop)) {
        return reportError(formulaErrors::keywordMissing, u"Do");
    }
    const LONG end = token_.end;
    nextToken();
    return build(result, kind, nullptr, nullptr, start, end);
}

bool FLBasicSyntaxParser::parseSelect(Node& result) {
    const LONG start = token_.start;
    const LONG selectEnd = token_.end;
    const CString variable = declareHiddenVariable();
    nextToken();
    Node selected;
    if (!expectKeyword(FLNodeKind::caseLabel, u"Case") || !requireExpression(selected) || !expectNewLine()) {
        return false;
    }
    skipBlankLines();

    std::vector<Branch> branches;
    Node otherwise;
    while (is(FLNodeKind::caseLabel)) {
        const LONG caseStart = token_.start;
        nextToken();
        if (is(FLNodeKind::otherwise)) {
            nextToken();
            if (!expectNewLine()) return false;
            nextToken();
            if (!parseBranch(otherwise, false)) return false;
            break;
        }
        Branch& branch = branches.emplace_back();
        branch.start = branches.size() == 1 ? start : caseStart;
        Node labels;
        if (!requireList(labels)) return false;
        branch.condition = caseCondition(variable, start, selectEnd, std::move(selected), std::move(labels));
        if (!expectNewLine()) return false;
        nextToken();
        if (!parseBranch(branch.statement, false)) return false;
        branch.branchStart = branch.statement->start;
    }
    const LONG end = token_.end;
    if (!expectBlockEnd(FLNodeKind::select, u"End Select", u"Select")) return false;
    if (!branches.empty()) return buildChain(result, std::move(branches), std::move(otherwise), end);

    variables_.remove(variable);
    if (!otherwise) otherwise = trueConstant(start);
    return build(result, FLNodeKind::sequence, std::move(selected), std::move(otherwise), start, end);
}

bool FLBasicSyntaxParser::parseAsClause(FLType::Code& type) {
    return expectKeyword(FLNodeKind::as, u"As") && parseType(type, u"String");
}

bool FLBasicSyntaxParser::parseDeclaration(Node& result) {
    const LONG start = token_.start;
    const FLScope scope = is(FLNodeKind::sharedScope)   ? FLScope::shared
                          : is(FLNodeKind::globalScope) ? FLScope::global
                                                        : FLScope::local;
    if (isInCustomFunction() && scope != FLScope::local)
        return reportError(formulaErrors::onlyLocalVariables);
    for (;;) {
        nextToken();
        Node item;
        if (!parseDeclaredItem(item, scope, token_.start)) return false;
        if (!result) {
            result = std::move(item);
        } else {
            const LONG end = item->end;
            if (!build(result, FLNodeKind::sequence, std::move(result), std::move(item), start, end)) {
                return false;
            }
        }
        if (!is(FLNodeKind::list)) return true;
    }
}

bool FLBasicSyntaxParser::parseDeclaredItem(Node& result, FLScope scope, LONG start) {
    if (is(FLNodeKind::variable)) return reportError(formulaErrors::redeclared);
    if (!isNameToken()) return reportError(formulaErrors::variableNameExpected);
    const CString name = token_.text;
    LONG end = token_.end;
    nextToken();
    bool isArray = false;
    Node size;
    if (is(FLNodeKind::openParenthesis)) {
        isArray = true;
        nextToken();
        if (!parseExpression(size)) return false;
        end = token_.end;
        if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing)) return false;
        if (size && !is(FLNodeKind::as)) return reportError(formulaErrors::asClauseRequired);
    }
    FLType::Code type = FLType::noValue;
    if (is(FLNodeKind::as)) {
        end = token_.end;
        if (!parseAsClause(type)) return false;
    }
    if (isArray) type = FLType::toArrayType(type);
    variables_.add(name, type, scope);
    result = FLParseNode::variableDeclaration(name, type, scope, start, end);
    return !size || build(result, FLNodeKind::redimPreserve, std::move(result), std::move(size), start, end);
}

bool FLBasicSyntaxParser::parseRedim(Node& result) {
    const LONG start = token_.start;
    nextToken();
    FLNodeKind kind = FLNodeKind::redim;
    if (is(FLNodeKind::redimPreserve)) {
        kind = FLNodeKind::redimPreserve;
        nextToken();
    }
    for (LONG itemStart = start;; itemStart = token_.start) {
        if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
        Node variable = token_.node();
        nextToken();
        Node size;
        if (!expect(FLNodeKind::openParenthesis, formulaErrors::openParenthesisExpected) ||
            !requireExpression(size)) {
            return false;
        }
        const LONG end = token_.end;
        Node item;
        if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing) ||
            !build(item, kind, std::move(variable), std::move(size), itemStart, end)) {
            return false;
        }
        if (!result) {
            result = std::move(item);
        } else if (!build(result, FLNodeKind::sequence, std::move(result), std::move(item), start, end)) {
            return false;
        }
        if (!is(FLNodeKind::list)) return true;
        nextToken();
    }
}

bool FLBasicSyntaxParser::parseCustomFunction(Node& result) {
    skipBlankLines();
    const LONG start = token_.start;
    if (!expectKeyword(FLNodeKind::customFunction, u"Function")) return false;
    if (!is(FLNodeKind::variable) || foldedName(token_.text) != foldedName(resultName_)) {
        return reportError(formulaErrors::customFunctionNameExpected, resultName_);
    }
    nextToken();
    Node parameters;
    if (is(FLNodeKind::openParenthesis)) {
        nextToken();
        if (!is(FLNodeKind::closeParenthesis) && !parseParameters(parameters)) return false;
        if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing)) return false;
    }
    if (is(FLNodeKind::as)) {
        FLType::Code type = FLType::noValue;
        if (!parseAsClause(type)) return false;
        variables_.setType(resultName_, type);
    }
    if (!expectNewLine()) return false;
    nextToken();
    Node body;
    if (!parseStatements(body, false)) return false;
    const LONG end = token_.end;
    if (!expectBlockEnd(FLNodeKind::customFunction, u"End Function", u"Function")) return false;
    skipSeparators();
    return build(result, FLNodeKind::customFunction, std::move(parameters), std::move(body), start, end);
}

bool FLBasicSyntaxParser::parseParameter(Node& result, bool& optional) {
    const LONG start = token_.start;
    if (is(FLNodeKind::optionalParameter)) {
        optional = true;
        nextToken();
    } else if (optional) {
        return reportError(formulaErrors::keywordMissing, u"Optional");
    }
    if (is(FLNodeKind::variable)) return reportError(formulaErrors::redeclared);
    if (!isNameToken()) return reportError(formulaErrors::variableNameExpected);
    const CString name = token_.text;
    nextToken();
    bool isArray = false;
    if (is(FLNodeKind::openParenthesis)) {
        isArray = true;
        nextToken();
        if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing)) return false;
    }
    FLType::Code type = FLType::noValue;
    const LONG end = token_.end;
    if (!parseAsClause(type)) return false;
    if (isArray) type = FLType::toArrayType(type);
    variables_.add(name, type, FLScope::local);
    result = FLParseNode::variableDeclaration(name, type, FLScope::local, start, end);
    if (!optional) return true;
    Node value;
    if (!expect(FLNodeKind::equal, formulaErrors::equalsExpected) || !requireExpression(value)) return false;
    const LONG valueEnd = value->end;
    return build(result, FLNodeKind::optionalParameter, std::move(result), std::move(value), start, valueEnd);
}

bool FLBasicSyntaxParser::parsePostfix(Node& result) {
    return parsePrimary(result) &&
           parseSubscripts(result, FLNodeKind::openParenthesis, FLNodeKind::closeParenthesis,
                           formulaErrors::closeParenthesisMissing);
}

bool FLBasicSyntaxParser::parsePrimary(Node& result) {
    result.reset();
    if (takeLiteral(result)) return true;
    switch (token_.kind) {
        case FLNodeKind::openParenthesis:
            return parseParenthesis(result);
        case FLNodeKind::variable:
            result = token_.node();
            nextToken();
            return true;
        case FLNodeKind::functionName:
            return parseCall(result);
        default:
            return true;
    }
}

bool FLBasicSyntaxParser::parseParenthesis(Node& result) {
    const LONG start = token_.start;
    nextToken();
    if (!requireExpression(result)) return false;
    result->start = start;
    result->end = token_.end;
    return expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing);
}

}  // namespace varnock
