// The assignment of a design's objects to columns.
#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <tuple>
#include <utility>

#include "kit/plain_values.h"
#include "kit/table_design.h"

namespace varnock::kit {

namespace {

using Places = std::vector<std::optional<std::size_t>>;
using Names = std::unordered_map<const ExportObjectRecord*, const ExportObjectRecord*>;

// Assigns things to places, at most one to each place and without changing their order, so that the total
// gain is greatest. If several ways are equal, uses the first places. Things without a gain get no place.
template <class Gain>
Places placesInOrder(std::size_t count, std::size_t placeCount, Gain gainOf) {
    const std::size_t width = placeCount + 1;
    Places places(count);
    // If the search would take more steps than this, assigns the things to consecutive places instead. Only
    // damaged reports have so many things.
    constexpr std::size_t maxSteps = std::size_t{1} << 24;
    if (count * width > maxSteps) {
        for (std::size_t i = 0; i < std::min(count, placeCount); ++i) places[i] = i;
        return places;
    }
    // The element at n is the greatest total gain with only the first n places: in `before`, for the things
    // before thing `i`; in `gains`, for these and thing `i`.
    std::vector<std::int64_t> before(width), gains(width);
    enum class Step : char { leaveThing, leavePlace, take };
    const auto steps = std::make_unique<Step[]>(count * width);
    for (std::size_t i = 0; i < count; ++i) {
        gains[0] = 0;
        for (std::size_t j = 0; j < placeCount; ++j) {
            const std::int64_t gain = gainOf(i, j);
            Step& step = steps[i * width + j + 1];
            gains[j + 1] = before[j + 1];
            if (gains[j] > gains[j + 1]) {
                gains[j + 1] = gains[j];
                step = Step::leavePlace;
            }
            if (gain > 0 && before[j] + gain > gains[j + 1]) {
                gains[j + 1] = before[j] + gain;
                step = Step::take;
            }
        }
        std::swap(before, gains);
    }
    for (std::size_t i = count, j = placeCount; i > 0;) {
        const Step step = steps[(i - 1) * width + j];
        if (step == Step::take) places[i - 1] = j - 1;
        if (step != Step::leavePlace) --i;
        if (step != Step::leaveThing) --j;
    }
    return places;
}

// How an object is matched with the objects above and below it. Words beside values or in the details are
// labels; other words are headings or titles. Values that are numbers are figures.
enum class Role { word, label, value, figure };

Role roleOf(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    if (isWord(object, area)) return Role::word;
    const ExportDescriptorRecord* const field = fieldOf(object);
    return field && isNumber(field->valueType) ? Role::figure : Role::value;
}

struct Cell {
    const ExportObjectRecord* object;
    Role role;
    // The object whose column the cell takes. For a heading, this is the value that it names.
    const ExportObjectRecord* owner = object;
};
using Cells = std::vector<Cell>;

// Whether the two objects are in the same place and formulas decide when each is shown, so that a row
// probably shows only one of them.
bool takeTurns(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    const auto shareHeight = [&] {
        return std::int64_t{one.top} + one.height > other.top &&
               std::int64_t{other.top} + other.height > one.top;
    };
    return one.format->shownFormula && other.format->shownFormula && standInOnePlace(one, other) &&
           shareHeight();
}

// Whether both cells are labels, or `cell` is a total of the field that `value` shows.
bool belongsTo(const Cell& cell, const Cell& value) {
    if (cell.role == Role::label) return value.role == Role::label;
    const ExportDescriptorRecord* const field = fieldOf(*cell.object);
    return field && field->kind == exportSummaryField &&
           static_cast<const ExportSummaryRecord*>(field->kindRecord)->field == fieldOf(*value.object);
}

// Returns how well the cell fits above or below the other one; 0 if not at all. It counts most that both are
// in one place, next that they belong together, then that both are right-aligned, like a total and the
// amounts above it, and least that their edges are near.
std::int64_t fitOf(const Cell& cell, const Cell& other) {
    constexpr std::int64_t samePlace = 100'000, together = 10'000, atRight = 3'000, sameEdge = 1'000;
    const ExportObjectRecord &object = *cell.object, &above = *other.object;
    const auto nearness = [](std::int64_t distance) { return sameEdge * 240 / (240 + distance); };
    if (!standInOnePlace(object, above)) {
        // Only words may use a column to their left or right. Even a distant column counts half as much as a
        // near one, because placing two words is better than placing one.
        if (cell.role >= Role::value) return 0;
        return (sameEdge + nearness(std::max<std::int64_t>(-sharedWidth(object, above), 0))) / 4;
    }
    const bool areTogether = belongsTo(cell, other), isRight = isAlignedRight(object);
    const std::int64_t lefts = std::abs(std::int64_t{object.left} - above.left);
    const std::int64_t rights = std::abs(rightOf(object) - rightOf(above));
    // Of several figures below a wide text, only one at its edge belongs to it.
    if (cell.role == Role::figure && other.role != Role::figure && !areTogether &&
        std::min(lefts, rights) > 50)
        return 0;
    return samePlace + areTogether * together + (isRight && isAlignedRight(above)) * atRight +
           nearness(isRight ? rights : lefts);
}

// Returns the columns of a row's cells, which keep their order. `columns` has the cell for which each column
// was made. If there isn't room for all cells, values are preferred to words.
Places placesIn(const Cells& columns, const Cells& row) {
    constexpr std::int64_t ofValue = 1'000, ofOwnColumn = 1'000'000'000'000;
    return placesInOrder(row.size(), columns.size(), [&](std::size_t i, std::size_t j) {
        const Cell& cell = row[i];
        if (cell.owner == columns[j].object) return ofOwnColumn;
        const std::int64_t fit = fitOf(cell, columns[j]);
        if (cell.role >= Role::value) return fit * ofValue;
        // Prefers the last of several labels in one place, which is nearest to its value.
        const bool areLabels = cell.role == Role::label && columns[j].role == Role::label;
        return fit + (areLabels ? static_cast<std::int64_t>(j) : 0);
    });
}

// Inserts a column for each cell that has none, between those of its neighbours. For a heading without a
// column, inserts one for the value below it. Returns whether it inserted any.
bool insertMissing(Cells& columns, const Cells& row, const Cells& values) {
    const Places places = placesIn(columns, row);
    const std::size_t known = columns.size();
    std::size_t next = 0;  // the column after that of the previous cell
    for (std::size_t i = 0; i < row.size(); ++i) {
        const std::size_t made = columns.size() - known;
        if (places[i]) {
            next = *places[i] + made + 1;
            continue;
        }
        // Skips headings that are known to name a value, because the value already has a column.
        const bool isWord = row[i].role == Role::word;
        if (isWord && (values.empty() || row[i].owner != row[i].object)) continue;
        const auto fit = [&](const Cell& value) { return fitOf(row[i], value); };
        const Cell& maker = isWord ? *std::ranges::max_element(values, {}, fit) : row[i];
        const bool isKnown = std::ranges::find(columns, maker.object, &Cell::object) != columns.end();
        if (isKnown || !standInOnePlace(*row[i].object, *maker.object)) continue;
        const auto placed = std::find_if(places.begin() + i, places.end(),
                                         [](const auto& place) { return place.has_value(); });
        const std::size_t end = placed == places.end() ? columns.size() : **placed + made;
        while (next < end && columns[next].object->left <= maker.object->left) ++next;
        columns.insert(columns.begin() + next++, maker);
    }
    return columns.size() > known;
}

struct PlacedRow {
    bool areDetails, haveValues;
    TableDesign::Row* row;
    Cells cells;
    // objects that are shown in place of a cell at some records, and the index of that cell
    std::vector<std::pair<const ExportObjectRecord*, std::size_t>> others;
};

// Returns the rows. The first is the fullest row of details or, if no details are shown, of values.
std::vector<PlacedRow> rowsOf(std::vector<TableDesign::Section>& sections, const Names& names) {
    std::vector<PlacedRow> rows;
    for (TableDesign::Section& section : sections) {
        for (TableDesign::Row& row : section.rows) {
            PlacedRow& made = rows.emplace_back(section.area->code == exportDetails, false, &row);
            for (std::size_t i = 0; i < row.objects.size(); ++i) {
                const ExportObjectRecord* const object = row.objects[i];
                // Skips subreports if the table leaves them out, so that they get no columns.
                if (isListInPlace(*object) && section.blocks.empty()) continue;
                const auto before = std::ranges::find_if(
                    made.cells, [&](const Cell& cell) { return takeTurns(*cell.object, *object); });
                if (before != made.cells.end()) {
                    made.others.emplace_back(object, before - made.cells.begin());
                    continue;
                }
                const auto name = names.find(object);
                made.cells.emplace_back(object, roleOf(*object, *section.area),
                                        name == names.end() ? object : name->second);
                made.haveValues |= made.cells.back().role != Role::word;
            }
        }
    }
    std::ranges::stable_sort(rows, std::greater(), [](const PlacedRow& one) {
        const auto isValue = [](const Cell& cell) { return cell.role >= Role::value; };
        return std::tuple(one.areDetails, std::ranges::count_if(one.cells, isValue), one.cells.size());
    });
    for (PlacedRow& one : rows) {
        if (!one.areDetails && !one.haveValues && &one != &rows.front()) continue;
        for (Cell& cell : one.cells) cell.role = std::max(cell.role, Role::label);
    }
    return rows;
}

// Returns the columns of the first row, and those that other rows need between them. Labels only get columns
// where the values of all rows leave room.
Cells columnsFor(const std::vector<PlacedRow>& rows) {
    Cells columns, values;
    for (const PlacedRow& one : rows) {
        for (const Cell& cell : one.cells) {
            // Only damaged reports have more values.
            constexpr std::size_t maxValues = 4096;
            if (cell.role >= Role::value && values.size() < maxValues) values.push_back(cell);
        }
    }
    for (const Role least : {Role::value, Role::label, Role::word}) {
        // Repeats this until no column is added, because cells of earlier rows may move to a new column, and
        // leave other cells without one.
        for (bool hasMore = true; std::exchange(hasMore, false);) {
            for (const PlacedRow& one : rows) {
                Cells cells = one.cells;
                std::erase_if(cells, [&](const Cell& cell) { return cell.role < least; });
                hasMore |= insertMissing(columns, cells, values);
            }
        }
    }
    return columns;
}

}  // namespace

void TableDesign::placeCells() {
    if (names_.empty()) findNames();
    std::vector<PlacedRow> rows = rowsOf(sections_, names_);
    const Cells columns = columnsFor(rows);
    for (const Cell& column : columns) columns_.push_back(column.object);
    width_ = columns.size();
    std::map<const ExportObjectRecord*, const ExportObjectRecord*> owners;
    for (PlacedRow& one : rows) {
        // Lets a heading use the column of its value, which may have been made for another object. The value
        // already has a column, because rows with values come before their headings.
        for (Cell& cell : one.cells)
            if (const auto owner = owners.find(cell.owner); owner != owners.end()) cell.owner = owner->second;
        const Places places = placesIn(columns, one.cells);
        std::multimap<std::size_t, const ExportObjectRecord*> placed;
        std::size_t behind = columns.size();
        std::vector<std::size_t> columnOf;
        for (std::size_t i = 0; i < places.size(); ++i) {
            columnOf.push_back(places[i] ? *places[i] : behind++);
            placed.emplace(columnOf[i], one.cells[i].object);
        }
        for (const auto& [object, cell] : one.others) placed.emplace(columnOf[cell], object);
        width_ = std::max(width_, behind);
        *one.row = {};
        for (const auto& [column, object] : placed) {
            one.row->objects.push_back(object);
            one.row->columns.push_back(column);
            if (column < columns_.size()) owners[object] = columns_[column];
        }
        for (const auto& [object, role, owner] : one.cells)
            if (owner != object && owner != owners[object]) names_.erase(object);
    }
    for (Section& section : sections_)
        std::erase_if(section.rows, [](const Row& row) { return row.objects.empty(); });
}

}  // namespace varnock::kit
