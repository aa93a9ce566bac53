// Maps for the sales report of the tests, and a layer file in which its four regions are squares:
//
//     North  East (with a lake in its corner)
//     West   South
#pragma once

#include <gmock/gmock.h>

#include "charts/maps/formatted_map.h"
#include "charts/maps/map_control_protocol.h"
#include "charts/maps/map_object.h"
#include "model/analysis/group_value_grid.h"
#include "platform/settings/registry.h"
#include "support/ink.h"
#include "support/paged_report.h"

namespace varnock::maps {

// With this size, the map beside its legend is square.
inline constexpr RECT defaultRect{0, 0, 8000, 6000};
inline constexpr POINT inNorth{1000, 1000}, inEast{4000, 1000}, inWest{1000, 4000}, inSouth{4000, 4000};
inline constexpr POINT inLegend{6500, 200};

inline std::string squareAt(double x, double y, double size = 1) {
    const auto corner = [&](int right, int up) {
        return '[' + std::to_string(x + right * size) + ',' + std::to_string(y + up * size) + ']';
    };
    return '[' + corner(0, 0) + ',' + corner(1, 0) + ',' + corner(1, 1) + ',' + corner(0, 1) + ',' +
           corner(0, 0) + ']';
}

inline std::string featureOf(const std::string& name, const std::string& type,
                             const std::string& coordinates) {
    return R"({"type":"Feature","properties":{"number":7,"code":"#)" + name + R"(","title":")" + name +
           R"("},"geometry":{"type":")" + type + R"(","coordinates":[)" + coordinates + "]}}";
}

inline std::string layerOf(const std::string& features) {
    return R"({"type":"FeatureCollection","features":[)" + features + "]}";
}

inline std::string squaresLayer() {
    return layerOf(featureOf("North", "Polygon", squareAt(0, 0)) + ',' +
                   featureOf("East", "Polygon", squareAt(1, 0) + ',' + squareAt(1.7, 0.7, 0.2)) + ',' +
                   featureOf("West", "Polygon", squareAt(0, -1)) + ',' +
                   featureOf("South", "Polygon", squareAt(1, -1)));
}

// A folder with the layer file. While this object exists, the settings name it as the folder for maps.
struct MapFolder : TempFolder {
    MapFolder() {
        registry::setFile(text("registry.ini"));
        registry::setValue(registry::productKey, map::folderSetting, text());
        write("squares.geojson", squaresLayer());
    }
    ~MapFolder() { registry::setFile({}); }
};

inline RDMapObject& addMap(const PageDesigner& report, RDSection& in,
                           std::unique_ptr<RDValueGridDefinitionBase> values,
                           const RECT& place = defaultRect) {
    return report.add(
        std::make_unique<RDMapObject>(in, new RDMapDefinition(report.report(), std::move(values))), in,
        place);
}

// Adds a map that shows the sums of the groups below the section.
inline RDMapObject& addGroupMap(const PageDesigner& report, RDSection& in, LONG levels = 1,
                                const RECT& place = defaultRect) {
    auto values = std::make_unique<RDGroupValueGridDefinition>(report.report());
    for (LONG level = 0; level < levels; ++level)
        values->addGroupOptions(report.report().getGroupAreaPair(in.getLevel() + level)->groupOptions());
    values->addSummaryField(&report.total(in.getLevel() + levels));
    return addMap(report, in, std::move(values), place);
}

inline std::vector<const PFFormattedMapObject*> mapsOn(const PFFormattedPage& page) {
    std::vector<const PFFormattedMapObject*> found;
    for (const auto& section : page.sections()) {
        for (const auto& object : section->objects()) {
            if (const auto* map = dynamic_cast<const PFFormattedMapObject*>(object.get()))
                found.push_back(map);
        }
    }
    return found;
}

// Draws the map at 96 dots per inch.
inline BitmapPtr pictureOf(const PFFormattedMapObject& map) {
    const RECT& bounds = map.getBounds();
    const BitmapPtr paper = whitePaper(bounds.width() / 15, bounds.height() / 15);
    CZDrawContext context(createBitmapContext(paper));
    map.drawContent(context, {-bounds.left, -bounds.top});
    return paper;
}

inline COLORREF colourAt(const Bitmap& picture, POINT twips) {
    return picture.pixel(twips.x / 15, twips.y / 15);
}

}  // namespace varnock::maps
