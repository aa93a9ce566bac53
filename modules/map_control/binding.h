// Brings the host's rows to the features that have their names.
#pragma once

#include <string>

#include "map_state.h"

namespace varnock::map {

// A layer and one of its properties, with what they make of the host's names.
struct Candidate {
    CString layerName;
    LONG matches = 0;
    LONG coverage = 0;
    // How many features the property tells apart.
    std::size_t nameCount = 0;
    std::string key;
    // One of the map's layers; none for a layer in `file`.
    LayerPtr layer;
    LayerFile file;
};

// Asks the map's events for the rows and, without a layer's name, for the choice of a layer. None when no
// name matches, or the host cancels.
std::shared_ptr<const Table> bindRows(Map& map, const CString& datasetName, std::vector<Field> fields,
                                      const CString& layerName);

}  // namespace varnock::map
