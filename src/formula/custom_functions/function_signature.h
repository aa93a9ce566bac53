// The signature of a custom function, by which the compiler checks its calls.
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
    // The parse tree of a function that returns a text. The compiler uses it to compute how long the result
    // of a call can get.
    std::shared_ptr<FLParseNode> definition;

    std::size_t requiredArguments() const noexcept {
        std::size_t count = 0;
        for (const FLFunctionArgument& argument : arguments) count += !argument.isOptional;
        return count;
    }
};

}  // namespace varnock
