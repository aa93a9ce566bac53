/*
 * Turns the text of a formula into a tree of nodes by recursive descent. parse() loads the text,
 * picks the grammar for a custom function or an ordinary body, and the overrides for statements,
 * primaries and parameters fill in what the shared base parser leaves to each syntax. The methods
 * share the lookahead `token_`: each starts on the first token of its construct and, on success,
 * leaves the token after it. They return false once an error is reported, and true with an empty
 * result if a construct is simply absent. Callers that can't accept absence use the `require...`
 * helpers.
 */
#include "formula/parser/varnock_parser.h"

#include "fields/definitions/formula_field_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLVarnockSyntaxParser, FLSyntaxParser)

namespace {

// Square brackets serve both subscripts and array literals. Position decides between them:
// parseVariable() takes a bracket right after a variable as a subscript, whereas parsePrimary()
// takes one at the start of an operand as an array literal.
constexpr FLSpelling varnockSpelling{.separator = FLNodeKind::sequence,
                                     .assignment = FLNodeKind::assignment,
                                     .assignmentMissing = formulaErrors::assignmentExpected,
                                     .openSubscript = FLNodeKind::openBracket,
                                     .openSubscriptMissing = formulaErrors::openBracketExpected,
                                     .closeSubscript = FLNodeKind::closeBracket,
                                     .closeSubscriptMissing = formulaErrors::closeBracketMissing,
                                     .capitalizesKeywords = false,
                                     .typeExample = u"numberVar"};

}  // namespace

FLVarnockSyntaxParser::FLVarnockSyntaxParser(FLFormulaInterface& environment)
    : FLSyntaxParser(environment, varnockSpelling) {}

ErrorNumber FLVarnockSyntaxParser::parse(const RDFormulaFieldDefinitionBase& formula, Node& result) {
    result.reset();
    // This must come before the grammar methods run, because they look at `token_` at once.
    begin(formula.text(), &formula);
    return finish(isInCustomFunction() ? parseCustomFunction(result) : parseBody(result));
}

// Only loops and `exit` are handled here. `if`, `select`, assignments and declarations are
// primaries, so they can also be operands inside a larger expression.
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
            // Each entry pairs the loop keyword after `exit` with the kind of node to make and the
            // word's spelling.
            return parseExit(result, {{FLNodeKind::whileLoop, FLNodeKind::exitLoop, u"while"},
                                      {FLNodeKind::forLoop, FLNodeKind::exitFor, u"for"}});
        default:
            return parseExpression(result);
    }
}

// Success with an empty result means that no operand starts at this token, since
// parseDeclaration() at the end accepts that case without an error.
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
        case FLNodeKind::redim: {
            // The start is saved before takeRedim(), which consumes the keyword and yields the
            // node kind.
            const LONG start = token_.start;
            const FLNodeKind kind = takeRedim();
            return parseRedimItem(result, kind, start);
        }
        default:
            return parseDeclaration(result);
    }
}

// Parentheses hold whole statements rather than one expression, so a loop or several separated
// statements can stand where an operand is expected. No node is made for the parentheses
// themselves.
bool FLVarnockSyntaxParser::parseParenthesis(Node& result) {
    const LONG start = token_.start;
    nextToken();
    if (!parseStatements(result)) return false;
    if (!is(FLNodeKind::closeParenthesis)) return reportError(formulaErrors::closeParenthesisMissing);
    // Empty parentheses leave no node to adjust. Otherwise the inner node's range is widened, so
    // that it covers both parentheses.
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
    // The end is read while the closing bracket is still the current token. The elements go into
    // the left child, where isConstantExpression() looks for them.
    const LONG end = token_.end;
    nextToken();
    return build(result, FLNodeKind::arrayLiteral, std::move(elements), nullptr, start, end);
}

// Three tokens decide the shape. With variable x, a plain x stays a variable node, x[1] becomes
// variableSubscript(x, 1), and assigning 5 to x[1] becomes elementAssignment(list(x, 1), 5).
// Assigning 5 to x itself gives assignment(x, 5).
bool FLVarnockSyntaxParser::parseVariable(Node& result) {
    Node target = token_.node();
    const LONG start = target->start;
    nextToken();
    bool isElement = false;
    if (is(FLNodeKind::openBracket)) {
        Node index;
        LONG end = 0;
        if (!parseIndex(index, end)) return false;
        // The token after the subscript must be known before the node is built, because an element
        // that is written is stored as a `list` pair and one that is read as a
        // `variableSubscript`.
        isElement = is(FLNodeKind::assignment);
        const FLNodeKind kind = isElement ? FLNodeKind::list : FLNodeKind::variableSubscript;
        if (!build(target, kind, std::move(target), std::move(index), start, end)) return false;
    }
    if (!is(FLNodeKind::assignment)) {
        result = std::move(target);
        return true;
    }
    Node value;
    if (!parseAssignedValue(value)) return false;
    // The end is copied before `value` is moved into the new node.
    const LONG end = value->end;
    return build(result, isElement ? FLNodeKind::elementAssignment : FLNodeKind::assignment,
                 std::move(target), std::move(value), start, end);
}

// Collects all conditions and statements first and lets buildChain() make the nodes. For "if a
// then b else if c then d else e", the loop runs twice and gives the branches (a, b) and (c, d),
// and then e is parsed as `otherwise`.
bool FLVarnockSyntaxParser::parseIf(Node& result) {
    std::vector<Branch> branches;
    Node otherwise;
    LONG end = 0;
    // Parses "else if" in the same loop, because long chains would be too deep for recursion.
    while (is(FLNodeKind::ifThen)) {
        // The reference is valid until the next emplace_back(). An `if` nested in the statement
        // can't disturb it, because that call has its own vector.
        Branch& branch = branches.emplace_back();
        branch.start = token_.start;
        nextToken();
        if (!requireExpression(branch.condition)) return false;
        branch.branchStart = token_.start;
        if (!expectKeyword(FLNodeKind::then, u"then") || !requireStatement(branch.statement)) return false;
        end = branch.statement->end;
        // Without an `else` the chain is complete, and it ends where the last statement ends.
        if (!is(FLNodeKind::otherwise)) return buildChain(result, std::move(branches), nullptr, end);
        nextToken();
    }
    if (!requireStatement(otherwise)) return false;
    end = otherwise->end;
    return buildChain(result, std::move(branches), std::move(otherwise), end);
}

bool FLVarnockSyntaxParser::parseSelect(Node& result) {
    Selection selection = beginSelect();
    if (!requireExpression(selection.value)) return false;
    // Shared by the cases and the default: both need a colon and then exactly one statement, so
    // several statements have to be put in parentheses.
    const auto parseChosen = [this](Node& statement) {
        return expect(FLNodeKind::colon, formulaErrors::colonExpected) && requireStatement(statement);
    };
    while (is(FLNodeKind::caseLabel)) {
        const LONG caseStart = token_.start;
        nextToken();
        if (!parseCaseLabels(selection, caseStart)) return false;
        // parseCaseLabels() has added the branch for these labels, and the statement belongs to
        // that last one.
        Branch& branch = selection.branches.back();
        if (!parseChosen(branch.statement)) return false;
        branch.branchStart = branch.statement->start;
    }
    // The default is optional and must come last, because no more case labels are read after it.
    if (is(FLNodeKind::defaultLabel)) {
        nextToken();
        if (!parseChosen(selection.otherwise)) return false;
    }
    return buildSelect(result, std::move(selection), token_.end);
}

// The condition is the left child and the body the right one, in the order in which they run.
// parseDo() has them the other way round for the same reason.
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
    // The `while` keyword here closes the loop. The same token at the start of a statement would
    // open one in parseStatement().
    if (!requireStatement(body) || !expectKeyword(FLNodeKind::whileLoop, u"while") ||
        !requireExpression(condition)) {
        return false;
    }
    return build(result, FLNodeKind::postTestedLoop, std::move(body), std::move(condition), start,
                 token_.end);
}

// The header becomes the left child and the body the right one.
bool FLVarnockSyntaxParser::parseFor(Node& result) {
    const LONG start = token_.start;
    nextToken();
    Node header;
    Node body;
    if (!parseForHeader(header) || !expectKeyword(FLNodeKind::doLoop, u"do") || !requireStatement(body)) {
        return false;
    }
    return build(result, FLNodeKind::forLoop, std::move(header), std::move(body), start, token_.end);
}

// Also the last resort of parsePrimary(), so it has to tell "no declaration here" from a faulty
// one. A scope or type keyword commits it to a declaration, and from then on a missing part is an
// error.
bool FLVarnockSyntaxParser::parseDeclaration(Node& result) {
    const LONG start = token_.start;
    FLScope scope = isInCustomFunction() ? FLScope::local : FLScope::global;
    // Relies on the three scope kinds being adjacent and in the same order as `FLScope`:
    // `localScope` is 17 and `sharedScope` is 15, so the difference of 2 gives `FLScope::local`.
    const bool hasScope = token_.kind >= FLNodeKind::sharedScope && token_.kind <= FLNodeKind::localScope;
    if (hasScope) {
        scope =
            static_cast<FLScope>(static_cast<LONG>(token_.kind) - static_cast<LONG>(FLNodeKind::sharedScope));
        if (isInCustomFunction() && scope != FLScope::local) {
            return reportError(formulaErrors::onlyLocalVariables);
        }
        nextToken();
    } else if (token_.kind < FLNodeKind::numberType || token_.kind > FLNodeKind::stringType) {
        // Neither a scope nor a type from `numberType` to `stringType`: succeeds with an empty
        // result and consumes nothing.
        return true;
    }
    FLType::Code type = FLType::none;
    if (!parseType(type)) return false;
    // A known variable may be declared again, but only with the same type.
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
    Node value;
    if (!parseAssignedValue(value)) return false;
    const LONG end = value->end;
    return build(result, FLNodeKind::assignment, std::move(declaration), std::move(value), start, end);
}

// The parameters are the left child, which stays empty for a function without any, and the body is
// the right child.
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
        !parseStatements(body)) {
        return false;
    }
    // parseStatements() can succeed without finding a statement, so this check must precede the
    // access to `body->end`.
    if (!body) return reportError(formulaErrors::valueExpected);
    const LONG end = body->end;
    return build(result, FLNodeKind::customFunction, std::move(parameters), std::move(body), start, end);
}

// Stricter than parseDeclaration(): the name has to be new, there is no scope keyword, and no
// value can be assigned. Parameters are local.
bool FLVarnockSyntaxParser::parseParameter(Node& result) {
    FLType::Code type = FLType::none;
    const LONG start = token_.start;
    if (!parseType(type) || !requireNewName(formulaErrors::redeclaredWithOtherType)) return false;
    result = declareVariable(type, FLScope::local, start);
    return true;
}

}  // namespace varnock
