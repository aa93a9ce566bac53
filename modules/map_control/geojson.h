// Reads GeoJSON (RFC 7946).
#pragma once

#include <iosfwd>

#include "layer_content.h"

namespace varnock::map {

// The polygons and points of a feature or a collection of them; texts and whole numbers among their
// properties become keys. Empty for what is damaged or no GeoJSON.
LayerContent readGeoJson(std::istream& file);

}  // namespace varnock::map
