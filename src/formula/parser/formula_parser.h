// The front ends that compiler and others hand texts to.
#pragma once

#include "formula/parser/basic_parser.h"
#include "formula/parser/varnock_parser.h"

namespace varnock {

// Parses formula fields by their syntax. One serves many parses, one at a time.
class FLFormulaParser {
public:
    explicit FLFormulaParser(FLFormulaInterface& environment) : first_(environment), basic_(environment) {}

    // The tree is empty for an empty formula. After an error, the thread's last one tells the place.
    ErrorNumber parse(const RDFormulaFieldDefinitionBase& formula, FLParseNode::Ptr& result);

private:
    FLVarnockSyntaxParser first_;
    FLBasicSyntaxParser basic_;
};

// Parses a text that names one value: a literal, a field, or a function call over such values.
class FLValueTextParser : public FLLexer {
    VARNOCK_RUNTIME_CLASS(FLValueTextParser)

    using FLLexer::FLLexer;

    // An empty text leaves the result as it was.
    ErrorNumber parse(const CString& text, FLParseNode::Ptr& result);

private:
    bool parseValue(FLParseNode::Ptr& result);
    bool parseSimpleValue(FLParseNode::Ptr& result);
};

}  // namespace varnock
