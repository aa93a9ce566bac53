// What callers must know of a custom function.
#pragma once

#include "formula/tree/parse_node.h"

namespace varnock {

struct FLFunctionArgument {
    CString name;
    FLType::Code type = FLType::none;
    bool isOptional = false;
};

struct FLFunctionSignature {
    FLType::Code resultType = FLType::none;
    std::vector<FLFunctionArgument> arguments;
    // For functions that answer texts: from it, callers find out how long the answer can get.
    std::shared_ptr<FLParseNode> definition;

    std::size_t requiredArguments() const noexcept {
        std::size_t count = 0;
        for (const FLFunctionArgument& argument : arguments) count += !argument.isOptional;
        return count;
    }
};

}  // namespace varnock
