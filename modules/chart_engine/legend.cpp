#include "legend.h"

#include <cmath>

#include "data_marks.h"
#include "families.h"
#include "number_text.h"

namespace varnock::chart {
namespace {

enum LegendSide : short { legendRight = 1, legendLeft = 2, legendBelow = 3 };

struct LegendEntry {
    Element element;
    CString name;
    CString figures[2];  // of a slice: its amount and its share
    double nameWidth = 0;

    int index() const { return std::max(element.series, element.group); }
};

// Whether the legend repeats the names at the axis. Such a legend is only worth its room if it is complete.
bool repeatsAxis(const ChartData& data) {
    return data.coloursByGroup() && data.family() != Family::dial;
}

int entryCountOf(const ChartData& data) {
    const bool hasColours =
        data.family() != Family::stock && (data.family() != Family::spans || data.coloursByGroup());
    if (!hasColours || data.groupCount() == 0) return 0;
    if (!data.coloursByGroup()) return data.seriesCount();
    // Leaves out a legend that repeats the axis if there are more groups than colours, because the darker
    // shades that follow can't be told apart at a glance.
    return repeatsAxis(data) && data.groupCount() > paletteSize ? 0 : data.groupCount();
}

std::vector<LegendEntry> legendEntries(const Graph& graph, const ChartData& data, int count) {
    const short layout =
        data.family() == Family::pies && pieCount(data) == 1 ? graph.get(attribute::pieLegendLayout) : 0;
    const double total = layout ? pieTotal(data, 0) : 0;
    const NumberFormat amountFormat = sliceAmountFormat(graph, data);
    // Chooses the largest entries if there isn't room for all.
    std::vector<std::pair<double, int>> order;
    for (int n = 0; n < entryCountOf(data); ++n)
        order.emplace_back(-(data.coloursByGroup() ? data.sizeOfGroup(n) : data.sizeOfSeries(n)), n);
    std::ranges::sort(order);
    order.resize(static_cast<std::size_t>(count));

    std::vector<LegendEntry> entries;
    for (const auto& [size, n] : order) {
        LegendEntry& entry = entries.emplace_back();
        entry.element =
            data.coloursByGroup() ? markOf(object::legendEntry, none, n) : markOf(object::legendEntry, n);
        entry.name = data.coloursByGroup() ? data.groupLabel(n) : data.seriesLabel(n);
        if (const auto value = layout ? data.value(n, 0) : std::nullopt) {
            if (layout == 3 || layout == 4) entry.figures[0] = numberText(*value, amountFormat);
            if ((layout == 3 || layout == 5) && *value >= 0 && total > 0)
                entry.figures[1] = shareText(*value / total);
        }
    }
    return entries;
}

void drawSwatch(Canvas& canvas, const ChartData& data, const LegendEntry& entry, const Box& box) {
    const int index = entry.index();
    const Element element = entry.element;
    const Paint paint = data.paint(index);
    const Point centre = box.centre();
    const bool hasLine = data.family() == Family::lines || data.family() == Family::radar;
    if (hasLine) canvas.line(element, {{box.left, centre.y}, {box.right, centre.y}}, paint.linePen());
    if (hasLine || data.family() == Family::scatter) {
        const MarkerStyle marker = markerStyleOf(canvas.graph(), data, index);
        if (marker.isShown)
            canvas.marker(element, centre, marker.shape, std::min(marker.size, box.height()), paint);
    } else {
        canvas.area(element, box.corners(), paint);
    }
}

// The entries in rows and columns, with the widths that they share.
struct LegendLayout {
    static constexpr double between = 2.5 * gap;

    std::vector<LegendEntry> entries;  // the largest entries, of which the first `shown` have room
    double nameWidth = 0;
    double figureWidths[2] = {};
    double besideName = 0;
    // Whether all entries are on one line, in which each name takes only the room that it needs.
    bool isOneLine = false;
    int shown = 0, rows = 0, columns = 0;
    double width = 0, height = 0;
};

double rowHeightOf(const Font& font) {
    return font.height * 1.2;
}

Point swatchSize(const ChartData& data, const Font& font) {
    const bool hasLine = data.family() == Family::lines || data.family() == Family::radar;
    const double height = font.height * 0.62;
    return {hasLine ? font.height * 1.3 : height, height};
}

// Returns none if there is no room for a useful legend.
std::optional<LegendLayout> layOutLegend(Canvas& canvas, const ChartData& data, int count, bool isBelow,
                                         Point most) {
    const Font& font = canvas.fontOf(object::legendEntry);
    const int maxRows = int(std::clamp(most.y / rowHeightOf(font), 0.0, 200.0));
    constexpr double between = LegendLayout::between;
    const auto columnsFor = [&](double width) {
        return int(std::clamp((most.x + between) / (width + between), 1.0, 20.0));
    };

    LegendLayout made;
    made.entries =
        legendEntries(canvas.graph(), data, std::min(count, maxRows * columnsFor(font.height * 2)));
    for (LegendEntry& entry : made.entries) {
        entry.nameWidth = canvas.widthOf(entry.name, font);
        made.nameWidth = std::max(made.nameWidth, entry.nameWidth);
        for (int i : {0, 1}) {
            if (!entry.figures[i].empty())
                made.figureWidths[i] =
                    std::max(made.figureWidths[i], canvas.widthOf(entry.figures[i], font) + 1.5 * gap);
        }
    }
    made.besideName = swatchSize(data, font).x + gap + made.figureWidths[0] + made.figureWidths[1];
    if (repeatsAxis(data) && made.nameWidth > most.x - made.besideName) return std::nullopt;
    made.nameWidth = std::min(made.nameWidth, most.x - made.besideName);
    if (made.entries.empty() || made.nameWidth <= 0) return std::nullopt;
    // Shortens the names if that makes room for all, unless too little of them would be left.
    const int wantedColumns = (count + maxRows - 1) / maxRows;
    const double shortened = (most.x + between) / wantedColumns - between - made.besideName;
    if (shortened >= font.height * 5) made.nameWidth = std::min(made.nameWidth, shortened);

    const double entryWidth = made.besideName + made.nameWidth;
    double lineWidth = count * (made.besideName + between) - between;
    for (const LegendEntry& entry : made.entries) lineWidth += entry.nameWidth;
    made.isOneLine = isBelow && std::ssize(made.entries) == count && lineWidth <= most.x;
    const int maxColumns = made.isOneLine ? count : columnsFor(entryWidth - 1);
    made.shown = std::min(int(made.entries.size()), maxRows * maxColumns);
    if (repeatsAxis(data) && made.shown < count) return std::nullopt;
    made.rows = isBelow ? (made.shown + maxColumns - 1) / maxColumns : std::min(made.shown, maxRows);
    made.columns = (made.shown + made.rows - 1) / made.rows;
    made.width = made.isOneLine ? lineWidth : made.columns * (entryWidth + between) - between;
    made.height = made.rows * rowHeightOf(font);
    // Sorts the named entries as they are in the chart. "…" replaces the last one if some are missing.
    const auto named = made.entries.begin() + made.shown - (made.shown < count ? 1 : 0);
    std::ranges::sort(made.entries.begin(), named, {}, &LegendEntry::index);
    return made;
}

// Takes the legend's room from the area, and returns the corner of that room.
Point takeRoom(Box& area, short side, double width, double height) {
    Point corner = area.centre() - Point{width, height} * 0.5;
    if (side == legendBelow) {
        corner.y = area.bottom - height;
        area.bottom = corner.y - 2 * gap;
    } else if (side == legendLeft) {
        corner.x = area.left;
        area.left += width + 3 * gap;
    } else {
        corner.x = area.right - width;
        area.right = corner.x - 3 * gap;
    }
    return corner;
}

void drawEntries(Canvas& canvas, const ChartData& data, const LegendLayout& layout, int count, bool isBelow,
                 Point corner) {
    const Font& font = canvas.fontOf(object::legendEntry);
    const Point swatch = swatchSize(data, font);
    double usedOfLine = 0;
    for (int n = 0; n < layout.shown; ++n) {
        const LegendEntry& entry = layout.entries[std::size_t(n)];
        const int row = isBelow ? n / layout.columns : n % layout.rows,
                  column = isBelow ? n % layout.columns : n / layout.rows;
        const double nameRoom = layout.isOneLine ? entry.nameWidth : layout.nameWidth,
                     end = layout.besideName + nameRoom;
        const Point at = corner + Point{layout.isOneLine ? usedOfLine : column * (end + layout.between),
                                        (row + 0.5) * rowHeightOf(font)};
        usedOfLine += end + layout.between;
        if (n == layout.shown - 1 && layout.shown < count) {
            canvas.text({object::legendBox}, u"…", font, {at});
            break;
        }
        drawSwatch(canvas, data, entry, {at.x, at.y - swatch.y / 2, at.x + swatch.x, at.y + swatch.y / 2});
        canvas.text(entry.element, canvas.fitted(entry.name, font, nameRoom), font,
                    {at + Point{swatch.x + gap, 0}});
        canvas.text(entry.element, entry.figures[0], font,
                    {at + Point{end - layout.figureWidths[1], 0}, Align::right});
        canvas.text(entry.element, entry.figures[1], font, {at + Point{end, 0}, Align::right});
    }
}

}  // namespace

void drawLegend(Canvas& canvas, const ChartData& data, Box& area) {
    const Graph& graph = canvas.graph();
    const int count = entryCountOf(data);
    if (!graph.get(attribute::showsLegend) || graph.get(attribute::isRemoved, {object::legendBox}) || !count)
        return;

    const short side = graph.get(attribute::legendPosition);
    const bool isBelow = side == legendBelow;
    const auto moved = canvas.movedPlace({object::legendBox});
    Point most = moved ? Point{moved->width(), moved->height()}
                       : Point{area.width() * (isBelow ? 1 : 0.36), area.height() * (isBelow ? 0.28 : 1)};
    // Gives the legend all the width beside a single pie, because a pie is no wider than the chart is high.
    if (!moved && !isBelow && data.family() == Family::pies && pieCount(data) == 1)
        most.x = std::max(most.x, area.width() - area.height() - 3 * gap);
    const auto layout = layOutLegend(canvas, data, count, isBelow, most);
    if (!layout) return;

    // A legend that was moved is drawn over the chart, which keeps its whole room.
    const Point corner = moved ? moved->centre() - Point{layout->width, layout->height} * 0.5
                               : takeRoom(area, side, layout->width, layout->height);
    const Box box{corner.x, corner.y, corner.x + layout->width, corner.y + layout->height};
    canvas.hitArea({object::legendBox}, box.inset(-gap, -gap).corners());
    canvas.keepLabelsOff(box);
    drawEntries(canvas, data, *layout, count, isBelow, corner);
}

}  // namespace varnock::chart
