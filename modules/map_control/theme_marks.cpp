#include "theme_marks.h"

#include <cmath>

#include "ranges.h"

namespace varnock::map {

COLORREF plainColourOf(const Layer& layer) {
    // Lightens the colour, so that the data stands out against it.
    return blend(layer.hasOwnLook ? layer.look->fillColour : rgb(214, 208, 190), white, 0.68);
}

COLORREF seriesColour(std::size_t index) {
    constexpr COLORREF palette[] = {
        rgb(58, 112, 168), rgb(232, 146, 58), rgb(84, 158, 110), rgb(200, 82, 80),   rgb(138, 112, 176),
        rgb(92, 176, 188), rgb(222, 190, 78), rgb(150, 112, 90), rgb(216, 134, 172), rgb(122, 130, 140)};
    const COLORREF colour = palette[index % std::size(palette)];
    return index < std::size(palette) ? colour : blend(colour, white, 0.5);
}

double largestValueOf(const Theme& theme) {
    double largest = 0;
    for (const Row& row : theme.table->rows) {
        for (const std::size_t index : theme.shown) largest = std::max(largest, std::abs(row.values[index]));
    }
    return largest;
}

double valueOfDot(const Theme& theme) {
    const double maxDots = theme.hasLargeDots ? 900 : 2200;
    double total = 0;
    bool areWhole = true;
    for (const Row& row : theme.table->rows) {
        const double value = std::max(theme.firstValue(row), 0.0);
        total += value;
        areWhole &= value == std::floor(value);
    }
    // If all values are whole numbers, a dot stands for at least 1.
    return roundUpward(std::max(total / maxDots, areWhole ? 1 : 1e-12));
}

double dotDiameterInPoints(const Theme& theme) {
    return theme.hasLargeDots ? 3.2 : 1.9;
}

Pen edgePen(const Canvas& canvas, COLORREF colour, double maxWidthInPoints, double size) {
    constexpr double fullFromPoints = 12;
    return canvas.pen(colour, maxWidthInPoints * std::min(size / canvas.points(fullFromPoints), 1.0));
}

void drawSymbol(Canvas& canvas, const Theme& theme, Point centre, double diameter, bool isNegative) {
    const Look& look = *theme.symbolLook;
    const Pen edge = isNegative ? edgePen(canvas, look.symbolColour, 1, diameter * 2)
                                : edgePen(canvas, look.symbolEdgeColour, 0.6, diameter);
    canvas.circle(centre, diameter, Brush::solid(isNegative ? white : look.symbolColour), edge);
}

}  // namespace varnock::map
