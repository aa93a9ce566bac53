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

// Of all map folders. A file of the folder in the settings hides one of the same name beside the modules.
std::vector<LayerFile> listLayerFiles();
// Only the base name of the path counts. Where no map folder has such a file, the answer has no path.
LayerFile findLayerFile(TextView path);
// Empty for a missing or damaged file. The process reads a file once, and again when it has changed.
std::shared_ptr<const LayerContent> readLayerFile(const LayerFile& file);

}  // namespace varnock::map
