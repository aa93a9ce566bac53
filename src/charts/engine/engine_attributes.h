// The attributes of a graph by name. The engine takes their values as untyped pointers, so each name includes
// the type of its value.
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
