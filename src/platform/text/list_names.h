// Finds the headings of a list, such as "Price" above a column of prices, by the places of all words and
// values on the page.
//
//     const std::vector<std::optional<std::size_t>> named = valuesNamedIn(items);
//     if (named[0]) {…}  // items[0] is the name of items[*named[0]]
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace varnock {

struct ListItem {
    // Items `ofPage`, such as the page number, name nothing. A `block`, such as a subreport, can have several
    // names.
    enum class Kind { word, ofPage, value, block };
    // The area that contains an item, with the numbers that exports use for areas.
    enum class Place { pageHeader, reportHeader, groupHeader, details, groupFooter };

    Kind kind = Kind::word;
    Place place = Place::pageHeader;
    int section = 0;  // the section's number; sections of inner groups have higher ones
    std::int32_t left = 0, top = 0, width = 0, height = 0;
    bool endsAtRight = false;
    // The size and weight of the letters; 0 if unknown.
    std::int32_t letterSize = 0, weight = 0;
    std::size_t length = 0;  // number of letters
};

// Returns for each item the index of the value that it names, or none.
std::vector<std::optional<std::size_t>> valuesNamedIn(std::span<const ListItem> items);

// Return the right and bottom edge of any item that has `left`, `top`, `width` and `height`.
template <class Item>
std::int64_t rightOf(const Item& item) {
    return std::int64_t{item.left} + item.width;
}
template <class Item>
std::int64_t bottomOf(const Item& item) {
    return std::int64_t{item.top} + item.height;
}
// Returns the width that two items share, or the negative width of the gap between them.
template <class Item>
std::int64_t sharedWidth(const Item& one, const Item& other) {
    return std::min(rightOf(one), rightOf(other)) - std::max(one.left, other.left);
}
// Whether the items share more than half of the narrower one's width, because neighbours may overlap a
// little.
template <class Item>
bool standInOnePlace(const Item& one, const Item& other) {
    return sharedWidth(one, other) > std::min(one.width, other.width) / 2;
}
// Whether `item` is in a line below `other`. The items may overlap by a quarter of the smaller height.
template <class Item>
bool startsBelow(const Item& item, const Item& other) {
    return item.top > other.top && bottomOf(other) - item.top <= std::min(item.height, other.height) / 4;
}
// Splits the items into lines, from top to bottom. An item that is as high as several lines belongs to the
// first of them.
template <class Item>
std::vector<std::vector<const Item*>> linesOf(std::vector<const Item*> items) {
    std::ranges::stable_sort(items, {}, &Item::top);
    std::vector<std::vector<const Item*>> lines;
    const Item* endsFirst = nullptr;
    for (const Item* item : items) {
        if (!endsFirst || startsBelow(*item, *endsFirst)) {
            lines.emplace_back();
            endsFirst = item;
        }
        lines.back().push_back(item);
        if (bottomOf(*item) < bottomOf(*endsFirst)) endsFirst = item;
    }
    return lines;
}

}  // namespace varnock
