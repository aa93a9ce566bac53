// The table of operators: the types of their operands and results, and their instructions.
#pragma once

#include "formula/code/code.h"
#include "formula/tree/parse_node.h"

namespace varnock {

struct FLOperator {
    FLNodeKind kind;
    FLType::Code left;  // `none` accepts any type that the type rules allow
    FLType::Code right;
    FLType::Code result;  // `none` if the type rules set the type themselves
    FLOpcode code;
};

// Returns the operator for the node's kind and operand types, or null if it doesn't take these types in this
// order. The type rules swap operands to find the order that it takes.
const FLOperator* findOperator(const FLParseNode& node) noexcept;

}  // namespace varnock
