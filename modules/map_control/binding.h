// The assignment of the host's rows to the features with the same names.
#pragma once

#include <string>

#include "map_state.h"

namespace varnock::map {

// A layer and one of its properties, with the number of the host's names that it matches.
struct Candidate {
    CString layerName;
    LONG matches = 0;
    LONG coverage = 0;
    // The number of different names in the property.
    std::size_t nameCount = 0;
    std::string key;
    // One of the map's layers; none if the layer is in `file`.
    LayerPtr layer;
    LayerFile file;
};

// Requests the rows from the host through the map's events. Without a `layerName`, the host also chooses the
// layer. Returns none if there are no events or fields, if no name matches, or if the host cancels.
std::shared_ptr<const Table> bindRows(Map& map, const CString& datasetName, std::vector<Field> fields,
                                      const CString& layerName);

}  // namespace varnock::map
