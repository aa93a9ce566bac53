// A reader for GeoJSON (RFC 7946).
#pragma once

#include <iosfwd>

#include "layer_content.h"

namespace varnock::map {

// Returns the polygons and points of a feature or a collection of features. Texts and whole numbers among
// their properties become keys. The result is empty if the file is damaged or isn't GeoJSON.
LayerContent readGeoJson(std::istream& file);

}  // namespace varnock::map
