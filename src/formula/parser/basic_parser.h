// The Basic syntax: statements on lines of their own, and a result variable.
#pragma once

#include "formula/parser/syntax_parser.h"

namespace varnock {

class FLBasicSyntaxParser : public FLSyntaxParser {
    VARNOCK_RUNTIME_CLASS(FLBasicSyntaxParser)

    using FLSyntaxParser::FLSyntaxParser;

    ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) override;

    void nextToken() override;
    void skipBlanks() override;
    void skipToLineEnd() override;
    bool lookupKeyword(TextView name) override;
    bool lookupFunctionName(TextView name) override;

protected:
    bool parseStatements(Node& result, bool singleLine) override;
    bool parseStatement(Node& result) override;
    bool parseCustomFunction(Node& result) override;
    bool parseExit(Node& result) override;
    bool parseWhile(Node& result) override;
    bool parseFor(Node& result) override;
    bool parsePostfix(Node& result) override;
    bool parsePrimary(Node& result) override;
    bool parseDeclaration(Node& result) override;

private:
    bool parseBody(Node& result);
    bool parseCallStatement(Node& result);
    bool parseAssignment(Node& result);
    bool parseIf(Node& result);
    bool parseDo(Node& result);
    bool parseSelect(Node& result);
    bool parseRedim(Node& result);
    bool parseParenthesis(Node& result);
    bool parseDeclaredItem(Node& result, FLScope scope, LONG start);
    bool parseParameter(Node& result, bool& optional) override;
    bool parseAsClause(FLType::Code& type);
    // A loop's condition; "until" stands for the opposite.
    bool parseLoopCondition(Node& result);
    // The statements of a branch, with True as their value.
    bool parseBranch(Node& result, bool singleLine);
    bool expectNewLine();
    // "End If" and its like.
    bool expectBlockEnd(FLNodeKind kind, const char16_t* both, const char16_t* word);

    void skipRemark();
    void skipBlankLines();
    void skipSeparators();
    // True after a blank when "_" ends the line.
    bool skipLineContinuation();

    CString resultName_;
};

}  // namespace varnock
