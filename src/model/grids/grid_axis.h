// The two axes of a grid. Rows and columns behave alike, each along its own axis.
#pragma once

#include <algorithm>
#include <array>

#include "model/objects/lengths.h"

namespace varnock {

enum class GridAxis : BYTE { rows, columns };

inline constexpr std::array<GridAxis, 2> gridAxes{GridAxis::rows, GridAxis::columns};

constexpr GridAxis otherAxis(GridAxis axis) noexcept {
    return axis == GridAxis::rows ? GridAxis::columns : GridAxis::rows;
}

// A value for the rows and one for the columns.
template <class T>
struct PerAxis {
    T rows{};
    T columns{};

    T& operator[](GridAxis axis) noexcept { return axis == GridAxis::rows ? rows : columns; }
    const T& operator[](GridAxis axis) const noexcept { return axis == GridAxis::rows ? rows : columns; }
    void swapAxes() noexcept { std::swap(rows, columns); }
    friend bool operator==(const PerAxis&, const PerAxis&) = default;
};

// The height of a row or the width of a column.
template <class Size>
constexpr auto& thicknessOf(GridAxis axis, Size&& size) noexcept {
    return axis == GridAxis::rows ? size.cy : size.cx;
}
// The width of a row or the height of a column.
template <class Size>
constexpr auto& depthOf(GridAxis axis, Size&& size) noexcept {
    return axis == GridAxis::rows ? size.cx : size.cy;
}

// A sum of lengths. It has 64 bits, because damaged files may contain huge lengths. `keptLength` limits the
// sum before it is stored.
using GridLength = std::int64_t;
constexpr LONG keptLength(GridLength length) noexcept {
    return static_cast<LONG>(std::clamp<GridLength>(length, -maxLength, maxLength));
}

}  // namespace varnock
