// The attributes of a graph by name. Their values pass as bare pointers, so each name carries its type.
#pragma once

#include "charts/engine/engine_types.h"

namespace varnock::chart {

template <class Value>
struct Attribute {
    short number;
};

namespace attribute {
#define CHART_ATTRIBUTE(number, name, Type, ...) inline constexpr Attribute<Type> name{number};
#include "charts/engine/engine_attributes.inc"
#undef CHART_ATTRIBUTE
}  // namespace attribute

}  // namespace varnock::chart
