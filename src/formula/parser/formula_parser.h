// The parsers that other folders call.
#pragma once

#include "formula/parser/basic_parser.h"
#include "formula/parser/varnock_parser.h"

namespace varnock {

// A parser for formulas in both syntaxes. It can parse several formulas one after the other.
class FLFormulaParser {
public:
    explicit FLFormulaParser(FLFormulaInterface& environment) : first_(environment), basic_(environment) {}

    // Sets `result` to the formula's parse tree, or to null for an empty formula. After a failure, the
    // thread's current error says where the text is wrong.
    ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& result);

private:
    FLVarnockSyntaxParser first_;
    FLBasicSyntaxParser basic_;
};

// A parser for a text with a single value: a literal, a field, or a call of a function with literals and
// fields as arguments.
class FLValueTextParser : public FLLexer {
    VARNOCK_RUNTIME_CLASS(FLValueTextParser)

    using FLLexer::FLLexer;

    // Sets `result` to the value's parse tree. Leaves it unchanged if the text is empty.
    ErrorNumber parse(const CString& text, FLParseNode::Ptr& result);

private:
    bool parseValue(FLParseNode::Ptr& result);
    bool parseSimpleValue(FLParseNode::Ptr& result);
};

}  // namespace varnock
