/*
 * Holds the grammar steps that both syntaxes share and builds the parse tree from tokens. The
 * functions test the current token, copy what they need from it and then call `nextToken`, which
 * replaces it. A false result means that an error is already reported, so callers just pass it on.
 * Differences between the syntaxes come from `spelling_` and the virtual parse functions.
 * Declarations add names to `variables_`, which `finish` clears. A select statement needs
 * `beginSelect`, then `parseCaseLabels` for each case, then `buildSelect`.
 */
#include "formula/parser/syntax_parser.h"

#include <string>

#include "fields/definitions/formula_field_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLSyntaxParser, FLLexer)

FLParseNode::Ptr FLToken::node() const {
    FLParseNode::Ptr node;
    // A token with a value becomes a constant, which carries the value instead of the token's
    // text. The properties after this branch are copied for both sorts of node.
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

// `left` and `right` are taken by value, so a caller may move `result` itself into `left`: it is
// emptied before the new node is assigned. The node is stored even if it is too high, so only the
// return value tells of the failure.
bool FLSyntaxParser::build(Node& result, FLNodeKind kind, Node left, Node right, LONG start, LONG end) {
    result = FLParseNode::operation(kind, std::move(left), std::move(right), start, end);
    return result->height <= maxHeight || reportError(formulaErrors::tooComplex);
}

bool FLSyntaxParser::expect(FLNodeKind kind, ErrorNumber error, const char16_t* word) {
    if (!is(kind)) return reportError(error, word);
    nextToken();
    return true;
}

bool FLSyntaxParser::reportMissingKeyword(const char16_t* word) {
    CString text = word;
    // Works only for a first letter from a to z: for `loop`, 108 - 97 + 65 gives 76, which is `L`.
    if (spelling_.capitalizesKeywords) text.setAt(0, static_cast<char16_t>(word[0] - u'a' + u'A'));
    return reportError(formulaErrors::keywordMissing, text);
}

ErrorNumber FLSyntaxParser::finish(bool parsed) {
    // The names must not stay declared for the next formula that this parser reads.
    variables_.clear();
    // After a failed parse, unread text is normal and not an error of its own.
    if (parsed && !atEnd()) reportRemainingText();
    return firstError_;
}

bool FLSyntaxParser::parseBody(Node& result) {
    if (!is(FLNodeKind::option)) return parseStatements(result);
    if (!parseOptionLoop(result)) return false;
    // A formula may consist of the option alone; the loop limit is then the whole tree. Otherwise
    // it becomes the first item of the statement sequence.
    if (atEnd()) return true;
    if (!is(spelling_.separator) && !is(FLNodeKind::endOfLine)) {
        return reportError(formulaErrors::remainingText);
    }
    nextToken();
    Node statements;
    return parseStatements(statements) && addStatement(result, std::move(statements));
}

bool FLSyntaxParser::parseStatements(Node& result, bool singleLine) {
    if (!parseStatement(result)) return false;
    // With `singleLine`, a line end stops the loop, unless it is the separator itself. The token
    // stays current for the caller.
    while (is(spelling_.separator) || (!singleLine && is(FLNodeKind::endOfLine))) {
        nextToken();
        Node next;
        if (!parseStatement(next) || !addStatement(result, std::move(next))) return false;
    }
    return true;
}

bool FLSyntaxParser::addStatement(Node& result, Node next) {
    // An empty statement, as between two separators in a row, adds no node.
    if (!next) return true;
    if (!result) {
        result = std::move(next);
        return true;
    }
    const LONG start = result->start;
    const LONG end = next->end;
    // The sequence grows to the left: a, b, c becomes ((a, b), c). Each further statement puts the
    // earlier ones a level deeper, so the number of statements counts towards `maxHeight`.
    return build(result, FLNodeKind::sequence, std::move(result), std::move(next), start, end);
}

// The four `require` functions add an error only if the parse succeeded with a null result. If it
// failed, its own error stands.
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

bool FLSyntaxParser::parseAssignedValue(Node& result) {
    return expect(spelling_.assignment, spelling_.assignmentMissing) && requireExpression(result);
}

bool FLSyntaxParser::parseIndex(Node& index, LONG& end) {
    if (!expect(spelling_.openSubscript, spelling_.openSubscriptMissing) || !requireExpression(index)) {
        return false;
    }
    // The end must be read before `expect` skips the bracket.
    end = token_.end;
    return expect(spelling_.closeSubscript, spelling_.closeSubscriptMissing);
}

bool FLSyntaxParser::parseOptionLoop(Node& result) {
    const LONG start = token_.start;
    nextToken();
    if (!expectKeyword(FLNodeKind::loop, u"loop")) return false;
    Node limit;
    // Only a single number token is taken. In `option loop 10 * 2`, the limit is 10 and
    // `parseBody` then refuses the `*`.
    if (is(FLNodeKind::number)) limit = token_.node();
    if (!limit || !limit->toIntegerConstant()) return reportError(formulaErrors::positiveIntegerExpected);
    const LONG end = token_.end;
    nextToken();
    return build(result, FLNodeKind::loopLimit, std::move(limit), nullptr, start, end);
}

FLSyntaxParser::Selection FLSyntaxParser::beginSelect() {
    Selection selection{token_.start, token_.end, u"__selectExprVar", nullptr, {}, nullptr};
    // The counter gives nested select statements different variables, such as `__selectExprVar1`
    // and `__selectExprVar2`, so an inner one can't overwrite the value of an outer one.
    for (const char digit : std::to_string(++hiddenNames_))
        selection.variable += static_cast<char16_t>(digit);
    variables_.add(selection.variable, FLType::noValue, FLScope::local);
    nextToken();
    return selection;
}

// Makes the condition "value in [labels]" for a case. In the first case, the condition also assigns the value
// to the hidden variable `selection.variable`, which the other cases read.
bool FLSyntaxParser::parseCaseLabels(Selection& selection, LONG caseStart) {
    // Only `start` and `condition` are filled here. The caller has to set `branchStart` and
    // `statement` before `buildSelect`.
    Branch& branch = selection.branches.emplace_back();
    const bool isFirst = selection.branches.size() == 1;
    branch.start = isFirst ? selection.start : caseStart;
    Node labels;
    if (!requireList(labels)) return false;

    const LONG start = labels->start;
    const LONG end = labels->end;
    const auto declaration = [&selection](LONG from, LONG to) {
        return FLParseNode::variableDeclaration(selection.variable, FLType::noValue, FLScope::local, from,
                                                to);
    };
    Node value;
    // The first case moves `selection.value` into the tree, so the value is evaluated once and
    // later cases must not touch it.
    if (isFirst) {
        const LONG valueStart = selection.value->start;
        const LONG valueEnd = selection.value->end;
        value = FLParseNode::operation(FLNodeKind::assignment, declaration(valueStart, selection.wordEnd),
                                       std::move(selection.value), valueStart, valueEnd);
    } else {
        value = declaration(start, start);
    }
    const LONG conditionStart = value->start;
    Node array = FLParseNode::operation(FLNodeKind::arrayLiteral, std::move(labels), nullptr, start, end);
    branch.condition =
        FLParseNode::operation(FLNodeKind::in, std::move(value), std::move(array), conditionStart, end);
    return true;
}

bool FLSyntaxParser::buildSelect(Node& result, Selection selection, LONG end) {
    std::vector<Branch>& branches = selection.branches;
    Node otherwise = std::move(selection.otherwise);
    // Without cases, no condition assigns the hidden variable, so it is removed. The value stays
    // in the tree as the first part of a sequence, followed by the default branch or a true
    // constant.
    if (branches.empty()) {
        variables_.remove(selection.variable);
        const LONG start = selection.start;
        if (!otherwise) otherwise = trueConstant(start);
        return build(result, FLNodeKind::sequence, std::move(selection.value), std::move(otherwise), start,
                     end);
    }
    // Must be read before the branches are moved away. Without a default branch, the last case
    // needs a statement that isn't null.
    const LONG lastEnd = otherwise ? otherwise->end : branches.back().statement->end;
    if (!buildChain(result, std::move(branches), std::move(otherwise), lastEnd)) return false;
    // Only the outermost node is extended to the end of the whole statement; the nodes inside end
    // at `lastEnd`.
    result->end = end;
    return true;
}

bool FLSyntaxParser::parseForHeader(Node& result) {
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node counter = token_.node();
    nextToken();
    Node first;
    // The list has two or three parts. A loop over i from 1 to 10 with step 2 gives the counter
    // node (i, 1), then 10, then 2; without a step, the third part is absent.
    std::vector<Node> parts(2);
    if (!expect(spelling_.assignment, spelling_.assignmentMissing) || !requireBound(first) ||
        !expectKeyword(FLNodeKind::rangeTo, u"to") || !requireBound(parts[1])) {
        return false;
    }
    if (is(FLNodeKind::step)) {
        nextToken();
        if (!requireBound(parts.emplace_back())) return false;
    }
    const LONG start = counter->start;
    const LONG end = first->end;
    parts[0] =
        FLParseNode::operation(FLNodeKind::forCounter, std::move(counter), std::move(first), start, end);
    result = makeList(std::move(parts));
    return true;
}

bool FLSyntaxParser::parseExit(Node& result, std::initializer_list<Exit> exits) {
    const LONG start = token_.start;
    nextToken();
    for (const Exit& exit : exits) {
        if (!is(exit.word)) continue;
        const LONG end = token_.end;
        nextToken();
        return build(result, exit.exit, nullptr, nullptr, start, end);
    }
    // `exits` must not be empty, because its first item supplies the word for the error.
    return reportMissingKeyword(exits.begin()->spelling);
}

FLNodeKind FLSyntaxParser::takeRedim() {
    nextToken();
    if (!is(FLNodeKind::redimPreserve)) return FLNodeKind::redim;
    nextToken();
    return FLNodeKind::redimPreserve;
}

bool FLSyntaxParser::parseRedimItem(Node& result, FLNodeKind kind, LONG start) {
    if (!is(FLNodeKind::variable)) return reportError(formulaErrors::variableNameExpected);
    Node variable = token_.node();
    nextToken();
    Node size;
    LONG end = 0;
    // `parseIndex` fills `size` and `end`, so it has to run before `build` uses them.
    return parseIndex(size, end) && build(result, kind, std::move(variable), std::move(size), start, end);
}

FLParseNode::Ptr FLSyntaxParser::trueConstant(LONG at) {
    return FLParseNode::constant(FLValue::boolean(true), at, at);
}

bool FLSyntaxParser::buildChain(Node& result, std::vector<Branch> branches, Node otherwise, LONG end) {
    result = std::move(otherwise);
    // Works from the last branch to the first, so that each finished part becomes the else part of
    // the branch before it. For two branches, (c2, (s2, otherwise)) is made first and then goes
    // into (c1, (s1, ...)).
    while (!branches.empty()) {
        Branch& branch = branches.back();
        Node pair = FLParseNode::operation(FLNodeKind::thenElse, std::move(branch.statement),
                                           std::move(result), branch.branchStart, end);
        result = FLParseNode::operation(FLNodeKind::ifThen, std::move(branch.condition), std::move(pair),
                                        branch.start, end);
        branches.pop_back();
    }
    // One check at the end is enough, since the outermost node is the highest. There must be a
    // branch or an `otherwise`, or `result` would be null here.
    return result->height <= maxHeight || reportError(formulaErrors::tooComplex);
}

bool FLSyntaxParser::requireNewName(ErrorNumber redeclared) {
    if (is(FLNodeKind::variable)) return reportError(redeclared);
    return isNameToken() || reportError(formulaErrors::variableNameExpected);
}

bool FLSyntaxParser::isInCustomFunction() const {
    return formula_ && formula_->getKind() == FieldKind::customFunction;
}

bool FLSyntaxParser::parseType(FLType::Code& type) {
    if (token_.kind < FLNodeKind::numberType || token_.kind > FLNodeKind::stringType) {
        return reportError(formulaErrors::variableTypeMissing, spelling_.typeExample);
    }
    // Relies on the type tokens having the same order as the `FLType` codes: the token two places
    // after `numberType` gives the code two places after `FLType::number`.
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
    // Doesn't check the name, which is the task of `requireNewName`. The token's text and end must
    // be used before `nextToken` replaces them.
    Node declaration = FLParseNode::variableDeclaration(token_.text, type, scope, start, token_.end);
    variables_.add(token_.text, type, scope);
    nextToken();
    return declaration;
}

bool FLSyntaxParser::parseParameters(Node& result) {
    // Limits the number of parameters, because calls with more arguments don't fit on the evaluator's stack.
    constexpr std::size_t maxParameters = 1000;
    std::vector<Node> parameters;
    bool isOptional = false;  // true once a parameter is optional: all after it must be optional as well
    for (;;) {
        // Tested before each parameter, so 1000 are accepted and the 1001st is refused. The loop
        // expects at least one parameter; callers must handle an empty list themselves.
        if (parameters.size() == maxParameters) return reportError(formulaErrors::tooComplex);
        const LONG start = token_.start;
        if (is(FLNodeKind::optionalParameter)) {
            isOptional = true;
            nextToken();
        } else if (isOptional) {
            return reportMissingKeyword(u"optional");
        }
        Node& parameter = parameters.emplace_back();
        if (!parseParameter(parameter)) return false;
        // Moves the start back to include the word "optional", if there is one.
        parameter->start = start;
        if (isOptional) {
            Node value;
            if (!parseAssignedValue(value)) return false;
            const LONG end = value->end;
            if (!build(parameter, FLNodeKind::optionalParameter, std::move(parameter), std::move(value),
                       start, end)) {
                return false;
            }
        }
        if (!is(FLNodeKind::list)) break;
        nextToken();
    }
    result = makeList(std::move(parameters));
    return true;
}

}  // namespace varnock
