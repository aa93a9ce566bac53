#include "layer_files.h"

#include <filesystem>
#include <fstream>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>

#include "charts/maps/map_control_protocol.h"
#include "platform/files/native_path.h"
#include "platform/modules/loader.h"
#include "platform/settings/registry.h"
#include "platform/text/code_page.h"

namespace varnock::map {
namespace {

namespace fs = std::filesystem;
using Json = nlohmann::json;

// Reading takes ten times a file's size in memory.
constexpr std::uintmax_t largestLayerFile = 128 << 20;

const Json& memberOf(const Json& object, const char* name) {
    static const Json missing;
    const auto found = object.find(name);
    return found == object.end() ? missing : *found;
}

// The elements of an array, and none for anything else.
const Json::array_t& elementsOf(const Json& value) {
    static const Json::array_t none;
    return value.is_array() ? value.get_ref<const Json::array_t&>() : none;
}

std::optional<Point> readPosition(const Json& value) {
    const Json::array_t& numbers = elementsOf(value);
    if (numbers.size() < 2 || !numbers[0].is_number() || !numbers[1].is_number()) return std::nullopt;
    const Point place{numbers[0].get<double>(), numbers[1].get<double>()};
    return std::abs(place.x) <= 360 && std::abs(place.y) <= 90.5 ? std::optional(place) : std::nullopt;
}

struct Geometry {
    std::vector<Ring> rings;
    std::optional<Point> place;

    void readPolygon(const Json& polygon) {
        for (const Json& positions : elementsOf(polygon)) {
            Ring ring;
            for (const Json& position : elementsOf(positions)) {
                if (const std::optional<Point> point = readPosition(position)) ring.push_back(*point);
            }
            if (ring.size() >= 3) rings.push_back(std::move(ring));
        }
    }

    void read(const Json& geometry) {
        const Json& type = memberOf(geometry, "type");
        const Json& coordinates = memberOf(geometry, "coordinates");
        if (type == "Polygon") {
            readPolygon(coordinates);
        } else if (type == "MultiPolygon") {
            for (const Json& polygon : elementsOf(coordinates)) readPolygon(polygon);
        } else if (type == "Point") {
            place = readPosition(coordinates);
        } else if (type == "MultiPoint" && !elementsOf(coordinates).empty()) {
            place = readPosition(coordinates.front());
        }
    }
};

void readFeature(const Json& feature, LayerContent& layer) {
    Geometry geometry;
    const Json& described = memberOf(feature, "geometry");
    geometry.read(described);
    for (const Json& part : elementsOf(memberOf(described, "geometries"))) geometry.read(part);
    if (geometry.rings.empty() && !geometry.place) return;

    const std::size_t index = layer.add(
        std::make_shared<Shape>(geometry.rings.empty() ? Shape::ofPlace(*geometry.place)
                                                       : Shape::ofRings(std::move(geometry.rings))));
    const auto addKey = [&](const std::string& key, const Json& value) {
        if (value.is_string()) layer.keys[key].add(index, fromUtf8(value.get_ref<const std::string&>()));
    };
    const Json& properties = memberOf(feature, "properties");
    if (properties.is_object()) {
        for (const auto& [key, value] : properties.items()) addKey(key, value);
    }
    if (!properties.contains("id")) addKey("id", memberOf(feature, "id"));
}

std::shared_ptr<const LayerContent> parseLayer(const std::string& path) {
    const auto layer = std::make_shared<LayerContent>();
    std::ifstream file(path, std::ios::binary);
    const Json whole = Json::parse(file, nullptr, false);
    if (memberOf(whole, "type") == "Feature") readFeature(whole, *layer);
    for (const Json& feature : elementsOf(memberOf(whole, "features"))) readFeature(feature, *layer);
    return layer;
}

CString withoutExtension(const CString& fileName) {
    const LONG dot = fileName.findLast(u'.');
    return dot > 0 ? fileName.left(dot) : fileName;
}

}  // namespace

CString comparableName(CString name) {
    name.trim();
    name.makeLower();
    return name;
}

void KeyColumn::add(std::size_t feature, const CString& text) {
    CString name = comparableName(text);
    if (name.empty()) return;
    texts[feature] = text;
    featuresByName[std::move(name)].push_back(feature);
}

const std::vector<std::size_t>* KeyColumn::find(const CString& name) const {
    const auto found = featuresByName.find(comparableName(name));
    return found == featuresByName.end() ? nullptr : &found->second;
}

CString KeyColumn::textOf(std::size_t feature) const {
    const auto found = texts.find(feature);
    return found == texts.end() ? CString() : found->second;
}

std::size_t LayerContent::add(std::shared_ptr<const Shape> shape) {
    bounds.include(shape->bounds);
    hasAreas |= !shape->isPlace();
    shapes.push_back(std::move(shape));
    return shapes.size() - 1;
}

std::vector<LayerFile> listLayerFiles() {
    std::map<CString, LayerFile> byName;
    for (const CString& folder : {registry::text(registry::productKey, folderSetting).value_or(CString()),
                                  currentInstanceFolder() + u"maps"}) {
        std::error_code error;
        if (folder.empty()) continue;
        for (fs::directory_iterator entry(nativePath(folder), error), end; entry != end;
             entry.increment(error)) {
            const CString extension = comparableName(textFromNative(entry->path().extension().string()));
            if (extension != u".geojson" && extension != u".json") continue;
            const CString fileName = textFromNative(entry->path().filename().string());
            const CString name = withoutExtension(fileName);
            byName.try_emplace(comparableName(name), LayerFile{name, fileName, entry->path().string()});
        }
    }
    std::vector<LayerFile> files;
    for (auto& [name, file] : byName) files.push_back(std::move(file));
    return files;
}

LayerFile findLayerFile(TextView path) {
    const CString fileName = path.substr(path.find_last_of(u"/\\:") + 1);
    const CString name = withoutExtension(fileName);
    for (LayerFile& file : listLayerFiles()) {
        if (comparableName(file.name) == comparableName(name)) return std::move(file);
    }
    return {name, fileName, {}};
}

std::shared_ptr<const LayerContent> readLayerFile(const LayerFile& file) {
    struct Known {
        fs::file_time_type changed;
        std::uintmax_t size = 0;
        std::shared_ptr<const LayerContent> content;
    };
    struct Cache {
        std::mutex lock;
        std::map<std::string, Known> files;
    };
    // Never destroyed: threads of a host may draw while the process ends.
    static Cache& cache = *new Cache;

    std::error_code error;
    const std::uintmax_t size = fs::file_size(file.path, error);
    if (error || size > largestLayerFile) return std::make_shared<LayerContent>();
    const fs::file_time_type changed = fs::last_write_time(file.path, error);

    const std::lock_guard hold(cache.lock);
    Known& known = cache.files[file.path];
    if (!known.content || known.changed != changed || known.size != size)
        known = {changed, size, parseLayer(file.path)};
    return known.content;
}

}  // namespace varnock::map
