// The state of a control. The automation objects are views of its parts, and share their ownership.
#pragma once

#include <optional>
#include <string>

#include "charts/maps/map_control_protocol.h"
#include "layer_files.h"
#include "platform/drawing/pens.h"

namespace varnock::map {

struct Look {
    explicit Look(double points = 10, bool bold = false);

    CountedPtr<IFontDisp> textFont;
    COLORREF fillColour = rgb(200, 200, 200);
    // Symbols are circles. The size of this font determines how large they are.
    CountedPtr<IFontDisp> symbolFont;
    COLORREF symbolColour = rgb(46, 106, 168);
    COLORREF symbolEdgeColour = white;
};
using LookPtr = std::shared_ptr<Look>;

// Limits for the visible width of the map, between which a layer or its labels are drawn.
struct ZoomLimits {
    bool apply = false;
    double min = 0;
    double max = 0;

    bool admit(double zoom) const { return !apply || (zoom >= min && zoom <= max); }
};

struct Labels {
    LookPtr look = std::make_shared<Look>(16);
    ZoomLimits zoomLimits;
    bool mayOverlap = false;
    bool mayRepeat = true;
    std::int16_t maxCount = 0;
};

struct Layer {
    CString name;
    CString fileName;
    std::shared_ptr<const LayerContent> content;
    // For a layer in memory, its `content` as a pointer through which features can be added; null for the
    // layer of a file.
    std::shared_ptr<LayerContent> created;
    // The property that names the features.
    std::string key;

    bool isVisible = true;
    bool isSelectable = true;
    bool isLabelled = true;
    bool hasOwnLook = true;
    ZoomLimits zoomLimits;
    LookPtr look = std::make_shared<Look>();
    Labels labels;

    static std::shared_ptr<Layer> ofFile(const LayerFile& file);
    static std::shared_ptr<Layer> inMemory(const CString& name);
    CString keyOf(std::size_t feature) const;
};
using LayerPtr = std::shared_ptr<Layer>;

struct Field {
    // For a theme, the number of the field in the dataset, from 1.
    LONG source = 0;
    CString name;
    bool averages = false;
};

struct Legend {
    bool isVisible = true;
    bool isCompact = false;
    bool listsEmptyRanges = false;
    // If not set, the theme's own title and subtitle are shown.
    std::optional<CString> title;
    std::optional<CString> subtitle;
    LookPtr titleLook = std::make_shared<Look>(12, true);
    LookPtr subtitleLook = std::make_shared<Look>(11);
    LookPtr compactTitleLook = std::make_shared<Look>(11, true);
    LookPtr entryLook = std::make_shared<Look>(11);
};

// The host's data for one region.
struct Row {
    // The region's features. Files often have a separate feature for each island of a region. The largest is
    // first, and gets the marks.
    std::vector<std::size_t> features;
    // The region's name as the host wrote it.
    CString name;
    std::vector<double> values;
};

struct Table {
    LayerPtr layer;
    // The first field is the regions' names. The others describe `Row::values`, in the same order.
    std::vector<Field> fields;
    std::vector<Row> rows;
    std::unordered_map<std::size_t, std::size_t> rowsByFeature;

    // Returns the row of a feature; none if none of the host's names matches it.
    const Row* rowOf(std::size_t feature) const;
};

struct Theme {
    static constexpr std::int16_t maxRanges = 32;

    ThemeType type = rangeTheme;
    std::shared_ptr<const Table> table;
    // Indexes into the values of a row; at least one.
    std::vector<std::size_t> shown;

    Distribution distribution = equalCounts;
    std::int16_t rangeCount = 5;
    bool keepsEmptyRanges = false;
    // The ranges between the first and the last get the colours in between.
    LookPtr firstRangeLook = std::make_shared<Look>();
    LookPtr lastRangeLook = std::make_shared<Look>();
    bool hasLargeDots = false;
    bool piesShowTotals = true;
    double chartSize = defaultChartSize;
    double chartWidth = defaultChartSize;
    LookPtr symbolLook = std::make_shared<Look>();
    Legend legend;

    // The width of the map and of its largest symbol in the last print, so that the legend can use the same
    // scale.
    double printedWidth = 0;
    double largestSymbol = 0;

    double firstValue(const Row& row) const { return row.values[shown.front()]; }
    const CString& nameOf(std::size_t index) const { return table->fields[shown[index] + 1].name; }
};

struct Dataset {
    std::shared_ptr<const Table> table;
    std::vector<std::shared_ptr<Theme>> themes;
};

struct Map {
    // The first layer is on top.
    std::vector<LayerPtr> layers;
    std::vector<std::shared_ptr<Dataset>> datasets;
    CountedPtr<IMapControlEvents> events;
    bool isPlaceholder = false;
    CString title;
    LookPtr titleLook = std::make_shared<Look>(24, true);
    COLORREF backColour = white;

    // Converts degrees to metres.
    Mapping projection;
    Point centre;
    double zoom = 1;
    Point controlSize{600, 600};

    // Inserts a layer at `position`, which counts from 1, or at the end if there is no such position.
    void insertLayer(LayerPtr layer, LONG position);
    void removeLayers();
    // Sets an equirectangular projection that is true to scale in the middle of the layer.
    void projectAbout(const Layer& layer);
    void showWhole(const Box& metres);
    // Changes the view. The charts of themes are scaled with the map.
    void zoomTo(double width, Point middle);
    // Returns the mapping from metres to a rectangle of `size`.
    Mapping viewOn(Point size) const;
    // Returns the share of the height that the map leaves to the title.
    double titleShare() const { return title.empty() ? 0 : 0.08; }
};
using MapPtr = std::shared_ptr<Map>;

}  // namespace varnock::map
