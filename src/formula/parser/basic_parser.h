// The parser for the Basic syntax, which has one statement per line and a variable for the result.
#pragma once

#include "formula/parser/syntax_parser.h"

namespace varnock {

class FLBasicSyntaxParser : public FLSyntaxParser {
    VARNOCK_RUNTIME_CLASS(FLBasicSyntaxParser)

    explicit FLBasicSyntaxParser(FLFormulaInterface& environment);

    ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) override;

    void nextToken() override;
    void skipBlanks() override;
    void skipToLineEnd() override;
    bool lookupKeyword(TextView name) override;
    bool lookupFunctionName(TextView name) override;

private:
    bool parseStatement(Node& result) override;
    bool parseCallStatement(Node& result);
    bool parseAssignment(Node& result);
    bool parseDeclaration(Node& result);
    // `sizeStart` is the start of the parse node that sets an array's size.
    bool parseDeclaredItem(Node& result, FLScope scope, LONG sizeStart);
    bool parseAsClause(FLType::Code& type);
    bool parseRedim(Node& result);
    bool parseExitStatement(Node& result);

    // Statements that can have several lines.
    bool parseIf(Node& result);
    bool parseSelect(Node& result);
    bool parseWhile(Node& result);
    bool parseFor(Node& result);
    bool parseDo(Node& result);
    // Parses a loop's condition, and negates it after "until".
    bool parseLoopCondition(Node& result);
    // Parses the statements of a branch and appends the value True, because all branches must have the same
    // type.
    bool parseBranch(Node& result, bool singleLine = false);
    bool expectNewLine();
    // Parses the end of a block, such as "End If". `both` and `word` are for error messages: "End If" and
    // "If".
    bool expectBlockEnd(FLNodeKind kind, const char16_t* both, const char16_t* word);

    bool parseCustomFunction(Node& result);
    bool parseParameter(Node& result) override;
    bool parsePrimary(Node& result) override;
    bool parseParenthesis(Node& result);

    void skipRemark();
    void skipBlankLines();
    void skipSeparators();
    // Whether the line continues on the next one, because "_" follows the current blank and ends the line. If
    // so, skips to the line's end.
    bool skipLineContinuation();

    CString resultName_;
};

}  // namespace varnock
