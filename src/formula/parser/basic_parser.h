// The Basic syntax: statements on lines of their own, and a result variable.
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
    // `sizeStart`: where the node begins that gives an array its size.
    bool parseDeclaredItem(Node& result, FLScope scope, LONG sizeStart);
    bool parseAsClause(FLType::Code& type);
    bool parseRedim(Node& result);
    bool parseExitStatement(Node& result);

    // Blocks of lines.
    bool parseIf(Node& result);
    bool parseSelect(Node& result);
    bool parseWhile(Node& result);
    bool parseFor(Node& result);
    bool parseDo(Node& result);
    // A loop's condition; "until" stands for the opposite.
    bool parseLoopCondition(Node& result);
    // The statements of a branch, with True as their value.
    bool parseBranch(Node& result, bool singleLine = false);
    bool expectNewLine();
    // "End If" and its like.
    bool expectBlockEnd(FLNodeKind kind, const char16_t* both, const char16_t* word);

    bool parseCustomFunction(Node& result);
    bool parseParameter(Node& result) override;
    bool parsePrimary(Node& result) override;
    bool parseParenthesis(Node& result);

    void skipRemark();
    void skipBlankLines();
    void skipSeparators();
    // True after a blank when "_" ends the line.
    bool skipLineContinuation();

    CString resultName_;
};

}  // namespace varnock
