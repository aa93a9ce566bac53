#include "platform/text/list_names.h"

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>
#include <tuple>
#include <utility>

namespace varnock {

namespace {

using Kind = ListItem::Kind;
using Place = ListItem::Place;
using Line = std::vector<const ListItem*>;
using Names = std::map<const ListItem*, const ListItem*>;

bool isWord(const ListItem* item) {
    return item->kind == Kind::word || item->kind == Kind::ofPage;
}

// Whether the item is a value that normally has a heading. Outside the details, only right-aligned values
// count: others are mostly names of groups, which often have no heading.
bool isValue(const ListItem* item) {
    return !isWord(item) && (item->place == Place::details || item->endsAtRight);
}

// Whether `line` has labels of values in its own section, and so no headings of the list. This is the case if
// at least half of its items are values, or words above values in the line `below`. Several words above one
// wide value count once.
bool areLabels(const Line& line, const Line& below) {
    const auto countValues = [](const Line& items) {
        return std::ranges::count_if(items, std::not_fn(isWord));
    };
    const auto isAboveValue = [&](const ListItem* item) {
        return isWord(item) && std::ranges::any_of(below, [&](const ListItem* value) {
                   return !isWord(value) && standInOnePlace(*item, *value);
               });
    };
    const std::ptrdiff_t names = std::min(std::ranges::count_if(line, isAboveValue), countValues(below));
    return (countValues(line) + names) * 2 >= std::ssize(line);
}

// Whether `line` is a title: larger than the headings below it, or with a date or page number.
bool isTitleAbove(const Line& line, const ListItem& heading) {
    return std::ranges::any_of(line, [&](const ListItem* one) {
        return one->kind == Kind::ofPage ||
               (heading.letterSize > 0 && one->letterSize > std::int64_t{heading.letterSize} * 5 / 4);
    });
}

// Returns the lines that contain headings. Leaves out notes, which are longer than any column is wide.
std::vector<Line> headingsIn(const std::vector<Line>& lines) {
    constexpr std::size_t maxNameLength = 30;
    std::vector<Line> headings;
    for (std::size_t i = lines.size(); i-- > 0;) {
        const Line& line = lines[i];
        if (line.size() == 1 && line[0]->length > maxNameLength) continue;
        if (areLabels(line, i + 1 < lines.size() ? lines[i + 1] : Line())) continue;
        if (!headings.empty() && isTitleAbove(line, *headings[0][0])) break;
        headings.insert(headings.begin(), line);
    }
    return headings;
}

// Whether two lines form one heading, as in "Unit" above "price". A single text that spans several headings
// is a title instead.
bool goesOn(const Line& upper, const Line& lower) {
    const auto isBelow = [&](const ListItem* one) { return standInOnePlace(*upper[0], *one); };
    if (upper.size() == 1 && lower.size() > 1 && std::ranges::all_of(lower, isBelow)) return false;
    return std::ranges::all_of(upper, [&](const ListItem* one) {
        return lower[0]->top - bottomOf(*one) <= lower[0]->height / 4 && one->length > 0 &&
               one->letterSize == lower[0]->letterSize && one->weight == lower[0]->weight;
    });
}

// Assigns each word to the nearest value below it, unless another word is nearer to that value. Prefers the
// innermost of several groups whose names are equally near. Removes assigned values from `values`, except
// blocks, which can have several names.
void addNames(const Line& words, Line& values, Names& names) {
    std::vector<std::tuple<std::int64_t, const ListItem*, std::ptrdiff_t, const ListItem*>> pairs;
    for (const ListItem* word : words) {
        for (const ListItem* value : values) {
            if (word->kind != Kind::word || !standInOnePlace(*word, *value)) continue;
            // Added to the distance between a word and a value that it probably doesn't name: the name of a
            // group or, below a right-aligned word, a unit next to an amount, which isn't right-aligned.
            constexpr std::int64_t toUnit = 100'000;
            std::int64_t distance = word->endsAtRight ? std::abs(rightOf(*word) - rightOf(*value))
                                                      : std::abs(std::int64_t{word->left} - value->left);
            if (word->endsAtRight && !value->endsAtRight) distance += toUnit;
            if (!isValue(value)) distance += toUnit;
            const std::ptrdiff_t order = value - word;
            pairs.emplace_back(distance, word, isValue(value) ? order : -order, value);
        }
    }
    std::ranges::sort(pairs);
    for (const auto& [distance, word, order, value] : pairs)
        if (!names.contains(word) && (value->kind == Kind::block || std::erase(values, value) > 0))
            names.emplace(word, value);
}

// Assigns the headings of one section to the values of the record. Returns how many values have a heading,
// and a map from headings to values.
std::pair<std::size_t, Names> namesIn(std::vector<Line> headings, std::vector<Line> record) {
    const Line first = record[0];
    // Ignores a single word below the headings, which is a remark.
    if (headings.size() > record.size() && headings.back().size() == 1 && headings.front().size() > 1)
        headings.pop_back();
    // Counts the extra lines at the top if there are more lines of headings than of values: titles, or
    // beginnings of headings. Otherwise, the first line is extra if it has fewer words than both the second
    // line and the first line of values.
    std::size_t above = headings.size() - std::min(headings.size(), record.size());
    if (above == 0 && headings.size() > 1 && headings[0].size() < std::min(headings[1].size(), first.size()))
        above = 1;
    Names names;
    // Below the extra lines, the first line of headings belongs to the first line of values, the second to
    // the second, and so on. Headings that find no value there name one further down.
    for (std::size_t down = 0; down < record.size(); ++down)
        for (std::size_t i = above; i < headings.size() && i - above + down < record.size(); ++i)
            addNames(headings[i], record[i - above + down], names);
    const std::size_t count = names.size();
    for (std::size_t i = above; i-- > 0 && goesOn(headings[i], headings[i + 1]);) {
        Names beginnings;
        Line values = first;
        addNames(headings[i], values, beginnings);
        if (beginnings.size() < headings[i].size()) break;
        names.merge(beginnings);
    }
    return {count, names};
}

}  // namespace

std::vector<std::optional<std::size_t>> valuesNamedIn(std::span<const ListItem> items) {
    std::vector<std::optional<std::size_t>> named(items.size());
    // Limits the work. Only damaged reports have more items.
    constexpr std::size_t maxItems = 2048;
    if (items.empty() || items.size() > maxItems) return named;
    std::map<int, Line> sections;
    for (const ListItem& item : items) sections[item.section].push_back(&item);
    // Finds the section with the list's record: the details with the most values, because further details
    // sections have only remarks or totals. Without details, takes the group section with the fullest line;
    // if several are equally full, the innermost. Doesn't count the values of whole group sections, because
    // key figures above the list may fill several lines.
    const auto valuesIn = [](const Line& line) {
        return std::pair(std::ranges::count_if(line, isValue),
                         std::ranges::count_if(line, std::not_fn(isWord)));
    };
    const auto fullness = [&](const Line& section) {
        const Place place = section[0]->place;
        if (place == Place::details) return std::tuple(2, valuesIn(section), 0);
        return std::tuple(place >= Place::groupHeader ? 1 : 0,
                          std::ranges::max(linesOf(section) | std::views::transform(valuesIn)),
                          section[0]->section);
    };
    Line& fullest = *std::ranges::max_element(sections | std::views::values, {}, fullness);
    Line values = fullest;
    std::erase_if(values, isWord);
    std::erase_if(fullest, std::not_fn(isWord));
    const std::vector<Line> record = linesOf(values);
    if (record.empty()) return named;
    // Takes the headings from one section, the one that names the most values.
    std::pair<std::size_t, Names> most;
    for (const Line& words : sections | std::views::values) {
        if (words.empty() || words[0]->place > Place::groupHeader) continue;
        if (auto found = namesIn(headingsIn(linesOf(words)), record); found.first >= most.first)
            most = std::move(found);
    }
    if (most.first == 0) return named;
    // Rejects the headings if they are probably titles: a single text above several values, or large texts
    // for at most half of the values.
    const ListItem* const text = most.second.begin()->first;
    const int maxValuesBelow = text->place == Place::pageHeader ? 2 : 1;
    // Counts an amount and its unit as one value if they are below a right-aligned text.
    const auto counts = [&](const ListItem* value) {
        const bool isUnit = text->endsAtRight && !value->endsAtRight && sharedWidth(*text, *value) > 0;
        return isValue(value) && !isUnit;
    };
    const bool isAlone = most.first == 1 && std::ranges::count_if(values, counts) > maxValuesBelow;
    if (isAlone || (most.first * 2 <= record[0].size() && isTitleAbove({text}, *record[0][0]))) return named;
    for (const auto& [word, value] : most.second) named[word - items.data()] = value - items.data();
    return named;
}

}  // namespace varnock
