#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <set>

#include "drawing.h"
#include "ranges.h"
#include "theme_marks.h"

namespace varnock::map {
namespace {

// Limits the number of labels, because each is compared with all others, and nobody reads more.
constexpr std::size_t maxLabels = 1500;

bool isDark(COLORREF colour) {
    return 0.299 * redOf(colour) + 0.587 * greenOf(colour) + 0.114 * blueOf(colour) < 140;
}

Box boxAround(Point centre, double width, double height) {
    return {{centre.x - width / 2, centre.y - height / 2}, {centre.x + width / 2, centre.y + height / 2}};
}

class MapPainter {
public:
    MapPainter(Map& map, Canvas& canvas)
        : map_(map), canvas_(canvas), toCanvas_(map.projection.then(map.viewOn(canvas.size()))) {}

    void paint() {
        canvas_.box({{}, canvas_.size()}, Brush::solid(map_.backColour), Canvas::noPen);
        std::vector<const Layer*> shown;
        for (const LayerPtr& layer : map_.layers) {
            if (layer->isVisible && layer->zoomLimits.admit(map_.zoom)) shown.push_back(layer.get());
        }
        for (auto layer = shown.rbegin(); layer != shown.rend(); ++layer) drawFeatures(**layer);
        for (const Layer* layer : shown) {
            if (Theme* theme = themeOf(*layer)) drawMarks(*theme);
        }
        drawTitle();
        for (const Layer* layer : shown) drawLabels(*layer);
    }

private:
    Theme* themeOf(const Layer& layer) const {
        for (const auto& dataset : map_.datasets) {
            if (dataset->table->layer.get() == &layer && !dataset->themes.empty())
                return dataset->themes.back().get();
        }
        return nullptr;
    }

    bool isInView(const Shape& shape) const { return toCanvas_(shape.bounds).overlaps({{}, canvas_.size()}); }

    // Returns the outline on the canvas, without points that are too close together to be told apart.
    std::vector<Ring> outlineOf(const Shape& shape) const {
        const double closest = canvas_.points(0.25);
        std::vector<Ring> outline;
        for (const Ring& ring : shape.rings) {
            Ring kept;
            for (const Point degrees : ring) {
                const Point point = toCanvas_(degrees);
                if (kept.empty() ||
                    std::abs(point.x - kept.back().x) + std::abs(point.y - kept.back().y) >= closest)
                    kept.push_back(point);
            }
            if (kept.size() >= 3) outline.push_back(std::move(kept));
        }
        return outline;
    }

    // --- Regions and places

    // Returns the side of a region if all regions of the layer were equal squares.
    double averageRegionSize(const Layer& layer) const {
        const Box bounds = toCanvas_(layer.content->bounds);
        return std::sqrt(bounds.width() * bounds.height() /
                         std::max<double>(layer.content->shapes.size(), 1));
    }

    void drawFeatures(const Layer& layer) {
        const Theme* theme = themeOf(layer);
        const std::optional<Ranges> ranges =
            theme && theme->type == rangeTheme ? std::optional(Ranges(*theme)) : std::nullopt;
        const Pen border = edgePen(canvas_, ranges ? borderColour : blend(borderColour, white, 0.3), 0.45,
                                   averageRegionSize(layer) / 2);
        for (std::size_t i = 0; i < layer.content->shapes.size(); ++i) {
            const Shape& shape = *layer.content->shapes[i];
            if (!isInView(shape)) continue;
            const Row* row = ranges ? theme->table->rowOf(i) : nullptr;
            const COLORREF colour = row ? ranges->colourOf(theme->firstValue(*row)) : plainColourOf(layer);
            if (isDark(colour)) darkShapes_.insert(&shape);
            if (shape.isPlace()) {
                canvas_.circle(toCanvas_(shape.anchor), canvas_.points(3), Brush::solid(colour),
                               canvas_.pen(borderColour, 0.4));
            } else if (layer.created) {
                // Draws the outline before the fill, which then covers the inner half of the line, and all of
                // it where combined parts meet.
                const std::vector<Ring> outline = outlineOf(shape);
                canvas_.area(outline, Brush::none(), canvas_.pen(borderColour, 1.7));
                canvas_.area(outline, Brush::solid(colour), canvas_.pen(colour, 0.5));
                combined_.push_back(&shape);
            } else {
                canvas_.area(outlineOf(shape), Brush::solid(colour), border);
            }
        }
    }

    // --- The marks of a theme

    void drawMarks(Theme& theme) {
        theme.printedWidth = canvas_.visible().width();
        if (theme.type == dotTheme) drawDots(theme);
        if (theme.type == symbolTheme) drawSymbols(theme);
        if (theme.type == pieTheme) drawPies(theme);
        if (theme.type == barTheme) drawBars(theme);
    }

    const Shape& shapeOf(const Theme& theme, const Row& row) const {
        return *theme.table->layer->content->shapes[row.features.front()];
    }

    // Returns a size for the largest mark at which the map has room for `count` such marks, scaled by the
    // host's `setting`.
    double markSize(double setting, double count) const {
        const Point size = canvas_.size();
        const Box& visible = canvas_.visible();
        const double usual = std::min({0.35 * std::sqrt(size.x * size.y / std::max(count, 1.0)),
                                       0.15 * visible.width(), 0.2 * visible.height()});
        return usual * std::clamp(setting / defaultChartSize, 0.05, 20.0);
    }

    // Returns the total width of all marks, as a multiple of the width of the largest one. The lower it is,
    // the larger the marks can be drawn.
    static double countOfFullMarks(const Theme& theme, double largest, auto sizeOf) {
        double count = 0;
        for (const Row& row : theme.table->rows) count += largest > 0 ? std::sqrt(sizeOf(row) / largest) : 0;
        return count;
    }

    // Returns the visible rows, the largest first, so that their marks don't hide small ones.
    std::vector<const Row*> rowsInView(const Theme& theme, auto sizeOf) const {
        std::vector<const Row*> rows;
        for (const Row& row : theme.table->rows) {
            if (sizeOf(row) > 0 && isInView(shapeOf(theme, row))) rows.push_back(&row);
        }
        std::ranges::stable_sort(rows, std::greater(), [&](const Row* row) { return sizeOf(*row); });
        return rows;
    }

    // Returns the centre of a mark, and reserves the mark's place. Leaves room for its label below.
    Point placeMark(const Theme& theme, const Row& row, double width, double height) {
        const Shape& shape = shapeOf(theme, row);
        Point centre = toCanvas_(shape.anchor);
        if (theme.table->layer->isLabelled && !shape.isPlace()) centre.y -= canvas_.points(4);
        taken_.push_back(marks_[&shape] = boxAround(centre, width, height));
        return centre;
    }

    void drawDots(const Theme& theme) {
        constexpr int maxTries = 200;
        const double value = valueOfDot(theme), diameter = canvas_.points(dotDiameterInPoints(theme));
        for (const Row* row : rowsInView(theme, [&](const Row& each) { return theme.firstValue(each); })) {
            std::vector<Ring> outline;
            for (const std::size_t feature : row->features)
                std::ranges::move(outlineOf(*theme.table->layer->content->shapes[feature]),
                                  std::back_inserter(outline));
            const std::vector<Box> parts = boxesOf(outline);
            const Box label = labelClearing(theme, *row);
            // Uses a fixed seed, so that the dots are the same in every run and on every machine.
            std::mt19937 random(static_cast<std::uint32_t>(row->features.front()));
            const auto share = [&] { return static_cast<double>(random()) / (std::mt19937::max() + 1.0); };
            const auto findPlace = [&] {
                for (int tries = 0; tries < maxTries && !parts.empty(); ++tries) {
                    const Box& part = pickByArea(parts, share());
                    const Point dot{std::lerp(part.low.x, part.high.x, share()),
                                    std::lerp(part.low.y, part.high.y, share())};
                    const bool isOnLabel = tries < maxTries / 2 && label.overlaps({dot, dot});
                    if (!isOnLabel && isInside(dot, outline)) return dot;
                }
                return toCanvas_(shapeOf(theme, *row).anchor);
            };
            // Draws a dot for a remaining fraction at random, because many small regions would otherwise show
            // no dots at all.
            for (auto left = static_cast<long>(theme.firstValue(*row) / value + share()); left > 0; --left)
                canvas_.circle(findPlace(), diameter, Brush::solid(dotColour), Canvas::noPen);
        }
    }

    // Returns boxes around the rings, joined if they overlap. A single box around distant islands would be
    // mostly sea, where no dot may be.
    static std::vector<Box> boxesOf(const std::vector<Ring>& rings) {
        std::vector<Box> boxes;
        for (const Ring& ring : rings) {
            Box box;
            for (const Point point : ring) box.include(point);
            while (std::erase_if(boxes, [&](const Box& other) {
                const bool meets = other.overlaps(box);
                if (meets) box.include(other);
                return meets;
            })) {
            }
            boxes.push_back(box);
        }
        return boxes;
    }

    static const Box& pickByArea(const std::vector<Box>& boxes, double share) {
        double total = 0;
        for (const Box& box : boxes) total += box.width() * box.height();
        double rest = total * share;
        for (const Box& box : boxes) {
            rest -= box.width() * box.height();
            if (rest <= 0) return box;
        }
        return boxes.back();
    }

    void drawSymbols(Theme& theme) {
        const double largest = largestValueOf(theme);
        const auto sizeOf = [&](const Row& row) { return std::abs(theme.firstValue(row)); };
        theme.largestSymbol = markSize(defaultChartSize * pointSizeOf(*theme.symbolLook->symbolFont) / 18,
                                       countOfFullMarks(theme, largest, sizeOf));
        for (const Row* row : rowsInView(theme, sizeOf)) {
            const double diameter =
                std::max(theme.largestSymbol * std::sqrt(sizeOf(*row) / largest), canvas_.points(1));
            drawSymbol(canvas_, theme, placeMark(theme, *row, diameter, diameter), diameter,
                       theme.firstValue(*row) < 0);
        }
    }

    // Ignores negative values, which can't be parts of a whole.
    void drawPies(const Theme& theme) {
        const auto totalOf = [&](const Row& row) {
            double total = 0;
            for (const std::size_t index : theme.shown) total += std::max(row.values[index], 0.0);
            return total;
        };
        double largest = 0;
        for (const Row& row : theme.table->rows) largest = std::max(largest, totalOf(row));
        const double size =
            markSize(theme.chartSize, theme.piesShowTotals ? countOfFullMarks(theme, largest, totalOf)
                                                           : static_cast<double>(theme.table->rows.size()));
        for (const Row* row : rowsInView(theme, totalOf)) {
            const double total = totalOf(*row);
            const double diameter = std::max(size * (theme.piesShowTotals ? std::sqrt(total / largest) : 0.8),
                                             canvas_.points(1.5));
            const Point centre = placeMark(theme, *row, diameter, diameter);
            double turned = 0;
            for (std::size_t i = 0; i < theme.shown.size(); ++i) {
                const double share = row->values[theme.shown[i]] / total;
                if (share <= 0) continue;
                canvas_.area({sliceOf(centre, diameter / 2, turned, share)}, Brush::solid(seriesColour(i)),
                             edgePen(canvas_, white, 0.5, diameter));
                turned += share;
            }
        }
    }

    // Returns a slice, clockwise from the top. `from` and `share` are in whole turns.
    static Ring sliceOf(Point centre, double radius, double from, double share) {
        Ring ring;
        const int steps = static_cast<int>(std::ceil(share * 64));
        for (int i = 0; i <= steps; ++i) {
            const double angle = (from + share * i / steps) * 2 * std::numbers::pi;
            ring.push_back({centre.x + radius * std::sin(angle), centre.y - radius * std::cos(angle)});
        }
        if (share < 1) ring.push_back(centre);
        return ring;
    }

    void drawBars(const Theme& theme) {
        const double largest = largestValueOf(theme);
        if (largest == 0) return;
        const auto count = static_cast<double>(theme.shown.size());
        const auto regions = static_cast<double>(theme.table->rows.size());
        // Allows bars to be taller than a pie is wide, because they are narrow.
        const double tallest = markSize(theme.chartSize, regions / 2);
        const double barWidth = markSize(theme.chartWidth, regions) / std::max(count, 4.0);
        for (const Row* row : rowsInView(theme, [](const Row&) { return 1; })) {
            const auto heightOf = [&](std::size_t i) {
                return row->values[theme.shown[i]] / largest * tallest;
            };
            double above = 0, below = 0;
            for (std::size_t i = 0; i < theme.shown.size(); ++i) {
                above = std::max(above, heightOf(i));
                below = std::max(below, -heightOf(i));
            }
            const double width = barWidth * count;
            const Point centre = placeMark(theme, *row, width, above + below);
            const Point foot{centre.x - width / 2, centre.y + (above - below) / 2};
            for (std::size_t i = 0; i < theme.shown.size(); ++i) {
                const double left = foot.x + barWidth * static_cast<double>(i);
                if (heightOf(i) == 0) continue;
                canvas_.box({{left, foot.y - heightOf(i)}, {left + barWidth, foot.y}},
                            Brush::solid(seriesColour(i)), edgePen(canvas_, white, 0.4, barWidth * 3));
            }
            const double overhang = barWidth / 4;
            canvas_.line({foot.x - overhang, foot.y}, {foot.x + width + overhang, foot.y},
                         edgePen(canvas_, quietInk, 0.4, width));
        }
    }

    // --- The title and labels

    void drawTitle() {
        if (map_.title.empty()) return;
        const Box& visible = canvas_.visible();
        IFontDisp& described = *map_.titleLook->textFont;
        const double band = canvas_.size().y * map_.titleShare();
        const double defaultHeight = canvas_.font(described, printFontScale).height;
        const TextFont font = canvas_.font(described, printFontScale * std::min(1.0, band / defaultHeight));
        const CString title = canvas_.fitted(map_.title, font, visible.width() * 0.96);
        const double width = canvas_.widthOf(title, font);
        const double height = std::min(band, font.height * 1.4);
        const Box plate =
            boxAround({visible.centre().x, visible.low.y + height / 2}, width + font.height, height);
        // Covers the map behind the title, because a cropped or zoomed map may extend there.
        canvas_.box(plate, Brush::solid(map_.backColour), Canvas::noPen);
        canvas_.text({plate.centre().x - width / 2, plate.centre().y - font.height / 2}, title, font, ink);
        taken_.push_back(plate);
    }

    // Returns the place of a label; empty if the region is too narrow for the text.
    Box labelPlace(const Shape& shape, TextView text, const TextFont& font) {
        const double width = canvas_.widthOf(text, font);
        if (text.empty() || (!shape.isPlace() && width > shape.room * toCanvas_.scale.x)) return {};
        Point centre = toCanvas_(shape.anchor);
        if (const auto mark = marks_.find(&shape); mark != marks_.end()) {
            centre.y = mark->second.high.y + font.height * 0.6;
        } else if (shape.isPlace()) {
            centre.y += font.height * 0.8;
        }
        return boxAround(centre, width, font.height);
    }

    bool showsLabels(const Layer& layer) const {
        return layer.isLabelled && layer.labels.zoomLimits.admit(map_.zoom);
    }

    // Returns the font for labels, and a smaller one for names that have no room.
    std::array<TextFont, 2> labelFonts(const Layer& layer) {
        IFontDisp& described = *layer.labels.look->textFont;
        return {canvas_.font(described, printFontScale), canvas_.font(described, printFontScale * 0.75)};
    }

    Box labelClearing(const Theme& theme, const Row& row) {
        const Layer& layer = *theme.table->layer;
        if (!showsLabels(layer)) return {};
        for (const TextFont& font : labelFonts(layer)) {
            const Box labelBox = labelPlace(shapeOf(theme, row), layer.keyOf(row.features.front()), font);
            if (!labelBox.isEmpty())
                return boxAround(labelBox.centre(), labelBox.width() + font.height / 2, font.height * 1.1);
        }
        return {};
    }

    bool isCombinedIntoAnother(const Layer& layer, const Shape& shape) const {
        return !layer.created && std::ranges::any_of(combined_, [&](const Shape* whole) {
            return whole->bounds.overlaps({shape.anchor, shape.anchor}) &&
                   isInside(shape.anchor, whole->rings);
        });
    }

    // Returns the features to label: first those with values, beginning with the greatest, then the others. A
    // region of several features is labelled once.
    std::vector<std::size_t> labelledFeatures(const Layer& layer, const Theme* theme) const {
        std::vector<std::size_t> features;
        // Always names places with a symbol, because a place can't be recognised by its shape, unlike a
        // region.
        if (theme && (showsLabels(layer) || !layer.content->hasAreas)) {
            const auto weightOf = [&](const Row& row) { return 1 + std::abs(theme->firstValue(row)); };
            for (const Row* row : rowsInView(*theme, weightOf)) features.push_back(row->features.front());
        }
        for (std::size_t i = 0; showsLabels(layer) && i < layer.content->shapes.size(); ++i) {
            if (!(theme && theme->table->rowOf(i)) && isInView(*layer.content->shapes[i]))
                features.push_back(i);
        }
        return features;
    }

    bool isFreeForLabel(const Box& labelBox, const Labels& labels) const {
        const Box& visible = canvas_.visible();
        return !labelBox.isEmpty() && visible.overlaps({labelBox.low, labelBox.low}) &&
               visible.overlaps({labelBox.high, labelBox.high}) &&
               (labels.mayOverlap ||
                std::ranges::none_of(taken_, [&](const Box& box) { return box.overlaps(labelBox); }));
    }

    void drawLabels(const Layer& layer) {
        const Labels& labels = layer.labels;
        const Theme* theme = themeOf(layer);
        const auto fonts = labelFonts(layer);
        std::set<CString> written;
        std::size_t left = labels.maxCount > 0 ? static_cast<std::size_t>(labels.maxCount) : maxLabels;
        for (const std::size_t feature : labelledFeatures(layer, theme)) {
            const Shape& shape = *layer.content->shapes[feature];
            const CString text = canvas_.fitted(layer.keyOf(feature), fonts[0], canvas_.visible().width());
            if (!labels.mayRepeat && written.contains(text)) continue;
            const bool isOnDark = darkShapes_.contains(&shape) && !shape.isPlace();
            const COLORREF colour = isOnDark ? white : theme && theme->table->rowOf(feature) ? ink : quietInk;
            for (const TextFont& font : fonts) {
                const Box labelBox = labelPlace(shape, text, font);
                if (!isFreeForLabel(labelBox, labels) || isCombinedIntoAnother(layer, shape)) continue;
                canvas_.text(labelBox.low, text, font, colour);
                taken_.push_back(labelBox);
                written.insert(text);
                if (--left == 0) return;
                break;
            }
        }
    }

    Map& map_;
    Canvas& canvas_;
    // Converts degrees to places on the canvas.
    Mapping toCanvas_;
    std::set<const Shape*> darkShapes_;
    std::vector<const Shape*> combined_;
    std::map<const Shape*, Box> marks_;
    // The places where no label may be.
    std::vector<Box> taken_;
};

}  // namespace

void printMap(Map& map, DeviceContext& context, const RECT& rect) {
    Canvas canvas(context, rect, printUnitsPerPoint);
    if (map.isPlaceholder) {
        canvas.box({{}, canvas.size()}, Brush::solid(rgb(244, 244, 244)),
                   canvas.pen(rgb(190, 190, 190), 0.4));
    } else {
        MapPainter(map, canvas).paint();
    }
}

}  // namespace varnock::map
