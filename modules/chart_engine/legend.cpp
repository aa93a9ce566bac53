#include "legend.h"

#include <numeric>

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
};

// A legend that repeats the axis is worth its room only while it is whole.
bool repeatsAxis(const ChartData& data) {
    return data.coloursByGroup() && data.family() != Family::dial;
}

int entryCountOf(const ChartData& data) {
    const bool hasColours =
        data.family() != Family::stock && (data.family() != Family::spans || data.coloursByGroup());
    if (!hasColours || data.groupCount() == 0) return 0;
    if (!data.coloursByGroup()) return data.seriesCount();
    // In its second round the palette is too dark to be told apart at a glance.
    return repeatsAxis(data) && data.groupCount() > paletteSize ? 0 : data.groupCount();
}

std::vector<LegendEntry> legendEntries(const Graph& graph, const ChartData& data, int count) {
    const short layout =
        data.family() == Family::pies && pieCount(data) == 1 ? graph.get(attribute::pieLegendLayout) : 0;
    const double total = layout ? pieTotal(data, 0) : 0;
    const NumberFormat amountFormat = sliceAmountFormat(graph, data);
    std::vector<int> order(static_cast<std::size_t>(layout ? data.seriesCount() : count));
    std::iota(order.begin(), order.end(), 0);
    // Of many slices not all will be named, and then the largest should be.
    if (layout && data.seriesCount() > paletteSize)
        std::ranges::stable_sort(order, {}, [&](int slice) { return -data.value(slice, 0).value_or(0); });
    order.resize(static_cast<std::size_t>(count));

    std::vector<LegendEntry> entries;
    for (const int n : order) {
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

void drawSwatch(Canvas& canvas, const ChartData& data, Element element, const Box& box) {
    const int index = std::max(element.series, element.group);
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

}  // namespace

void drawLegend(Canvas& canvas, const ChartData& data, Box& area) {
    const Graph& graph = canvas.graph();
    const int count = entryCountOf(data);
    if (!graph.get(attribute::showsLegend) || graph.get(attribute::isRemoved, {object::legendBox}) || !count)
        return;

    const Font& font = canvas.fontOf(object::legendEntry);
    const short side = graph.get(attribute::legendPosition);
    const auto moved = canvas.movedPlace({object::legendBox});
    const double mostWidth = moved ? moved->width() : area.width() * (side == legendBelow ? 1 : 0.36);
    const double mostHeight = moved ? moved->height() : area.height() * (side == legendBelow ? 0.28 : 1);
    const double rowHeight = font.height * 1.2, between = 2.5 * gap;
    const bool hasLine = data.family() == Family::lines || data.family() == Family::radar;
    const double swatchHeight = font.height * 0.62, swatchWidth = hasLine ? font.height * 1.3 : swatchHeight;
    const int mostRows = int(std::clamp(mostHeight / rowHeight, 0.0, 200.0));
    const auto columnsFor = [&](double width) {
        return int(std::clamp((mostWidth + between) / (width + between), 1.0, 20.0));
    };

    // Only those are measured that could have room.
    const auto entries = legendEntries(graph, data, std::min(count, mostRows * columnsFor(font.height * 2)));
    double nameWidth = 0, figureWidths[2] = {};
    std::vector<double> ownNameWidths;
    for (const LegendEntry& entry : entries) {
        nameWidth = std::max(nameWidth, ownNameWidths.emplace_back(canvas.widthOf(entry.name, font)));
        for (int i : {0, 1}) {
            if (!entry.figures[i].empty())
                figureWidths[i] =
                    std::max(figureWidths[i], canvas.widthOf(entry.figures[i], font) + 1.5 * gap);
        }
    }
    const double besideName = swatchWidth + gap + figureWidths[0] + figureWidths[1];
    if (repeatsAxis(data) && nameWidth > mostWidth - besideName) return;
    nameWidth = std::min(nameWidth, mostWidth - besideName);
    if (entries.empty() || nameWidth <= 0) return;
    // Shortened names are better than missing ones, as long as they still say something.
    const int wantedColumns = (count + mostRows - 1) / mostRows;
    const double shortened = (mostWidth + between) / wantedColumns - between - besideName;
    if (shortened >= font.height * 5) nameWidth = std::min(nameWidth, shortened);

    const double entryWidth = besideName + nameWidth;
    // In a single line nothing stands below anything, and each name takes only the room that it needs.
    const double lineWidth =
        std::reduce(ownNameWidths.begin(), ownNameWidths.end(), count * (besideName + between) - between);
    const bool isOneLine = side == legendBelow && std::ssize(entries) == count && lineWidth <= mostWidth;
    const int mostColumns = isOneLine ? count : columnsFor(entryWidth - 1);
    const int shown = std::min(int(entries.size()), mostRows * mostColumns);
    const int rows =
        side == legendBelow ? (shown + mostColumns - 1) / mostColumns : std::min(shown, mostRows);
    const int columns = (shown + rows - 1) / rows;
    const double width = isOneLine ? lineWidth : columns * (entryWidth + between) - between,
                 height = rows * rowHeight;

    Point corner = moved.value_or(area).centre() - Point{width, height} * 0.5;
    if (moved) {
        // Once moved, the legend floats above the chart, which keeps its whole room.
    } else if (side == legendBelow) {
        corner.y = area.bottom - height;
        area.bottom = corner.y - 2 * gap;
    } else if (side == legendLeft) {
        corner.x = area.left;
        area.left += width + 3 * gap;
    } else {
        corner.x = area.right - width;
        area.right = corner.x - 3 * gap;
    }
    const Box box{corner.x, corner.y, corner.x + width, corner.y + height};
    canvas.hitArea({object::legendBox}, box.inset(-gap, -gap).corners());
    canvas.keepLabelsOff(box);

    double usedOfLine = 0;
    for (int n = 0; n < shown; ++n) {
        const LegendEntry& entry = entries[std::size_t(n)];
        const int row = side == legendBelow ? n / columns : n % rows,
                  column = side == legendBelow ? n % columns : n / rows;
        const double nameRoom = isOneLine ? ownNameWidths[std::size_t(n)] : nameWidth,
                     end = besideName + nameRoom;
        const Point at =
            corner + Point{isOneLine ? usedOfLine : column * (end + between), (row + 0.5) * rowHeight};
        usedOfLine += end + between;
        if (n == shown - 1 && shown < count) {
            canvas.text({object::legendBox}, u"…", font, {at});
            break;
        }
        drawSwatch(canvas, data, entry.element,
                   {at.x, at.y - swatchHeight / 2, at.x + swatchWidth, at.y + swatchHeight / 2});
        canvas.text(entry.element, canvas.fitted(entry.name, font, nameRoom), font,
                    {at + Point{swatchWidth + gap, 0}});
        canvas.text(entry.element, entry.figures[0], font,
                    {at + Point{end - figureWidths[1], 0}, Align::right});
        canvas.text(entry.element, entry.figures[1], font, {at + Point{end, 0}, Align::right});
    }
}

}  // namespace varnock::chart
