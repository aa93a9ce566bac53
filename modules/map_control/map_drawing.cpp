#include <cmath>
#include <numbers>
#include <random>
#include <set>

#include "drawing.h"
#include "ranges.h"
#include "theme_marks.h"

namespace varnock::map {
namespace {

// Labels are tried against each other one by one, and nobody reads more.
constexpr std::size_t mostLabels = 1500;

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

    // Without the points that no eye could tell from their neighbours.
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

    // --- The land

    void drawFeatures(const Layer& layer) {
        const Theme* theme = themeOf(layer);
        const std::optional<Ranges> ranges =
            theme && theme->type == rangeTheme ? std::optional(Ranges(*theme)) : std::nullopt;
        for (std::size_t i = 0; i < layer.content->shapes.size(); ++i) {
            const Shape& shape = *layer.content->shapes[i];
            if (!isInView(shape)) continue;
            COLORREF colour = plainColourOf(layer);
            if (ranges && theme->table->rows.contains(i))
                colour = ranges->colourOf(theme->firstValue(theme->table->rows.at(i)));
            if (isDark(colour)) darkShapes_.insert(&shape);
            if (shape.isPlace()) {
                canvas_.circle(toCanvas_(shape.anchor), canvas_.points(3), Brush::solid(colour),
                               canvas_.pen(borderColour, 0.4));
            } else if (layer.created) {
                // The fill covers the inner half of the outline, and all of it between combined parts.
                const std::vector<Ring> outline = outlineOf(shape);
                canvas_.area(outline, Brush::none(), canvas_.pen(borderColour, 1.7));
                canvas_.area(outline, Brush::solid(colour), canvas_.pen(colour, 0.5));
                combined_.push_back(&shape);
            } else {
                canvas_.area(outlineOf(shape), Brush::solid(colour), canvas_.pen(borderColour, 0.45));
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
        return *theme.table->layer->content->shapes[row.feature];
    }

    // The size of the largest mark, such that the marks of a whole map have room.
    double usualMarkSize(const Theme& theme) const {
        const Point size = canvas_.size();
        const auto count = static_cast<double>(theme.table->rows.size());
        const Box& visible = canvas_.visible();
        return std::min(
            {0.4 * std::sqrt(size.x * size.y / count), 0.15 * visible.width(), 0.2 * visible.height()});
    }

    double scaledMarkSize(const Theme& theme, double setting) const {
        return usualMarkSize(theme) * std::clamp(setting / usualChartSize, 0.05, 20.0);
    }

    // The largest first, so that they hide no small ones.
    std::vector<const Row*> rowsInView(const Theme& theme, auto sizeOf) const {
        std::vector<const Row*> rows;
        for (const auto& [feature, row] : theme.table->rows) {
            if (sizeOf(row) > 0 && isInView(shapeOf(theme, row))) rows.push_back(&row);
        }
        std::ranges::stable_sort(rows, std::greater(), [&](const Row* row) { return sizeOf(*row); });
        return rows;
    }

    // Where a mark of that size stands. It leaves room for its label below, and keeps others away.
    Point placeMark(const Theme& theme, const Row& row, double width, double height) {
        const Shape& shape = shapeOf(theme, row);
        Point centre = toCanvas_(shape.anchor);
        if (theme.table->layer->isLabelled && !shape.isPlace()) centre.y -= canvas_.points(4);
        taken_.push_back(marks_[&shape] = boxAround(centre, width, height));
        return centre;
    }

    void drawDots(const Theme& theme) {
        constexpr int mostTries = 200;
        const double value = valueOfDot(theme), diameter = canvas_.points(dotDiameterInPoints(theme));
        for (const Row* row : rowsInView(theme, [&](const Row& each) { return theme.firstValue(each); })) {
            const std::vector<Ring> outline = outlineOf(shapeOf(theme, *row));
            const std::vector<Box> parts = boxesOf(outline);
            const Box label = labelClearing(theme, *row);
            // The same dots at every run, and on every machine.
            std::mt19937 random(static_cast<std::uint32_t>(row->feature));
            const auto share = [&] { return static_cast<double>(random()) / std::mt19937::max(); };
            for (auto left = std::lround(theme.firstValue(*row) / value); left > 0 && !parts.empty();
                 --left) {
                for (int tries = 0; tries < mostTries; ++tries) {
                    const Box& part = pickByArea(parts, share());
                    const Point dot{std::lerp(part.low.x, part.high.x, share()),
                                    std::lerp(part.low.y, part.high.y, share())};
                    const bool isOnLabel = tries < mostTries / 2 && label.overlaps({dot, dot});
                    if (isOnLabel || !isInside(dot, outline)) continue;
                    canvas_.circle(dot, diameter, Brush::solid(dotColour), Canvas::noPen);
                    break;
                }
            }
        }
    }

    // Around the rings, those that overlap as one: islands lie far apart, with nothing to hit between.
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
            if ((rest -= box.width() * box.height()) <= 0) return box;
        }
        return boxes.back();
    }

    void drawSymbols(Theme& theme) {
        const double largest = largestValueOf(theme);
        theme.largestSymbol =
            scaledMarkSize(theme, usualChartSize * pointSizeOf(*theme.symbolLook->symbolFont) / 18);
        const auto sizeOf = [&](const Row& row) { return std::abs(theme.firstValue(row)); };
        for (const Row* row : rowsInView(theme, sizeOf)) {
            const double diameter =
                std::max(theme.largestSymbol * std::sqrt(sizeOf(*row) / largest), canvas_.points(2));
            drawSymbol(canvas_, theme, placeMark(theme, *row, diameter, diameter), diameter,
                       theme.firstValue(*row) < 0);
        }
    }

    // Negative values are no part of a whole.
    void drawPies(const Theme& theme) {
        const auto totalOf = [&](const Row& row) {
            double total = 0;
            for (const std::size_t index : theme.shown) total += std::max(row.values[index], 0.0);
            return total;
        };
        double largest = 0;
        for (const auto& [feature, row] : theme.table->rows) largest = std::max(largest, totalOf(row));
        const double size = scaledMarkSize(theme, theme.chartSize);
        for (const Row* row : rowsInView(theme, totalOf)) {
            const double total = totalOf(*row);
            const double diameter =
                std::max(size * (theme.piesShowTotals ? std::sqrt(total / largest) : 0.8), canvas_.points(4));
            const Point centre = placeMark(theme, *row, diameter, diameter);
            double turned = 0;
            for (std::size_t i = 0; i < theme.shown.size(); ++i) {
                const double share = row->values[theme.shown[i]] / total;
                if (share <= 0) continue;
                canvas_.area({sliceOf(centre, diameter / 2, turned, share)}, Brush::solid(seriesColour(i)),
                             canvas_.pen(white, 0.5));
                turned += share;
            }
        }
    }

    // Clockwise from the top, in whole turns.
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
        const double tallest = scaledMarkSize(theme, theme.chartSize);
        const double barWidth = scaledMarkSize(theme, theme.chartWidth) / std::max(count * 1.15, 4.5);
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
                            Brush::solid(seriesColour(i)), canvas_.pen(white, 0.4));
            }
            const double overhang = canvas_.points(1.5);
            canvas_.line({foot.x - overhang, foot.y}, {foot.x + width + overhang, foot.y},
                         canvas_.pen(ink, 0.5));
        }
    }

    // --- Texts

    void drawTitle() {
        if (map_.title.empty()) return;
        const Box& visible = canvas_.visible();
        IFontDisp& described = *map_.titleLook->textFont;
        const double band = canvas_.size().y * map_.titleShare();
        const double usualHeight = canvas_.font(described, printFontScale).height;
        const TextFont font = canvas_.font(described, printFontScale * std::min(1.0, band / usualHeight));
        const CString title = canvas_.fitted(map_.title, font, visible.width() * 0.96);
        const double width = canvas_.widthOf(title, font);
        const double height = std::min(band, font.height * 1.4);
        const Box plate =
            boxAround({visible.centre().x, visible.low.y + height / 2}, width + font.height, height);
        // A map that is cropped or zoomed reaches under it.
        canvas_.box(plate, Brush::solid(map_.backColour), Canvas::noPen);
        canvas_.text({plate.centre().x - width / 2, plate.centre().y - font.height / 2}, title, font, ink);
        taken_.push_back(plate);
    }

    // Empty where the region is too narrow for the text.
    Box labelPlace(const Shape& shape, TextView text, const TextFont& font) {
        const double width = canvas_.widthOf(text, font);
        if (text.empty() || (!shape.isPlace() && width > 1.1 * shape.room * toCanvas_.scale.x)) return {};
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

    Box labelClearing(const Theme& theme, const Row& row) {
        const Layer& layer = *theme.table->layer;
        if (!showsLabels(layer)) return {};
        const TextFont font = canvas_.font(*layer.labels.look->textFont, printFontScale);
        const Box place = labelPlace(shapeOf(theme, row), layer.keyOf(row.feature), font);
        return place.isEmpty()
                   ? place
                   : boxAround(place.centre(), place.width() + font.height / 2, font.height * 1.1);
    }

    bool isCombinedIntoAnother(const Layer& layer, const Shape& shape) const {
        return !layer.created && std::ranges::any_of(combined_, [&](const Shape* whole) {
            return whole->bounds.overlaps({shape.anchor, shape.anchor}) &&
                   isInside(shape.anchor, whole->rings);
        });
    }

    void drawLabels(const Layer& layer) {
        if (!showsLabels(layer)) return;
        const Labels& labels = layer.labels;
        const TextFont font = canvas_.font(*labels.look->textFont, printFontScale);
        const Box& visible = canvas_.visible();
        std::set<CString> written;
        std::size_t left = labels.most > 0 ? static_cast<std::size_t>(labels.most) : mostLabels;
        for (std::size_t i = 0; i < layer.content->shapes.size() && left > 0; ++i) {
            const Shape& shape = *layer.content->shapes[i];
            if (!isInView(shape)) continue;
            const CString text = canvas_.fitted(layer.keyOf(i), font, visible.width());
            const Box place = labelPlace(shape, text, font);
            if (place.isEmpty() || !visible.overlaps({place.low, place.low}) ||
                !visible.overlaps({place.high, place.high}))
                continue;
            if (!labels.mayOverlap &&
                std::ranges::any_of(taken_, [&](const Box& box) { return box.overlaps(place); }))
                continue;
            if (isCombinedIntoAnother(layer, shape) || (!written.insert(text).second && !labels.mayRepeat))
                continue;
            canvas_.text(place.low, text, font,
                         darkShapes_.contains(&shape) && !shape.isPlace() ? white : ink);
            taken_.push_back(place);
            --left;
        }
    }

    Map& map_;
    Canvas& canvas_;
    // From degrees.
    Mapping toCanvas_;
    std::set<const Shape*> darkShapes_;
    std::vector<const Shape*> combined_;
    std::map<const Shape*, Box> marks_;
    // Where no label may go.
    std::vector<Box> taken_;
};

}  // namespace

void printMap(Map& map, DeviceContext& context, const RECT& place) {
    Canvas canvas(context, place, printUnitsPerPoint);
    if (map.isPlaceholder) {
        canvas.box({{}, canvas.size()}, Brush::solid(rgb(244, 244, 244)),
                   canvas.pen(rgb(190, 190, 190), 0.4));
    } else {
        MapPainter(map, canvas).paint();
    }
}

}  // namespace varnock::map
