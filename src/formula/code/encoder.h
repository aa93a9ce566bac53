// Turns a typed tree into instructions.
#pragma once

#include <memory>

#include "formula/code/code.h"
#include "formula/tree/parse_node.h"

namespace varnock {

class FLFormulaInterface;
class RDFormulaFieldDefinitionBase;

class FLEncoder {
public:
    explicit FLEncoder(FLFormulaInterface& environment) : environment_(environment) {}

    // An empty tree gives no code and no error. `formula` may be missing for bare expressions.
    ErrorNumber encode(const RDFormulaFieldDefinitionBase* formula, FLParseNode* tree,
                       std::shared_ptr<const FLCode>& code);

private:
    FLFormulaInterface& environment_;
};

}  // namespace varnock
