// Rows and columns of grids behave alike, each along its own axis.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

enum class GridAxis : BYTE { rows, columns };

inline constexpr std::array<GridAxis, 2> gridAxes{GridAxis::rows, GridAxis::columns};

constexpr GridAxis otherAxis(GridAxis axis) noexcept {
    return axis == GridAxis::rows ? GridAxis::columns : GridAxis::rows;
}

// One for the rows and one for the columns.
template <class T>
struct PerAxis {
    T rows{};
    T columns{};

    T& operator[](GridAxis axis) noexcept { return axis == GridAxis::rows ? rows : columns; }
    const T& operator[](GridAxis axis) const noexcept { return axis == GridAxis::rows ? rows : columns; }
    void swapAxes() noexcept { std::swap(rows, columns); }
};

}  // namespace varnock
