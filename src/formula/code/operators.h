// Every operator once: the operands it takes, the type of what it gives, and its instruction.
#pragma once

#include "formula/code/code.h"
#include "formula/tree/parse_node.h"

namespace varnock {

struct FLOperator {
    FLNodeKind kind;
    FLType::Code left;  // `none` takes every type that the type rules let through
    FLType::Code right;
    FLType::Code result;  // `none` where the node got its type when it was made
    FLOpcode code;
};

// Null when the operator doesn't take operands of these types in this order. The type rules swap operands to
// find the order that it takes.
const FLOperator* findOperator(const FLParseNode& node) noexcept;

}  // namespace varnock
