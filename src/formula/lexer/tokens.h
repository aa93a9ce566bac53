// The tokens that the lexer passes to the parsers.
#pragma once

#include "formula/tree/parse_node.h"

namespace varnock {

struct FLToken {
    FLNodeKind kind = FLNodeKind::invalid;
    FLType::Code type = FLType::none;
    LONG start = 0;
    LONG end = 0;
    CString text;   // only for names and strings
    FLValue value;  // only for literals
    FLScope scope = FLScope::shared;
    LONG functionId = 0;
    LONG libraryFunction = 0;
    // The field or the custom function to which the token refers.
    RDFieldDefinition* field = nullptr;

    // Makes the parse node for the token.
    FLParseNode::Ptr node() const;
};

}  // namespace varnock
