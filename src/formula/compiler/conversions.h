// Puts a value into another type by a node above it.
#pragma once

#include "formula/tree/parse_node.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Each leaves a value alone that has the type already, and answers an error where there is no way.
ErrorNumber convertToCurrency(FLParseNode::Ptr& value);
ErrorNumber convertToDateTime(FLParseNode::Ptr& value);
ErrorNumber convertToRange(FLParseNode::Ptr& value);
ErrorNumber convertToArray(FLParseNode::Ptr& value);
// Brings the value into exactly the type.
ErrorNumber convertToType(FLParseNode::Ptr& value, FLType::Code type);

bool hasCurrencyBase(FLType::Code type) noexcept;
bool hasDateTimeBase(FLType::Code type) noexcept;
// Whether values of both types can be brought into one type.
bool areRelated(FLType::Code a, FLType::Code b) noexcept;
// The type that takes in both.
FLType::Code unifiedType(FLType::Code running, FLType::Code next) noexcept;

}  // namespace varnock
