// Pens and brushes for lines and areas. They are plain values: selecting one copies it.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

// Colours are 0x00BBGGRR.
constexpr COLORREF rgb(BYTE red, BYTE green, BYTE blue) {
    return red | static_cast<COLORREF>(green) << 8 | static_cast<COLORREF>(blue) << 16;
}
constexpr BYTE redOf(COLORREF colour) {
    return static_cast<BYTE>(colour);
}
constexpr BYTE greenOf(COLORREF colour) {
    return static_cast<BYTE>(colour >> 8);
}
constexpr BYTE blueOf(COLORREF colour) {
    return static_cast<BYTE>(colour >> 16);
}

inline constexpr COLORREF black = 0x000000;
inline constexpr COLORREF white = 0xFFFFFF;

enum class PenStyle : int {
    solid = 0,
    dash = 1,
    dot = 2,
    dashDot = 3,
    dashDotDot = 4,
    none = 5,
    insideFrame = 6
};
enum class LineCap : int { round = 0, square = 1, flat = 2 };
enum class LineJoin : int { round = 0, bevel = 1, miter = 2 };

struct Pen {
    PenStyle style = PenStyle::solid;
    LONG width = 0;  // logical units; 0 is one device unit at any scale
    COLORREF colour = black;
    LineCap cap = LineCap::round;
    LineJoin join = LineJoin::round;

    friend bool operator==(const Pen&, const Pen&) = default;
};

enum class BrushStyle : int { solid = 0, none = 1, hatched = 2 };
enum class Hatch : int {
    horizontal = 0,
    vertical = 1,
    forwardDiagonal = 2,
    backwardDiagonal = 3,
    cross = 4,
    diagonalCross = 5
};

struct Brush {
    BrushStyle style = BrushStyle::solid;
    COLORREF colour = white;
    Hatch hatch = Hatch::horizontal;

    static constexpr Brush solid(COLORREF colour) { return {BrushStyle::solid, colour, Hatch::horizontal}; }
    static constexpr Brush hatched(Hatch hatch, COLORREF colour) {
        return {BrushStyle::hatched, colour, hatch};
    }
    static constexpr Brush none() { return {BrushStyle::none, white, Hatch::horizontal}; }

    friend bool operator==(const Brush&, const Brush&) = default;
};

enum class FillMode : int { alternate = 1, winding = 2 };
enum class StretchMode : int { blackOnWhite = 1, whiteOnBlack = 2, colourOnColour = 3, halftone = 4 };

}  // namespace varnock
