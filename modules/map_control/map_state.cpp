/*
 * Builds layers and does the arithmetic that takes a feature from degrees to the picture.
 * `projection` turns degrees into metres, and `viewOn` turns metres into positions in a rectangle.
 * `centre` and `zoom` are in metres too, so the box for `showWhole` must already be projected.
 */
#include "map_state.h"

#include <bit>
#include <cmath>
#include <numbers>

#include "platform/com/stock_objects.h"

namespace varnock::map {
namespace {

constexpr double metresPerDegree = 111195;

CountedPtr<IFontDisp> makeFont(double points, bool bold) {
    CountedPtr<IFontDisp> font;
    if (failed(varnockCreateFont(u"Arial", font.out()))) throw std::bad_alloc();
    // `CY` counts ten-thousandths, so 10 points become 100000.
    font->put_Size(std::bit_cast<CY>(static_cast<std::int64_t>(points * 10000)));
    font->put_Bold(variantBool(bold));
    return font;
}

}  // namespace

Look::Look(double points, bool bold) : textFont(makeFont(points, bold)), symbolFont(makeFont(18, false)) {}

LayerPtr Layer::ofFile(const LayerFile& file) {
    const auto layer = std::make_shared<Layer>();
    layer->name = file.name;
    layer->fileName = file.fileName;
    layer->content = readLayerFile(file);
    for (const auto& [key, column] : layer->content->keys) {
        // The first key stands in until a name property turns up. Without keys, `key` stays empty
        // and `keyOf` returns an empty text.
        if (layer->key.empty() || key == "name" || key == "NAME") layer->key = key;
    }
    return layer;
}

LayerPtr Layer::inMemory(const CString& name) {
    const auto layer = std::make_shared<Layer>();
    layer->name = name;
    // Both pointers share one object, so features added through `created` show up in `content`.
    layer->content = layer->created = std::make_shared<LayerContent>();
    layer->key = "name";
    return layer;
}

CString Layer::keyOf(std::size_t feature) const {
    const auto found = content->keys.find(key);
    return found == content->keys.end() ? CString() : found->second.textOf(feature);
}

const Row* Table::rowOf(std::size_t feature) const {
    const auto found = rowsByFeature.find(feature);
    return found == rowsByFeature.end() ? nullptr : &rows[found->second];
}

void Map::insertLayer(LayerPtr layer, LONG position) {
    // Must come before the insertion, which ends the emptiness it tests for. Later layers keep
    // this projection.
    if (layers.empty()) projectAbout(*layer);
    isPlaceholder = false;
    const bool exists = position >= 1 && position <= std::ssize(layers);
    layers.insert(exists ? layers.begin() + (position - 1) : layers.end(), std::move(layer));
}

void Map::removeLayers() {
    layers.clear();
    datasets.clear();
    isPlaceholder = false;
}

void Map::projectAbout(const Layer& layer) {
    const Point middle = layer.content->bounds.centre();
    // At 60 degrees north the cosine is 0.5, so a degree of longitude gets half the metres. The
    // lower limit keeps the scale above zero at the poles, so that it can be inverted.
    const double narrowing = std::max(std::cos(middle.y * std::numbers::pi / 180), 0.01);
    const Point scale{metresPerDegree * narrowing, metresPerDegree};
    projection = {scale, {-middle.x * scale.x, -middle.y * scale.y}};
}

void Map::showWhole(const Box& metres) {
    // A map with only places needs a wider margin, for their symbols.
    const bool hasAreas =
        std::ranges::any_of(layers, [](const LayerPtr& layer) { return layer->content->hasAreas; });
    const double margin = hasAreas ? 1.04 : 1.25;
    // `zoom` is a width, so the height is converted with the aspect of the area below the title.
    // The minimum of 1 metre covers a single place, whose box has no size.
    const double aspect = controlSize.x / (controlSize.y * (1 - titleShare()));
    centre = metres.centre();
    zoom = std::max({metres.width(), metres.height() * aspect, 1.0}) * margin;
}

void Map::zoomTo(double width, Point middle) {
    // Needs the old `zoom`, so it precedes the assignment. Halving the width doubles the charts.
    for (const auto& dataset : datasets) {
        for (const auto& theme : dataset->themes) {
            theme->chartSize *= zoom / width;
            theme->chartWidth *= zoom / width;
        }
    }
    zoom = width;
    centre = middle;
}

Mapping Map::viewOn(Point size) const {
    const double scale = size.x / zoom;
    // The y scale is negative because y grows downwards in the picture. With a title, a height of
    // 600 puts the centre at 324, halfway between 48 and 600.
    return {{scale, -scale},
            {size.x / 2 - centre.x * scale, size.y * (1 + titleShare()) / 2 + centre.y * scale}};
}

}  // namespace varnock::map
