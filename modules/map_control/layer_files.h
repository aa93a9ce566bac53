// The map folders, and the layers in their files.
#pragma once

#include <string>

#include "layer_content.h"

namespace varnock::map {

struct LayerFile {
    // The file's name without its extension.
    CString name;
    CString fileName;
    std::string path;
};

// Returns the layers of all map folders. A file in the folder from the settings hides a file with the same
// name in the folder beside the modules.
std::vector<LayerFile> listLayerFiles();
// Finds a layer by the base name of the path. If no map folder has such a file, the result has no path.
LayerFile findLayerFile(TextView path);
// Returns an empty layer if the file is missing or damaged. Reads a file once, and again after it has
// changed.
std::shared_ptr<const LayerContent> readLayerFile(const LayerFile& file);

}  // namespace varnock::map
