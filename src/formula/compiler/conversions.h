// Conversions of values in the parse tree to other types, each by a new node above the value's node.
#pragma once

#include "formula/tree/parse_node.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Convert a value unless it already has the type. Fail if the value can't be converted.
ErrorNumber convertToCurrency(FLParseNode::Ptr& value);
ErrorNumber convertToDateTime(FLParseNode::Ptr& value);
ErrorNumber convertToRange(FLParseNode::Ptr& value);
ErrorNumber convertToArray(FLParseNode::Ptr& value);
// Converts a value to exactly this type.
ErrorNumber convertToType(FLParseNode::Ptr& value, FLType::Code type);

bool hasCurrencyBase(FLType::Code type) noexcept;
bool hasDateTimeBase(FLType::Code type) noexcept;
// Whether values of both types can be converted to a common type.
bool areRelated(FLType::Code a, FLType::Code b) noexcept;
// Returns the type to which values of two related types can be converted.
FLType::Code unifiedType(FLType::Code running, FLType::Code next) noexcept;

}  // namespace varnock
