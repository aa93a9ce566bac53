// Regions of whole device units, which say where a context may draw.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

RECT intersection(const RECT& a, const RECT& b);
RECT normalized(const RECT& rectangle);
constexpr bool isEmpty(const RECT& rectangle) {
    return rectangle.left >= rectangle.right || rectangle.top >= rectangle.bottom;
}

// A region, stored as rectangles that don't overlap.
class Region {
public:
    Region() = default;
    explicit Region(const RECT& rectangle);
    explicit Region(const std::vector<RECT>& rectangles);

    const std::vector<RECT>& rectangles() const noexcept { return rectangles_; }
    bool empty() const noexcept { return rectangles_.empty(); }
    // Returns an empty box at 0 for an empty region.
    RECT box() const noexcept;

    // Replace the region by a rectangle, or reduce it to its part inside one. Both functions reuse the
    // region's memory.
    void assign(const RECT& rectangle);
    void intersect(const RECT& rectangle);
    void intersect(const Region& other);
    void unite(const Region& other);
    void subtract(const Region& other);
    void offset(LONG dx, LONG dy);

    friend bool operator==(const Region&, const Region&) = default;

private:
    std::vector<RECT> rectangles_;
};

}  // namespace varnock
