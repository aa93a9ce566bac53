// The two pictures of a control: the map and the legend.
#pragma once

#include "map_state.h"
#include "platform/drawing/device_context.h"

namespace varnock::map {

void printMap(Map& map, DeviceContext& context, const RECT& rect);

// Returns the size of the legend, which is never empty. Hosts may paint a legend at any size with these
// proportions.
Point measureLegend(const Theme& theme);
void paintLegend(const Theme& theme, DeviceContext& context, const RECT& rect);

}  // namespace varnock::map
