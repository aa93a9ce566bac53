// The features of a layer, and the GeoJSON files that they come from.
#pragma once

#include <map>
#include <memory>
#include <unordered_map>

#include "platform/text/string.h"
#include "shapes.h"

namespace varnock::map {

// The features' texts of one property, any of which may serve as their names.
struct KeyColumn {
    // By feature, for those that have one.
    std::unordered_map<std::size_t, CString> texts;
    std::unordered_map<CString, std::vector<std::size_t>> featuresByName;

    void add(std::size_t feature, const CString& text);
    // Case and outer blanks don't count. None when no feature has the name.
    const std::vector<std::size_t>* find(const CString& name) const;
    CString textOf(std::size_t feature) const;
};

// In degrees of longitude and latitude.
struct LayerContent {
    std::vector<std::shared_ptr<const Shape>> shapes;
    std::map<std::string, KeyColumn> keys;
    Box bounds;
    bool hasAreas = false;

    // Answers the feature's index.
    std::size_t add(std::shared_ptr<const Shape> shape);
};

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

CString comparableName(CString name);

}  // namespace varnock::map
