/*
 * Combines regions by turning their lists of rectangles into cairo regions, applying cairo's
 * operation and reading the rectangles back. Cutting to a single rectangle, moving and measuring
 * work on the list directly. Both ways leave out empty rectangles, so a region is empty exactly
 * when its list is.
 */
#include "platform/drawing/region.h"

#include <cairo.h>

#include <algorithm>
#include <memory>
#include <new>

namespace varnock {

namespace {

struct RegionCloser {
    void operator()(cairo_region_t* region) const { cairo_region_destroy(region); }
};
using RegionHandle = std::unique_ptr<cairo_region_t, RegionCloser>;

// Limits edges, so that the distance between two of them fits in the 32 bits that cairo has for it.
constexpr LONG furthestEdge = 1 << 29;

// Throws if memory is exhausted, because cairo then returns an empty region, which would clip everything
// away.
void requireRegion(cairo_status_t status) {
    if (status != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
}

RegionHandle toHandle(const std::vector<RECT>& rectangles) {
    std::vector<cairo_rectangle_int_t> boxes;
    for (const RECT& r : rectangles) {
        const LONG left = std::clamp(r.left, -furthestEdge, furthestEdge);
        const LONG top = std::clamp(r.top, -furthestEdge, furthestEdge);
        const LONG right = std::clamp(r.right, -furthestEdge, furthestEdge);
        const LONG bottom = std::clamp(r.bottom, -furthestEdge, furthestEdge);
        // Tests the limited edges: a rectangle from furthestEdge + 5 to furthestEdge + 10 shrinks
        // to no width and is dropped.
        if (left < right && top < bottom) boxes.push_back({left, top, right - left, bottom - top});
    }
    RegionHandle region(cairo_region_create_rectangles(boxes.data(), static_cast<int>(boxes.size())));
    requireRegion(cairo_region_status(region.get()));
    return region;
}

std::vector<RECT> fromHandle(const cairo_region_t* region) {
    std::vector<RECT> result;
    for (int i = 0; i < cairo_region_num_rectangles(region); ++i) {
        cairo_rectangle_int_t box;
        cairo_region_get_rectangle(region, i, &box);
        result.push_back({box.x, box.y, box.x + box.width, box.y + box.height});
    }
    return result;
}

// Changes `rectangles` only in the last step, so it keeps its value if memory runs out before.
// `other` may be the same list, because both are copied first.
template <class Operation>
void combine(std::vector<RECT>& rectangles, const std::vector<RECT>& other, Operation operation) {
    const RegionHandle region = toHandle(rectangles);
    const RegionHandle second = toHandle(other);
    requireRegion(operation(region.get(), second.get()));
    rectangles = fromHandle(region.get());
}

}  // namespace

RECT intersection(const RECT& a, const RECT& b) {
    const RECT common{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                      std::min(a.bottom, b.bottom)};
    // For 0 to 10 and 20 to 30, the common part runs from 20 to 10, so the result is the zero
    // rectangle.
    return isEmpty(common) ? RECT{} : common;
}

RECT normalized(const RECT& r) {
    return {std::min(r.left, r.right), std::min(r.top, r.bottom), std::max(r.left, r.right),
            std::max(r.top, r.bottom)};
}

Region::Region(const RECT& rectangle) {
    if (!isEmpty(rectangle)) rectangles_.push_back(rectangle);
}

// Sends the list through cairo, which merges overlapping rectangles into ones that don't overlap.
Region::Region(const std::vector<RECT>& rectangles) : rectangles_(fromHandle(toHandle(rectangles).get())) {}

RECT Region::box() const noexcept {
    if (rectangles_.empty()) return {};
    // Starts with a real rectangle, because an empty box at 0 would stretch the result to the
    // origin.
    RECT box = rectangles_.front();
    for (const RECT& r : rectangles_) {
        box = {std::min(box.left, r.left), std::min(box.top, r.top), std::max(box.right, r.right),
               std::max(box.bottom, r.bottom)};
    }
    return box;
}

void Region::assign(const RECT& rectangle) {
    rectangles_.assign(isEmpty(rectangle) ? 0 : 1, rectangle);
}

void Region::intersect(const RECT& rectangle) {
    // Parts of rectangles that don't overlap can't overlap either, so this needs no cairo.
    for (RECT& r : rectangles_) r = intersection(r, rectangle);
    std::erase_if(rectangles_, isEmpty);
}

void Region::intersect(const Region& other) {
    if (rectangles_.size() == 1 && other.rectangles_.size() == 1) {
        // Passes a copy, because `other` may be this region, whose rectangles the call overwrites.
        intersect(RECT(other.rectangles_.front()));
    } else {
        combine(rectangles_, other.rectangles_, cairo_region_intersect);
    }
}

void Region::unite(const Region& other) {
    combine(rectangles_, other.rectangles_, cairo_region_union);
}

void Region::subtract(const Region& other) {
    combine(rectangles_, other.rectangles_, cairo_region_subtract);
}

void Region::offset(LONG dx, LONG dy) {
    const auto moved = [](LONG edge, LONG distance) {
        // Adds in 64 bits and stops at the limits: 2147483640 moved by 100 becomes 2147483647.
        return static_cast<LONG>(
            std::clamp<std::int64_t>(std::int64_t{edge} + distance, INT32_MIN, INT32_MAX));
    };
    for (RECT& r : rectangles_)
        r = {moved(r.left, dx), moved(r.top, dy), moved(r.right, dx), moved(r.bottom, dy)};
    // Removes rectangles that were pushed against a limit and lost their width or height.
    std::erase_if(rectangles_, isEmpty);
}

}  // namespace varnock
