// The first syntax: every statement is an expression, separated by ";".
#pragma once

#include "formula/parser/syntax_parser.h"

namespace varnock {

class FLVarnockSyntaxParser : public FLSyntaxParser {
    VARNOCK_RUNTIME_CLASS(FLVarnockSyntaxParser)

    using FLSyntaxParser::FLSyntaxParser;

    ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) override;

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
    bool parseParenthesis(Node& result);
    bool parseArrayLiteral(Node& result);
    bool parseVariable(Node& result);
    bool parseIf(Node& result);
    bool parseSelect(Node& result);
    bool parseRedim(Node& result);
    bool parseDo(Node& result);
    bool parseParameter(Node& result, bool& optional) override;
    // "[" expression "]" behind a variable.
    bool parseIndex(Node& index, LONG& end);
};

}  // namespace varnock
