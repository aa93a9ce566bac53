// The marks of a theme, which are shared by the map and its legend.
#pragma once

#include "canvas.h"

namespace varnock::map {

// Printed maps are drawn in units of 1/200 mm.
inline constexpr double printUnitsPerPoint = 200 * 25.4 / 72;
// The fonts of a map are specified at twice the size that they have on paper.
inline constexpr double printFontScale = 0.5;

inline constexpr COLORREF borderColour = rgb(128, 134, 142);
inline constexpr COLORREF dotColour = rgb(178, 52, 48);

// Returns the colour of features that no theme colours.
COLORREF plainColourOf(const Layer& layer);
// Returns the colour of a value's slices or bars.
COLORREF seriesColour(std::size_t index);

// Returns the largest of all values that the theme shows, without their signs.
double largestValueOf(const Theme& theme);
// Returns the value that each dot stands for: a round number, large enough for the dots not to cover the map.
double valueOfDot(const Theme& theme);
double dotDiameterInPoints(const Theme& theme);

// Returns a pen that is thinner for small shapes, which would otherwise consist only of their edges.
Pen edgePen(const Canvas& canvas, COLORREF colour, double maxWidthInPoints, double size);

// Draws a symbol, whose area stands for the value. For a negative value, it is hollow.
void drawSymbol(Canvas& canvas, const Theme& theme, Point centre, double diameter, bool isNegative);

}  // namespace varnock::map
