// Which values of a list the words above them name, as a reader of the page takes it.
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
    // What tells of the page, such as its number, names nothing. A block, such as a subreport, has several
    // names.
    enum class Kind { word, ofPage, value, block };
    // Groups are the record where nobody sees any details. The areas that exports get have the same numbers.
    enum class Place { pageHeader, reportHeader, groupHeader, details, groupFooter };

    Kind kind = Kind::word;
    Place place = Place::pageHeader;
    int section = 0;  // from top to bottom
    std::int32_t left = 0, top = 0, width = 0, height = 0;
    bool endsAtRight = false;
    // Of words; 0 if nobody knows.
    std::int32_t letterSize = 0, weight = 0;
    std::size_t length = 0;  // in letters
};

// For each item the place of the value that it names, or none.
std::vector<std::optional<std::size_t>> valuesNamedIn(std::span<const ListItem> items);

// Of whatever has `left`, `top`, `width` and `height`.
template <class Item>
std::int64_t rightOf(const Item& item) {
    return std::int64_t{item.left} + item.width;
}
template <class Item>
std::int64_t bottomOf(const Item& item) {
    return std::int64_t{item.top} + item.height;
}
// Below 0 for the gap between them.
template <class Item>
std::int64_t sharedWidth(const Item& one, const Item& other) {
    return std::min(rightOf(one), rightOf(other)) - std::max(one.left, other.left);
}
// By half of the narrower one at least, as neighbours may overlap a little.
template <class Item>
bool standInOnePlace(const Item& one, const Item& other) {
    return sharedWidth(one, other) > std::min(one.width, other.width) / 2;
}
// Lines may stand a little closer than their items are high. What ends together with a tall one is still
// beside it.
template <class Item>
bool startsBelow(const Item& item, const Item& other) {
    return item.top > other.top && bottomOf(other) - item.top <= std::min(item.height, other.height) / 4;
}
// From top to bottom. A line goes on until something starts below what ends first in it, so a tall text
// stands in the first of the lines beside it.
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
