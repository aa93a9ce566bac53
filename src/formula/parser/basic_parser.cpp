/*
 * Turns the text of a Basic formula or custom function into a parse tree by recursive descent.
 * parse() declares the result variable, parses the whole text and appends that variable, so that
 * its value becomes the value of the formula. parseStatement() chooses a method by the current
 * token, and the methods for blocks call parseStatements() for their bodies and then check the
 * closing words themselves. Methods start at the first token of their construct and leave the
 * token behind it as the current one. They return false after an error, and parse() returns the
 * first one.
 */
#include "formula/parser/basic_parser.h"

#include "fields/definitions/formula_field_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLBasicSyntaxParser, FLSyntaxParser)

namespace {

// Tells the shared base parser how this syntax is written. For example, parsePostfix() compares
// the token with `openSubscript`, so a(1) is a subscript here if a is a variable.
constexpr FLSpelling spelling{.separator = FLNodeKind::colon,
                              .assignment = FLNodeKind::equal,
                              .assignmentMissing = formulaErrors::equalsExpected,
                              .openSubscript = FLNodeKind::openParenthesis,
                              .openSubscriptMissing = formulaErrors::openParenthesisExpected,
                              .closeSubscript = FLNodeKind::closeParenthesis,
                              .closeSubscriptMissing = formulaErrors::closeParenthesisMissing,
                              .capitalizesKeywords = true,
                              .typeExample = u"String"};

}  // namespace

FLBasicSyntaxParser::FLBasicSyntaxParser(FLFormulaInterface& environment)
    : FLSyntaxParser(environment, spelling) {}

ErrorNumber FLBasicSyntaxParser::parse(const RDFormulaFieldDefinitionBase& formula, Node& result) {
    result.reset();
    const bool isFunction = formula.getKind() == FieldKind::customFunction;
    // A custom function returns its value through a variable with its own name, a formula through
    // one called Formula.
    resultName_ = isFunction ? formula.storedName() : CString(u"Formula");
    variables_.clear();
    variables_.add(resultName_, FLType::noValue, FLScope::local);
    begin(formula.text(), &formula);
    // parseCustomFunction() skips leading blank lines itself, but it doesn't accept colons there.
    if (!isFunction) skipSeparators();
    const bool parsed = isFunction ? parseCustomFunction(result) : parseBody(result);
    // Looked up only after parsing, because the As clause of a custom function sets the type on
    // the way.
    const DeclaredVariables::Variable* resultVariable = variables_.find(resultName_);
    const FLType::Code resultType = resultVariable ? resultVariable->type : FLType::noValue;
    if (finish(parsed) || !result) return firstError_;

    // Copied first, because `result` itself is moved into the new node.
    const LONG start = result->start;
    const LONG end = result->end;
    // The extra declaration stands at the end of the text with no length. As the last item of the
    // sequence it reads the result variable after all statements have run.
    Node value = FLParseNode::variableDeclaration(resultName_, resultType, FLScope::local, end, end);
    if (build(result, FLNodeKind::sequence, std::move(result), std::move(value), start, end)) {
        result->type = FLType::noValue;
    }
    return firstError_;
}

bool FLBasicSyntaxParser::parseStatement(Node& result) {
    result.reset();
    // Stays alive while the statement is parsed, so blocks inside it count as deeper levels. The
    // parse fails when no further level is allowed.
    const Nesting nesting(*this);
    if (!nesting) return false;
    switch (token_.kind) {
        // These tokens end a statement or a block. They give an empty statement and stay current,
        // so that the caller, such as parseIf() at "Else", can check which one it is.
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
            return parseExitStatement(result);
        case FLNodeKind::select:
            return parseSelect(result);
        case FLNodeKind::redim:
            return parseRedim(result);
        default:
            return reportError(formulaErrors::statementExpected);
    }
}

// Only checks the newline and doesn't skip it. Callers call nextToken() afterwards to reach the
// next line.
bool FLBasicSyntaxParser::expectNewLine() {
    return is(FLNodeKind::endOfLine) || reportError(formulaErrors::newLineExpected);
}

// If "End" is missing, the message shows both words. If another word follows "End", it shows only
// the second one.
bool FLBasicSyntaxParser::expectBlockEnd(FLNodeKind kind, const char16_t* both, const char16_t* word) {
    return expect(FLNodeKind::end, formulaErrors::blockEndExpected, both) &&
           expect(kind, formulaErrors::keywordMissing, word);
}

bool FLBasicSyntaxParser::parseBranch(Node& result, bool singleLine) {
    const LONG start = token_.start;
    if (!parseStatements(result, singleLine)) return false;
    if (!result) {
        // An empty branch has no node to take a position from, so the constant gets the place
        // where the branch would have begun.
        result = trueConstant(start);
        return true;
    }
    const LONG end = result->end;
    const LONG resultStart = result->start;
    return build(result, FLNodeKind::sequence, std::move(result), trueConstant(end), resultStart, end);
}

// Accepts a function's name with or without the word Call, but after Call nothing other than a
// function's name.
bool FLBasicSyntaxParser::parseCallStatement(Node& result) {
    if (is(FLNodeKind::callWord)) {
        nextToken();
        if (!is(FLNodeKind::functionName)) return reportError(formulaErrors::functionNameExpected);
    }
    return parseCall(result);
}

// Builds one of two shapes: x = 5 becomes an assignment of 5 to x, and x(2) = 5 an
// elementAssignment whose left side is a list of x and 2.
bool FLBasicSyntaxParser::parseAssignment(Node& result) {
    const LONG start = token_.start;
    if (is(FLNodeKind::let)) nextToken();
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node target = token_.node();
    nextToken();
    FLNodeKind kind = FLNodeKind::assignment;
    if (is(FLNodeKind::openParenthesis)) {
        // The start is saved before `target` is moved into the list, and parseIndex() supplies the
        // end.
        const LONG targetStart = target->start;
        Node index;
        LONG targetEnd = 0;
        if (!parseIndex(index, targetEnd) ||
            !build(target, FLNodeKind::list, std::move(target), std::move(index), targetStart, targetEnd)) {
            return false;
        }
        kind = FLNodeKind::elementAssignment;
    }
    Node value;
    if (!parseAssignedValue(value)) return false;
    const LONG end = value->end;
    return build(result, kind, std::move(target), std::move(value), start, end);
}

bool FLBasicSyntaxParser::parseIf(Node& result) {
    std::vector<Branch> branches;
    Node otherwise;
    // Used for both If and ElseIf, with that word as the current token. It adds the branch itself,
    // so `branches.back()` is always the one whose statements are parsed next.
    const auto parseCondition = [&] {
        Branch& branch = branches.emplace_back();
        branch.start = token_.start;
        nextToken();
        if (!requireExpression(branch.condition)) return false;
        branch.branchStart = token_.start;
        return expectKeyword(FLNodeKind::then, u"then");
    };
    if (!parseCondition()) return false;

    // Text after Then on the same line means the short form, which has no End If. In If a Then If
    // b Then x = 1 Else x = 2, the inner call sees Else first, so it belongs to the inner If.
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
    if (!parseBranch(branches.back().statement)) return false;
    while (is(FLNodeKind::elseIf)) {
        // The condition must end its line here, because the short form is possible only after the
        // first Then.
        if (!parseCondition() || !expectNewLine()) return false;
        nextToken();
        if (!parseBranch(branches.back().statement)) return false;
    }
    if (is(FLNodeKind::otherwise)) {
        nextToken();
        if (!expectNewLine()) return false;
        nextToken();
        if (!parseBranch(otherwise)) return false;
    }
    // The range ends with the last branch and leaves out End If. parseBranch() has filled each
    // statement, if only with True, so the pointers can't be null.
    const LONG end = otherwise ? otherwise->end : branches.back().statement->end;
    return expectBlockEnd(FLNodeKind::ifThen, u"End If", u"If") &&
           buildChain(result, std::move(branches), std::move(otherwise), end);
}

// "Until x > 5" becomes not (x > 5), so both loop kinds need to know only conditions for going on.
// The negation's range includes the word Until.
bool FLBasicSyntaxParser::parseLoopCondition(Node& result) {
    const bool isUntil = is(FLNodeKind::until);
    const LONG start = token_.start;
    if (!isUntil && !is(FLNodeKind::whileLoop)) return reportMissingKeyword(u"while");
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
    // Anything after Do on its line must be a condition, which is then tested before the body.
    const bool testsFirst = !is(FLNodeKind::endOfLine);
    if (testsFirst && (!parseLoopCondition(condition) || !expectNewLine())) return false;
    // The current token is the newline in both cases, either checked above or found directly after
    // Do.
    nextToken();
    if (!parseStatements(body)) return false;
    LONG end = token_.end;
    if (!expectKeyword(FLNodeKind::loop, u"loop")) return false;
    if (testsFirst) {
        return build(result, FLNodeKind::preTestedLoop, std::move(condition), std::move(body), start, end);
    }
    // A loop without a condition at the top must have one here, so a bare Do and Loop is an error.
    if (!parseLoopCondition(condition)) return false;
    end = condition->end;
    // The children are in the order of execution: the body comes first here, but the condition in
    // a pre-tested loop.
    return build(result, FLNodeKind::postTestedLoop, std::move(body), std::move(condition), start, end);
}

bool FLBasicSyntaxParser::parseWhile(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node condition;
    if (!requireExpression(condition) || !expectNewLine()) return false;
    nextToken();
    Node body;
    if (!parseStatements(body)) return false;
    // Read before expectKeyword() moves on, so that the range includes Wend.
    const LONG end = token_.end;
    return expectKeyword(FLNodeKind::wend, u"wend") &&
           build(result, FLNodeKind::whileWend, std::move(condition), std::move(body), start, end);
}

bool FLBasicSyntaxParser::parseFor(Node& result) {
    const LONG start = token_.start;
    nextToken();
    // Kept now, because parseForHeader() moves past the counter, and its name is compared again
    // after Next.
    const CString counter = token_.text;
    Node header;
    if (!parseForHeader(header) || !expectNewLine()) return false;
    nextToken();
    Node body;
    if (!parseStatements(body)) return false;
    LONG end = token_.end;
    if (!expectKeyword(FLNodeKind::loopNext, u"next")) return false;
    // The name after Next is optional, but a different one is an error. This catches nested loops
    // that are closed in the wrong order.
    if (is(FLNodeKind::variable)) {
        if (foldedName(token_.text) != foldedName(counter)) {
            return reportError(formulaErrors::counterNamesDiffer);
        }
        end = token_.end;
        nextToken();
    }
    return build(result, FLNodeKind::forLoop, std::move(header), std::move(body), start, end);
}

bool FLBasicSyntaxParser::parseExitStatement(Node& result) {
    static constexpr Exit fromDo{FLNodeKind::doLoop, FLNodeKind::exitLoop, u"do"};
    static constexpr Exit fromFor{FLNodeKind::forLoop, FLNodeKind::exitFor, u"for"};
    static constexpr Exit fromFunction{FLNodeKind::customFunction, FLNodeKind::exitFunction, u"function"};
    // Exit Function is accepted only in a custom function. A formula can leave only Do and For
    // loops.
    return isInCustomFunction() ? parseExit(result, {fromDo, fromFor, fromFunction})
                                : parseExit(result, {fromDo, fromFor});
}

bool FLBasicSyntaxParser::parseSelect(Node& result) {
    Selection selection = beginSelect();
    if (!expectKeyword(FLNodeKind::caseLabel, u"case") || !requireExpression(selection.value) ||
        !expectNewLine()) {
        return false;
    }
    skipBlankLines();
    while (is(FLNodeKind::caseLabel)) {
        const LONG caseStart = token_.start;
        nextToken();
        const bool isElse = is(FLNodeKind::otherwise);
        if (isElse) nextToken();
        // Case Else has no labels. For other cases parseCaseLabels() adds the branch that is read
        // below with back().
        if ((!isElse && !parseCaseLabels(selection, caseStart)) || !expectNewLine()) return false;
        nextToken();
        if (isElse) {
            if (!parseBranch(selection.otherwise)) return false;
            // Case Else must be the last case, since only End Select is accepted after it.
            break;
        }
        Branch& branch = selection.branches.back();
        if (!parseBranch(branch.statement)) return false;
        // The statement is never null here, because parseBranch() puts True into an empty one.
        branch.branchStart = branch.statement->start;
    }
    // The two words are checked one by one rather than with expectBlockEnd(), because the end of
    // the second word is needed between the checks.
    if (!expect(FLNodeKind::end, formulaErrors::blockEndExpected, u"End Select")) return false;
    const LONG end = token_.end;
    return expectKeyword(FLNodeKind::select, u"select") && buildSelect(result, std::move(selection), end);
}

bool FLBasicSyntaxParser::parseAsClause(FLType::Code& type) {
    return expectKeyword(FLNodeKind::as, u"as") && parseType(type);
}

bool FLBasicSyntaxParser::parseDeclaration(Node& result) {
    const LONG start = token_.start;
    // Dim and Local both give local scope, the only one allowed in a custom function.
    const FLScope scope = is(FLNodeKind::sharedScope)   ? FLScope::shared
                          : is(FLNodeKind::globalScope) ? FLScope::global
                                                        : FLScope::local;
    if (isInCustomFunction() && scope != FLScope::local)
        return reportError(formulaErrors::onlyLocalVariables);
    // nextToken() skips the scope word in the first round and a comma in later ones. For an array
    // with a size, the first item's range starts at the scope word, and those of later items at
    // their own names.
    for (bool isFirst = true;; isFirst = false) {
        nextToken();
        Node item;
        if (!parseDeclaredItem(item, scope, isFirst ? start : token_.start)) return false;
        if (!addStatement(result, std::move(item))) return false;
        if (!is(FLNodeKind::list)) return true;
    }
}

bool FLBasicSyntaxParser::parseDeclaredItem(Node& result, FLScope scope, LONG sizeStart) {
    const LONG start = token_.start;
    if (!requireNewName(formulaErrors::redeclared)) return false;
    const CString name = token_.text;
    LONG end = token_.end;
    nextToken();
    bool isArray = false;
    Node size;
    if (is(FLNodeKind::openParenthesis)) {
        isArray = true;
        nextToken();
        // The size may be missing, as in a(), and `size` is then null. Only an array with a size
        // must have an As clause.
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
    // The name is added after the size was parsed, so the size expression is read before the
    // variable exists.
    variables_.add(name, type, scope);
    result = FLParseNode::variableDeclaration(name, type, scope, start, end);
    // Dim a(3) As Number gives a redimPreserve node with the declaration on the left and 3 on the
    // right. Without a size the declaration stands alone.
    return !size ||
           build(result, FLNodeKind::redimPreserve, std::move(result), std::move(size), sizeStart, end);
}

bool FLBasicSyntaxParser::parseRedim(Node& result) {
    LONG start = token_.start;
    const FLNodeKind kind = takeRedim();
    // The first item starts at the Redim word. The later ones start at their names, because the
    // update runs after the comma has been skipped.
    for (;; start = token_.start) {
        Node item;
        if (!parseRedimItem(item, kind, start) || !addStatement(result, std::move(item))) return false;
        if (!is(FLNodeKind::list)) return true;
        nextToken();
    }
}

bool FLBasicSyntaxParser::parseCustomFunction(Node& result) {
    skipBlankLines();
    const LONG start = token_.start;
    if (!expectKeyword(FLNodeKind::customFunction, u"function")) return false;
    // The name in the text must match the stored one, since parse() has declared the result
    // variable under that name.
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
        // Set before the body is parsed, so that the statements in it already find the declared
        // type.
        variables_.setType(resultName_, type);
    }
    if (!expectNewLine()) return false;
    nextToken();
    Node body;
    if (!parseStatements(body)) return false;
    const LONG end = token_.end;
    if (!expectBlockEnd(FLNodeKind::customFunction, u"End Function", u"Function")) return false;
    // Blank lines, remarks and colons may follow End Function.
    skipSeparators();
    return build(result, FLNodeKind::customFunction, std::move(parameters), std::move(body), start, end);
}

// An array parameter has empty parentheses, as in a() As Number. Unlike in Dim, the As clause is
// required for each parameter.
bool FLBasicSyntaxParser::parseParameter(Node& result) {
    const LONG start = token_.start;
    if (!requireNewName(formulaErrors::redeclared)) return false;
    const CString name = token_.text;
    nextToken();
    const bool isArray = is(FLNodeKind::openParenthesis);
    if (isArray) {
        nextToken();
        if (!expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing)) return false;
    }
    FLType::Code type = FLType::noValue;
    const LONG end = token_.end;
    if (!parseAsClause(type)) return false;
    if (isArray) type = FLType::toArrayType(type);
    variables_.add(name, type, FLScope::local);
    result = FLParseNode::variableDeclaration(name, type, FLScope::local, start, end);
    return true;
}

// Returns true with a null result if no operand starts here, and leaves the token alone. Callers
// decide whether a missing value is an error, so an empty argument list can use the same path.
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
    // Parentheses get no node of their own; the inner node's range is widened to include them. The
    // caller sees a plain operand, which is why (a = b) = c is accepted although a = b = c is not.
    result->start = start;
    result->end = token_.end;
    return expect(FLNodeKind::closeParenthesis, formulaErrors::closeParenthesisMissing);
}

}  // namespace varnock
