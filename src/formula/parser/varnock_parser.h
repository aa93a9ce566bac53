// The parser for the Varnock syntax, in which every statement is an expression, and ";" separates statements.
#pragma once

#include "formula/parser/syntax_parser.h"

namespace varnock {

class FLVarnockSyntaxParser : public FLSyntaxParser {
    VARNOCK_RUNTIME_CLASS(FLVarnockSyntaxParser)

    explicit FLVarnockSyntaxParser(FLFormulaInterface& environment);

    ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, Node& result) override;

private:
    bool parseStatement(Node& result) override;
    bool parseWhile(Node& result);
    bool parseDo(Node& result);
    bool parseFor(Node& result);

    bool parsePrimary(Node& result) override;
    bool parseParenthesis(Node& result);
    bool parseArrayLiteral(Node& result);
    // Parses a variable or one of its elements, or an assignment to either.
    bool parseVariable(Node& result);
    bool parseDeclaration(Node& result);
    bool parseIf(Node& result);
    bool parseSelect(Node& result);

    bool parseCustomFunction(Node& result);
    bool parseParameter(Node& result) override;
};

}  // namespace varnock
