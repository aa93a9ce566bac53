// The two pictures of a control.
#pragma once

#include "map_state.h"
#include "platform/drawing/device_context.h"

namespace varnock::map {

void printMap(Map& map, DeviceContext& context, const RECT& place);

// Never empty. Hosts may paint a legend at any size of these proportions.
Point measureLegend(const Theme& theme);
void paintLegend(const Theme& theme, DeviceContext& context, const RECT& place);

}  // namespace varnock::map
