#include "frame.h"

#include <cmath>

namespace varnock::chart {
namespace {

constexpr int labelSlant = 45;
constexpr double slantShare = std::numbers::sqrt2 / 2;

double spacingOf(const Axis& axis, double length) {
    return axis.ticks.size() > 1 ? (axis.ticks[1].place - axis.ticks[0].place) * length : length;
}

// Returns the width of the widest label. If there are very many, measures only a sample.
double widestOf(Canvas& canvas, const Axis& axis) {
    const int stride = strideFor(double(axis.ticks.size()), 400);
    double widest = 0;
    for (std::size_t i = 0; i < axis.ticks.size(); i += std::size_t(stride))
        widest = std::max(widest, canvas.widthOf(axis.ticks[i].text, canvas.fontOf(axis.font)));
    return widest;
}

// Whether all labels are whole numbers, such as years or the days of a month.
bool hasWholeNumbers(const Axis& axis) {
    return std::ranges::all_of(axis.ticks, [](const Tick& tick) {
        return std::ranges::all_of(TextView(tick.text), [](char16_t c) { return c >= u'0' && c <= u'9'; });
    });
}

std::size_t firstShown(const Axis& axis, int stride) {
    const double position = axis.placeOf(hasWholeNumbers(axis) ? 0 : axis.named);
    const auto named = std::ranges::find_if(
        axis.ticks, [&](const Tick& tick) { return std::abs(tick.place - position) < 1e-6; });
    return named == axis.ticks.end() ? 0 : std::size_t((named - axis.ticks.begin()) % stride);
}

}  // namespace

double sideLabelsWidth(Canvas& canvas, const Axis& axis, const Box& area) {
    const double widest = widestOf(canvas, axis);
    if (axis.namesGroups) return std::min(widest, area.width() * 0.36);
    return widest <= area.width() * 0.6 ? widest : 0;
}

int strideFor(double need, double room) {
    return room > need ? 1 : int(std::min(std::ceil(need / std::max(room, 1e-3)), 1e6));
}

// The form of the labels below the frame: level on up to three lines, or else slanted, or else upright.
struct Frame::LevelLabels {
    int stride = 1;
    int lines = 1;
    int angle = 0;
    double width = 0;
    double height = 0;
};

Frame::Frame(Canvas& canvas, const Box& area, Axis groups, Axis values, bool isUpright, double depth)
    : canvas_(canvas),
      groups_(std::move(groups)),
      values_(std::move(values)),
      isUpright_(isUpright),
      depth_(depth) {
    placeAxes(area);
    drawGrid();
}

Point Frame::atPlaces(double group, double value) const {
    if (isUpright_) return {plot_.left + group * plot_.width(), plot_.bottom - value * plot_.height()};
    return {plot_.left + value * plot_.width(), plot_.top + group * plot_.height()};
}

Frame::LevelLabels Frame::planLevelLabels(const Axis& axis, double length, double maxHeight) {
    const Font& font = canvas_.fontOf(axis.font);
    const double spacing = spacingOf(axis, length);
    LevelLabels plan;
    plan.stride = strideFor(font.height * 1.45, spacing);
    const double widest = widestOf(canvas_, axis);
    plan.height = font.height;

    // Keeps numbers, such as years, level even if only some then have room, because they are easiest to read
    // that way. Keeps short names level if turning them wouldn't make room for more.
    const int levelStride = strideFor(widest + 1.5 * gap, spacing);
    const int uprightStride = strideFor(font.height * 1.05, spacing);
    if (!axis.namesGroups || (widest < font.height * 2.2 &&
                              (hasWholeNumbers(axis) || (plan.stride > 1 && levelStride <= uprightStride)))) {
        plan.stride = levelStride;
        plan.width = std::max(widest, spacing * plan.stride - gap);
        return plan;
    }
    // Turns names upright if slanting would leave some of them out, because the largest group may be among
    // these.
    if (plan.stride > 1 && uprightStride == 1) {
        plan.stride = 1;
        plan.angle = 90;
        plan.width = plan.height = std::min(widest, maxHeight * 1.4);
        return plan;
    }
    plan.width = spacing - gap;
    const int maxLines = int(std::clamp(maxHeight / font.height, 1.0, 3.0));
    int fewestLines = maxLines;  // the least number of lines that a shortened name has
    bool fit = true;
    for (std::size_t i = 0; plan.stride == 1 && i < axis.ticks.size(); ++i) {
        bool isWhole = true;
        const auto lines = canvas_.wrapped(axis.ticks[i].text, font, plan.width, maxLines, &isWhole);
        plan.lines = std::max(plan.lines, int(lines.size()));
        if (!isWhole) fewestLines = std::min(fewestLines, int(lines.size()));
        fit &= isWhole;
    }
    // Gives slanted names more height if that shows them whole.
    const double wholeHeight = (widest + font.height) * slantShare;
    const double slantedWidth =
        wholeHeight < maxHeight * 1.4 ? widest : std::max(maxHeight / slantShare - font.height, 0.0);
    // Keeps names that don't fit level if slanting would show even less of them. `levelWidth` estimates how
    // much level names show: one full line, and half of each further line.
    const double levelWidth = plan.width * (fewestLines + 1) / 2;
    if (plan.stride == 1 && (fit || (widest > slantedWidth && levelWidth > slantedWidth))) {
        plan.height = plan.lines * font.height;
    } else {
        plan.angle = labelSlant;
        plan.width = slantedWidth;
        plan.height = (plan.width + font.height) * slantShare;
    }
    return plan;
}

void Frame::drawLevelLabels(const Axis& axis, const LevelLabels& plan, const Box& area) {
    const Font& font = canvas_.fontOf(axis.font);
    for (std::size_t i = firstShown(axis, plan.stride); i < axis.ticks.size();
         i += std::size_t(plan.stride)) {
        const Tick& tick = axis.ticks[i];
        Point at{plot_.left + tick.place * plot_.width(), plot_.bottom};
        if (!axis.namesGroups || plan.stride > 1)
            canvas_.line({object::frame}, {at, at + Point{0, gap / 2}}, axisPen);
        if (plan.angle) {
            const bool isSlanted = plan.angle == labelSlant;
            const double room =
                isSlanted ? std::min(plan.width, (at.x - area.left) / slantShare) : plan.width;
            at.y += gap + (isSlanted ? font.height * slantShare / 2 : 0);
            canvas_.text(tick.element, canvas_.fitted(tick.text, font, room), font,
                         {at, Align::right, plan.angle});
            continue;
        }
        at.y += gap + font.height / 2;
        if (!axis.namesGroups) {
            // Moves a number inwards from the sides instead of shortening it, because a shortened number
            // would be wrong.
            const double half = canvas_.widthOf(tick.text, font) / 2;
            at.x = std::max(std::min(at.x, area.right - half), area.left + half);
            canvas_.label(tick.element, tick.text, font, {at, Align::centre});
            continue;
        }
        const double room = std::min(plan.width, 2 * (std::min(at.x - area.left, area.right - at.x) + gap));
        for (CString& line : canvas_.wrapped(tick.text, font, room, plan.lines)) {
            canvas_.text(tick.element, std::move(line), font, {at, Align::centre});
            at.y += font.height;
        }
    }
}

void Frame::placeAxes(Box area) {
    const Axis& level = isUpright_ ? groups_ : values_;
    const Axis& side = isUpright_ ? values_ : groups_;
    const Font &levelFont = canvas_.fontOf(level.font), &sideFont = canvas_.fontOf(side.font);
    const Font &levelTitleFont = canvas_.fontOf(level.titleObject),
               &sideTitleFont = canvas_.fontOf(side.titleObject);
    const Box outer = area;
    if (!level.title.empty()) area.bottom -= levelTitleFont.height + gap;
    if (!side.title.empty()) area.left += sideTitleFont.height + gap;

    const double sideWidth = sideLabelsWidth(canvas_, side, area);
    plot_ = {area.left + sideWidth + gap, area.top + depth_ + sideFont.height / 2, area.right - depth_,
             area.bottom};

    // Returns how far a label at one end of the axis reaches beyond the frame.
    const auto overhang = [&](const Tick& tick, double position) {
        const double half = std::min(canvas_.widthOf(tick.text, levelFont) / 2, area.width() * 0.12);
        return std::max(0.0, half - position * plot_.width());
    };
    LevelLabels plan = planLevelLabels(level, plot_.width(), area.height() * 0.33);
    if (!level.ticks.empty()) {
        const Tick &first = level.ticks.front(), &last = level.ticks.back();
        const double firstWidth = std::min(canvas_.widthOf(first.text, levelFont), plan.width);
        const double reach = plan.angle == labelSlant ? firstWidth * slantShare - first.place * plot_.width()
                             : plan.angle             ? 0
                                                      : overhang(first, first.place);
        plot_.left = std::max(plot_.left, outer.left + std::min(reach, area.width() * 0.25));
        if (!plan.angle) plot_.right = std::min(plot_.right, area.right - overhang(last, 1 - last.place));
        plan = planLevelLabels(level, plot_.width(), area.height() * 0.33);
    }
    plot_.bottom -= plan.height + gap;
    plot_.right = std::max(plot_.right, plot_.left + 1);
    plot_.bottom = std::max(plot_.bottom, plot_.top + 1);
    canvas_.hitArea({object::frame}, outer.corners());

    drawLevelLabels(level, plan, outer);
    const double spacing = spacingOf(side, plot_.height());
    const int stride = strideFor(sideFont.height, spacing);
    const int maxLines =
        side.namesGroups ? int(std::clamp((spacing - gap / 2) / sideFont.height, 1.0, 3.0)) : 1;
    for (std::size_t i = firstShown(side, stride); sideWidth > 0 && i < side.ticks.size();
         i += std::size_t(stride)) {
        const Tick& tick = side.ticks[i];
        std::vector<CString> lines = canvas_.wrapped(tick.text, sideFont, sideWidth, maxLines);
        Point at = (isUpright_ ? atPlaces(0, tick.place) : atPlaces(tick.place, 0)) -
                   Point{gap, (double(lines.size()) - 1) * sideFont.height / 2};
        for (CString& line : lines) {
            canvas_.text(tick.element, std::move(line), sideFont, {at, Align::right});
            at.y += sideFont.height;
        }
    }
    const Point middle = plot_.centre();
    canvas_.text({level.titleObject}, canvas_.fitted(level.title, levelTitleFont, plot_.width()),
                 levelTitleFont, {{middle.x, outer.bottom - levelTitleFont.height / 2}, Align::centre});
    canvas_.text({side.titleObject}, canvas_.fitted(side.title, sideTitleFont, 2 * (middle.y - outer.top)),
                 sideTitleFont, {{outer.left + sideTitleFont.height / 2, middle.y}, Align::centre, 90});
}

void Frame::drawGrid() {
    // The position of the wall with the labels, from 0 to 1 along the axis of the groups. Gridlines begin
    // there: at the left wall or, if the chart isn't upright, at the floor.
    const double near = isUpright_ ? 0 : 1;
    const auto gridLine = [&](double position, const Pen& pen) {
        const Point start = atPlaces(near, position);
        canvas_.line({object::frame}, {start, start + depth(), atPlaces(1 - near, position) + depth()}, pen);
    };
    if (depth_ > 0) {
        const Point a = atPlaces(0, values_.clampedPlaceOf(0)), b = atPlaces(1, values_.clampedPlaceOf(0));
        canvas_.area({object::frame}, {a, a + depth(), b + depth(), b}, Brush::solid(minorGridPen.colour));
    }
    const std::vector<Tick>& ticks = values_.ticks;
    for (std::size_t i = 0; i < ticks.size(); ++i) {
        if (values_.hasMinorGrid && i > 0) gridLine((ticks[i - 1].place + ticks[i].place) / 2, minorGridPen);
        if (values_.hasMajorGrid) {
            gridLine(ticks[i].place, gridPen);
        } else if (isUpright_) {
            const Point at = atPlaces(0, ticks[i].place);
            canvas_.line({object::frame}, {at, at - Point{gap / 2, 0}}, axisPen);
        }
    }
    if (!values_.hasMajorGrid) canvas_.line({object::frame}, {atPlaces(near, 0), atPlaces(near, 1)}, axisPen);
}

void Frame::drawBaseLine() {
    const double position = values_.clampedPlaceOf(0);
    canvas_.line({object::frame}, {atPlaces(0, position), atPlaces(1, position)}, axisPen);
}

}  // namespace varnock::chart
