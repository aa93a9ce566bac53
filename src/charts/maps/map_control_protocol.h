// What the map control and its host share in addition to map_control.interfaces.
#pragma once

#include "charts/maps/map_control_interfaces.h"

namespace varnock::map {

// The module's only function. Creates the control, a collection of fields, a rectangle, a point, a coordinate
// system, a datum or an affine transform. `id` is the interface of the object.
using CreateObject = HRESULT(const IID& id, void** out);
inline constexpr const char* createObjectName = "createMapObject";

// The setting, under the product's registry key, that names a folder with the user's layer files. They take
// precedence over the files of the same name that come with the product.
inline constexpr TextView folderSetting = u"MapFolder";
// The layer set that is shown instead of a map that can't be drawn.
inline constexpr TextView placeholderLayerSet = u"Sample.gst";

enum ThemeType : std::int16_t { rangeTheme = 0, barTheme = 1, pieTheme = 2, symbolTheme = 3, dotTheme = 4 };
enum Distribution : std::int16_t {
    quantiles = 0,
    equalCounts = 1,
    equalRanges = 2,
    naturalBreaks = 3,
    standardDeviation = 4
};
enum ShapeKind : std::int16_t { regionShapes = 0, lineShapes = 1, pointShapes = 2 };
enum SourceKind : std::int16_t { fileLayer = 0, memoryLayer = 1 };
// How the values of rows with the same name are combined.
enum Aggregation : std::int16_t { sumValues = 0, averageValues = 1, keepValues = 5 };
enum Conversion : std::int16_t { mapToControl = 0, controlToMap = 1 };

// The kind of dataset whose values the control requests from its host.
inline constexpr LONG unboundDataset = 3;
inline constexpr double defaultChartSize = 0.25;

}  // namespace varnock::map
