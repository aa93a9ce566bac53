// The encoder, which turns a typed parse tree into instructions.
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

    // Encodes `tree`. An empty tree sets `code` to null without an error. `formula` may be null for bare
    // expressions.
    ErrorNumber encode(const RDFormulaFieldDefinitionBase* formula, FLParseNode* tree,
                       std::shared_ptr<const FLCode>& code);

private:
    FLFormulaInterface& environment_;
};

}  // namespace varnock
