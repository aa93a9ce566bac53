// Risers and surfaces over a floor of groups and series, in parallel projection, drawn from far to near.
#include <cmath>

#include "data_marks.h"
#include "families.h"
#include "frame.h"

namespace varnock::chart {
namespace {

// A point in the box of the chart. x counts groups from the left, and z series from the front. y is the place
// on the data axis.
struct Spot {
    double x;
    double y;
    double z;
};

// All views are from the front right, so that the same walls and labels can be used. Angles are in degrees;
// `height` is the height of the walls.
struct View {
    double turn;
    double rise;
    double height;
};
constexpr View views[] = {{28, 22, 0.6},  {28, 22, 0.95}, {28, 60, 0.45}, {50, 35, 0.7},
                          {28, 22, 0.35}, {8, 20, 0.6},   {12, 32, 0.65}, {40, 16, 0.65},
                          {45, 28, 0.6},  {58, 34, 0.6},  {65, 22, 0.6},  {20, 14, 0.45},
                          {35, 45, 0.5},  {45, 70, 0.4},  {20, 38, 0.8},  {15, 9, 0.75}};

enum SolidKind : short {
    boxes = 0,
    cutCorners = 2,
    octagons = 4,
    pyramids = 5,
    honeycomb = 13,
    surfaceWithSides = 14
};
enum SolidAxis : short { groupsAxis3D, dataAxis3D, seriesAxis3D };

constexpr int slant3D = 40;
// The labels of series are staggered, so they can be closer together than lines of text.
constexpr double seriesLabelPitch = 0.8;
constexpr double deepestFloor = 1.6;

class SolidChart {
public:
    SolidChart(Canvas& canvas, const ChartData& data, const Box& area)
        : canvas_(canvas),
          data_(data),
          graph_(canvas.graph()),
          area_(area),
          groups_(data.groupCount()),
          series_(data.seriesCount()),
          view_(views[std::clamp<int>(graph_.get(attribute::viewingAngle), 1, 16) - 1]),
          labels_(canvas, data, object::dataLabelFont3D) {
        Extent extent;
        for (int series = 0; series < series_; ++series) {
            for (int group = 0; group < groups_; ++group) extent.add(data.value(series, group));
        }
        axis_ = numberAxis(canvas, dataScaleWishes(graph_, extent, Zero::always), object::dataLabelFont3D,
                           area.height() * 0.5, false);
        base_ = axis_.clampedPlaceOf(0);
    }

    void draw() {
        canvas_.hitArea({object::frame}, area_.corners());
        fit();
        drawWalls();
        for (int series = series_ - 1; series >= 0; --series) {
            for (int group = 0; group < groups_; ++group)
                data_.family() == Family::surface ? drawPatch(series, group) : drawRiser(series, group);
        }
        drawLabels();
        labels_.draw();
    }

private:
    Point project(Spot spot) const {
        return origin_ + alongX_ * spot.x + alongY_ * spot.y + alongZ_ * spot.z;
    }

    CString titleOf(Title which, Attribute<short> shows) const {
        return graph_.get(shows) ? graph_.title(which) : CString();
    }

    double widestName(int count, short font, auto nameOf, double limit) {
        double widest = 0;
        for (int n = 0; n < count; n += strideFor(count, 40.5))
            widest = std::max(widest, canvas_.widthOf(nameOf(n), canvas_.fontOf(font)));
        return std::min(widest, limit);
    }

    // Sizes the box so that it fills the room that the labels and titles leave.
    void fit() {
        room_ = area_;
        const auto titleRoom = [&](Title which, Attribute<short> shows, short object) {
            return titleOf(which, shows).empty() ? 0 : canvas_.fontOf(object).height + gap;
        };
        groupWidth_ = widestName(
            groups_, object::groupLabelFont3D, [&](int n) { return data_.groupLabel(n); },
            area_.height() * 0.33);
        seriesWidth_ = widestName(
            series_, object::seriesLabelFont3D, [&](int n) { return data_.seriesLabel(n); },
            area_.width() * 0.2);
        const double valueWidth = sideLabelsWidth(canvas_, axis_, area_);
        namesValues_ = valueWidth > 0;
        room_.left +=
            titleRoom(Title::data, attribute::showsDataTitle3D, object::dataTitle3D) + valueWidth + gap;
        room_.right -= titleRoom(Title::series, attribute::showsSeriesTitle3D, object::seriesTitle3D) +
                       seriesWidth_ + gap;
        room_.bottom -= titleRoom(Title::groups, attribute::showsGroupsTitle3D, object::groupsTitle3D) +
                        groupWidth_ * std::sin(slant3D * degree) +
                        canvas_.fontOf(object::groupLabelFont3D).height;
        room_.top += gap;

        // Makes the floor so deep that the labels of the series have room, because only these labels tell the
        // series apart if there is no legend.
        const double lineHeight = canvas_.fontOf(object::seriesLabelFont3D).height * seriesLabelPitch;
        const double natural = std::clamp(double(series_) / groups_, 0.25, 1.0);
        for (double deep = natural; deep < deepestFloor; deep += 0.05) {
            placeBox(deep);
            if (series_ == 1 || -alongZ_.y > lineHeight) return;
        }
        placeBox(natural);
    }

    // `deep` is the depth of the floor as a share of its width.
    void placeBox(double deep) {
        const double turn = view_.turn * degree, rise = view_.rise * degree;
        const Point x{std::cos(turn), std::sin(turn) * std::sin(rise)}, y{0, -view_.height * std::cos(rise)};
        const Point z = Point{std::sin(turn), -std::cos(turn) * std::sin(rise)} * deep;
        // The box may be stretched a little to use a wide or a high room.
        const double across = std::max(room_.width(), 1.0) / (x.x + z.x),
                     up = std::max(room_.height(), 1.0) / (x.y - y.y - z.y);
        const auto scaled = [&](Point p) {
            return Point{p.x * std::min(across, up * 1.7), p.y * std::min(up, across * 1.2)};
        };
        alongX_ = scaled(x) * (1.0 / groups_);
        alongY_ = scaled(y);
        alongZ_ = scaled(z) * (1.0 / series_);
        origin_ = room_.centre() - scaled(x + y + z) * 0.5;
    }

    bool hasGrid(Attribute<AxisValue> wall, SolidAxis axis) const {
        return graph_.get(wall, {}, {axis}).value;
    }

    void drawWalls() {
        const double w = groups_, d = series_;
        const auto face = [&](std::initializer_list<Spot> spots, BYTE grey) {
            canvas_.area({object::frame}, projected(spots), Brush::solid(rgb(grey, grey, grey)), gridPen);
        };
        const auto rule = [&](Attribute<AxisValue> wall, SolidAxis axis, Spot a, Spot b) {
            if (hasGrid(wall, axis)) canvas_.line({object::frame}, {project(a), project(b)}, gridPen);
        };
        face({{0, 0, 0}, {w, 0, 0}, {w, 0, d}, {0, 0, d}}, 0xEA);
        face({{0, 0, 0}, {0, 0, d}, {0, 1, d}, {0, 1, 0}}, 0xF2);
        face({{0, 0, d}, {w, 0, d}, {w, 1, d}, {0, 1, d}}, 0xF8);
        for (const Tick& tick : axis_.ticks) {
            rule(attribute::sideGrid3D, dataAxis3D, {0, tick.place, 0}, {0, tick.place, d});
            rule(attribute::backGrid3D, dataAxis3D, {0, tick.place, d}, {w, tick.place, d});
            const Point at = project({0, tick.place, 0});
            canvas_.line({object::frame}, {at, at - Point{gap / 2, 0}}, axisPen);
        }
        for (double x = 1; x < w; x += strideFor(w, 40.5)) {
            rule(attribute::floorGrid3D, groupsAxis3D, {x, 0, 0}, {x, 0, d});
            rule(attribute::backGrid3D, groupsAxis3D, {x, 0, d}, {x, 1, d});
        }
        for (double z = 1; z < d; z += strideFor(d, 40.5)) {
            rule(attribute::floorGrid3D, seriesAxis3D, {0, 0, z}, {w, 0, z});
            rule(attribute::sideGrid3D, seriesAxis3D, {0, 0, z}, {0, 1, z});
        }
        if (base_ > 0)
            canvas_.line({object::frame}, projected({{0, base_, 0}, {0, base_, d}, {w, base_, d}}), axisPen);
    }

    Points projected(std::initializer_list<Spot> spots) const {
        Points points;
        for (Spot spot : spots) points.push_back(project(spot));
        return points;
    }

    // Returns the outline of a riser seen from above, counter-clockwise, within a square of side 2.
    Points footprint() const {
        const double cut = data_.minorType() == octagons     ? 0.586
                           : data_.minorType() == cutCorners ? 0.3
                                                             : 0,
                     k = 1 - cut;
        if (cut == 0) return {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
        return {{-k, -1}, {k, -1}, {1, -k}, {1, k}, {k, 1}, {-k, 1}, {-1, k}, {-1, -k}};
    }

    void drawRiser(int series, int group) {
        const auto value = data_.value(series, group);
        if (!value) return;
        const Element element = markOf(object::riser, series, group);
        const Paint paint = data_.paint(series, group);
        const double tip = axis_.clampedPlaceOf(*value), tipSize = data_.minorType() == pyramids ? 0 : 1;
        const Points outline = footprint();
        const auto ring = [&](double y, double size) {
            Points points;
            for (Point p : outline)
                points.push_back(
                    project({group + 0.5 + 0.32 * size * p.x, y, series + 0.5 + 0.32 * size * p.y}));
            return points;
        };
        Points low = ring(base_, 1), high = ring(tip, tipSize);
        if (tip < base_) std::swap(low, high);
        for (std::size_t i = 0; i < outline.size(); ++i) {
            const std::size_t next = (i + 1) % outline.size();
            const Point a = low[next] - high[i], b = high[next] - low[i], edge = outline[next] - outline[i];
            // Skips sides that face away, whose corners are in the other order.
            if (a.x * b.y - a.y * b.x >= 0) continue;
            canvas_.area(element, {low[i], low[next], high[next], high[i]},
                         paint.shaded(1 - 0.25 * edge.y / std::hypot(edge.x, edge.y)));
        }
        if (tipSize > 0 || tip <= base_) canvas_.area(element, high, paint.shaded(1.3));
        labels_.add(series, group, *value,
                    project({group + 0.5, std::max(tip, base_), series + 0.5}) + above * (gap / 2), above);
    }

    // Returns the point of the surface for a value, above the middle of the value's cell on the floor. A
    // single series or group has two such points, 0 and 1, so that the surface is a ribbon.
    std::optional<Spot> corner(int series, int group) const {
        const auto along = [](int n, int count) { return count > 1 ? n + 0.5 : n ? 0.85 : 0.15; };
        const auto value = data_.value(series_ > 1 ? series : 0, groups_ > 1 ? group : 0);
        if (!value) return std::nullopt;
        return Spot{along(group, groups_), axis_.clampedPlaceOf(*value), along(series, series_)};
    }

    // Whether the value has enough neighbours to be part of the surface. Other values are drawn as markers.
    bool isJoined(int series, int group) const {
        const auto has = [&](int s, int g) { return corner(series + s, group + g).has_value(); };
        if (data_.minorType() == honeycomb) return has(-1, 0) || has(1, 0) || has(0, -1) || has(0, 1);
        const auto isPatch = [&](int s, int g) { return has(s, 0) + has(0, g) + has(s, g) >= 2; };
        return isPatch(-1, -1) || isPatch(-1, 1) || isPatch(1, -1) || isPatch(1, 1);
    }

    void drawPatch(int series, int group) {
        const auto a = corner(series, group), b = corner(series, group + 1);
        const auto c = corner(series + 1, group + 1), d = corner(series + 1, group);
        const Element element = markOf(object::riser, series, group);
        const Paint paint = data_.paint(series);
        const auto wall = [&](const std::optional<Spot>& from, const std::optional<Spot>& to, double light) {
            if (from && to)
                canvas_.area(element,
                             projected({*from, *to, {to->x, base_, to->z}, {from->x, base_, from->z}}),
                             paint.shaded(light));
        };
        if (data_.minorType() == honeycomb) {
            wall(a, d, 0.75);
            if (groups_ == 1) wall(b, c, 0.75);
            wall(a, b, 1.1);
        } else if (a.has_value() + b.has_value() + c.has_value() + d.has_value() >= 3) {
            Points corners;
            for (const auto& spot : {a, b, c, d}) {
                if (spot) corners.push_back(project(*spot));
            }
            // Makes slopes that rise to the right lighter. If a value is missing, the slope is that of the
            // opposite edge.
            const double front = a && b ? b->y - a->y : c->y - d->y, back = c && d ? c->y - d->y : front;
            const double light = std::clamp(1.1 + (front + back) * 0.4, 0.8, 1.45);
            const Paint lit = paint.shaded(light);
            canvas_.area(element, std::move(corners), lit.brush(),
                         lit.edge({PenStyle::solid, 6, paint.shaded(0.75).colour}));
            if (data_.minorType() == surfaceWithSides && group + 2 >= groups_) wall(b, c, 0.7);
            if (data_.minorType() == surfaceWithSides && series == 0) wall(a, b, 0.9);
        }
        if (!a) return;
        const Point at = project(*a);
        if (!isJoined(series, group)) {
            const MarkerStyle marker = markerStyleOf(graph_, data_, series);
            canvas_.marker(element, at, marker.shape, marker.size, paint);
        }
        canvas_.hitArea(element, Box::around({at}).inset(-gap, -gap).corners());
        labels_.add(series, group, *data_.value(series, group), at, above);
    }

    void drawLabels() {
        const Font& valueFont = canvas_.fontOf(object::dataLabelFont3D);
        const int valueStride = strideFor(valueFont.height * double(axis_.ticks.size() - 1), -alongY_.y);
        for (std::size_t i = 0; namesValues_ && i < axis_.ticks.size(); i += std::size_t(valueStride)) {
            const Tick& tick = axis_.ticks[i];
            canvas_.text(tick.element, tick.text, valueFont,
                         {project({0, tick.place, 0}) - Point{gap, 0}, Align::right});
        }
        const Font& groupFont = canvas_.fontOf(object::groupLabelFont3D);
        const Point across{std::sin(slant3D * degree), std::cos(slant3D * degree)};
        const int groupStride = strideFor(groupFont.height, alongX_.x * across.x + alongX_.y * across.y);
        for (int n = data_.largestGroup() % groupStride; n < groups_; n += groupStride) {
            const Point at = project({n + 0.5, 0, 0}) + Point{0, groupFont.height * 0.6};
            canvas_.text(markOf(object::groupLabel3D, none, n),
                         canvas_.fitted(data_.groupLabel(n), groupFont,
                                        std::min(groupWidth_, (at.x - area_.left) / across.y)),
                         groupFont, {at, Align::right, slant3D});
        }
        const Font& seriesFont = canvas_.fontOf(object::seriesLabelFont3D);
        const int seriesStride = strideFor(seriesFont.height * seriesLabelPitch, -alongZ_.y);
        for (int n = data_.largestSeries() % seriesStride; n < series_; n += seriesStride) {
            const Point at = project({double(groups_), 0, n + 0.5}) + Point{gap, seriesFont.height * 0.4};
            canvas_.text(markOf(object::seriesLabel3D, n),
                         canvas_.fitted(data_.seriesLabel(n), seriesFont, seriesWidth_), seriesFont, {at});
        }

        const auto title = [&](Title which, Attribute<short> shows, short object, Point edge, Point inwards) {
            const Font& font = canvas_.fontOf(object);
            const bool isLevel = inwards.x == 0;
            const double room = 2 * (isLevel ? std::min(edge.x - area_.left, area_.right - edge.x)
                                             : std::min(edge.y - area_.top, area_.bottom - edge.y));
            canvas_.text({object}, canvas_.fitted(titleOf(which, shows), font, room), font,
                         {edge + inwards * (font.height / 2), Align::centre, isLevel ? 0 : 90});
        };
        // Moves the titles inwards if the box leaves some of its room free.
        const double spare = std::max(origin_.x - room_.left, 0.0);
        title(Title::data, attribute::showsDataTitle3D, object::dataTitle3D,
              {area_.left + spare, project({0, 0.5, 0}).y}, {1, 0});
        title(Title::groups, attribute::showsGroupsTitle3D, object::groupsTitle3D,
              {project({groups_ / 2.0, 0, 0}).x, area_.bottom}, {0, -1});
        title(Title::series, attribute::showsSeriesTitle3D, object::seriesTitle3D,
              {area_.right - spare, project({double(groups_), 0, series_ / 2.0}).y}, {-1, 0});
    }

    Canvas& canvas_;
    const ChartData& data_;
    const Graph& graph_;
    Box area_;
    Box room_;  // the part of `area_` that labels and titles leave free
    int groups_;
    int series_;
    View view_;
    ValueLabels labels_;
    Axis axis_;
    double base_ = 0;  // the place of zero on the data axis
    bool namesValues_ = true;
    double groupWidth_ = 0;
    double seriesWidth_ = 0;
    Point origin_;
    Point alongX_;
    Point alongY_;
    Point alongZ_;
};

}  // namespace

void drawSolids(Canvas& canvas, const ChartData& data, const Box& area) {
    SolidChart(canvas, data, area).draw();
}

}  // namespace varnock::chart
