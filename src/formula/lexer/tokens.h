// What the lexer hands to the parsers.
#pragma once

#include "formula/tree/parse_node.h"

namespace varnock {

struct FLToken {
    FLNodeKind kind = FLNodeKind::invalid;
    FLType::Code type = FLType::none;
    LONG start = 0;
    LONG end = 0;
    CString text;   // of names and strings
    FLValue value;  // of literals
    FLScope scope = FLScope::shared;
    LONG functionId = 0;
    LONG libraryFunction = 0;
    // A field, or the custom function that the name calls. The token claims nothing; its node does.
    RDFieldDefinition* field = nullptr;

    // The node that stands for the token.
    FLParseNode::Ptr node() const;
};

}  // namespace varnock
