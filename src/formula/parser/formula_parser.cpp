/*
 * Sends each formula to the parser for its syntax, and parses a text with a single value straight
 * from the lexer's tokens. For such a text, `begin` must load it before a token is read;
 * `parseValue` then handles a function call and leaves each argument to `parseSimpleValue`. Both
 * functions leave the current token just after what they parsed.
 */
#include "formula/parser/formula_parser.h"

#include "fields/definitions/formula_field_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLValueTextParser, FLLexer)

ErrorNumber FLFormulaParser::parse(const RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& result) {
    return guarded([&]() -> ErrorNumber {
        if (formula.syntax() == QVFormulaSyntax::basic) return basic_.parse(formula, result);
        return first_.parse(formula, result);
    });
}

ErrorNumber FLValueTextParser::parse(const CString& text, FLParseNode::Ptr& result) {
    return guarded([&]() -> ErrorNumber {
        begin(text, nullptr);
        if (atEnd()) return firstError_;
        // `result` is already set when text remains, as in `1 2`, so callers must check the
        // returned error.
        if (parseValue(result) && !atEnd()) reportRemainingText();
        return firstError_;
    });
}

bool FLValueTextParser::parseValue(FLParseNode::Ptr& result) {
    if (!is(FLNodeKind::functionName)) return parseSimpleValue(result);
    const LONG start = token_.start;
    // Without parentheses, the call ends with the name and has no arguments.
    LONG end = token_.end;
    FLParseNode::Ptr name = token_.node();
    std::vector<FLParseNode::Ptr> arguments;
    nextToken();
    if (is(FLNodeKind::openParenthesis)) {
        nextToken();
        if (!is(FLNodeKind::closeParenthesis)) {
            // Arguments can't be calls themselves: a function name here reports `valueExpected`.
            if (!parseSimpleValue(arguments.emplace_back())) return false;
            while (is(FLNodeKind::list)) {
                nextToken();
                if (!parseSimpleValue(arguments.emplace_back())) return false;
            }
        }
        if (!is(FLNodeKind::closeParenthesis)) return reportError(formulaErrors::closeParenthesisMissing);
        end = token_.end;
        nextToken();
    }
    result =
        FLParseNode::operation(FLNodeKind::call, std::move(name), makeList(std::move(arguments)), start, end);
    return true;
}

bool FLValueTextParser::parseSimpleValue(FLParseNode::Ptr& result) {
    if (!is(FLNodeKind::number) && !is(FLNodeKind::string) && !is(FLNodeKind::field)) {
        return reportError(formulaErrors::valueExpected);
    }
    result = token_.node();
    nextToken();
    return true;
}

}  // namespace varnock
