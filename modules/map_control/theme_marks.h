// What the map and its legend both know of a theme's marks.
#pragma once

#include "canvas.h"

namespace varnock::map {

// Prints have 200 units to a millimetre. Their fonts are named at twice the size that they have on paper.
inline constexpr double printUnitsPerPoint = 200 * 25.4 / 72;
inline constexpr double printFontScale = 0.5;

inline constexpr COLORREF borderColour = rgb(128, 134, 142);
inline constexpr COLORREF dotColour = rgb(178, 52, 48);

// Of features that no theme colours.
COLORREF plainColourOf(const Layer& layer);
// Of the slices and bars of a value.
COLORREF seriesColour(std::size_t index);

// Of all values that the theme shows, without their signs.
double largestValueOf(const Theme& theme);
// A dot's value: round, and such that the map doesn't drown in dots.
double valueOfDot(const Theme& theme);
double dotDiameterInPoints(const Theme& theme);

// Thinner around what is small, which would be all edge otherwise.
Pen edgePen(const Canvas& canvas, COLORREF colour, double usualPoints, double size);

// The symbol's area stands for the value; for a negative one it is hollow.
void drawSymbol(Canvas& canvas, const Theme& theme, Point centre, double diameter, bool isNegative);

}  // namespace varnock::map
