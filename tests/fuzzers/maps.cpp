// Reads any text as GeoJSON, and finds a feature by its name.
#include <sstream>

#include "map_control/geojson.h"

using namespace varnock;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::istringstream file({reinterpret_cast<const char*>(data), size});
    const map::LayerContent layer = map::readGeoJson(file);
    for (const auto& [property, column] : layer.keys) column.find(map::SoughtName(u"6"));
    return 0;
}
