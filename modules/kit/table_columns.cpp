// Which column each object of a design gets.
#include <algorithm>
#include <map>
#include <optional>
#include <tuple>
#include <utility>

#include "kit/plain_values.h"
#include "kit/table_design.h"

namespace varnock::kit {

namespace {

const ExportDescriptorRecord* fieldOf(const ExportObjectRecord& object) {
    return object.kind == exportFieldObject
               ? static_cast<const ExportFieldValueRecord*>(object.kindRecord)->field
               : nullptr;
}
std::int64_t rightOf(const ExportObjectRecord& object) {
    return std::int64_t{object.left} + object.width;
}
std::int64_t sharedWidth(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return std::min(rightOf(one), rightOf(other)) - std::max(one.left, other.left);
}

// What an object is to those above and below it. Labels are words beside values, or in the details.
enum class Role { word, label, value, figure };

Role roleOf(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    const ExportDescriptorRecord* field = fieldOf(object);
    // The number of a page has nothing to do with what stands above it.
    if (object.kind != exportBlobObject && (!field || field->kind == exportSpecialVariable))
        return Role::word;
    if (field && isNumber(field->valueType)) return Role::figure;
    // Formulas make titles and headings there.
    const bool isAroundPages =
        area.code == exportReportHeader || area.code == exportPageHeader || area.code == exportPageFooter;
    return field && isText(field->valueType) && isAroundPages ? Role::word : Role::value;
}

struct Cell {
    const ExportObjectRecord* object;
    Role role;
    std::ptrdiff_t line;  // of the record's, in which it stands or for which it is a heading
};

// Whether formulas show now the one, now the other in the same place.
bool takeTurns(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    const auto shareHeight = [&] {
        return std::int64_t{one.top} + one.height > other.top &&
               std::int64_t{other.top} + other.height > one.top;
    };
    return one.format->shownFormula && other.format->shownFormula && standInOnePlace(one, other) &&
           shareHeight();
}

// How well the cell stands in the column that the other one made; 0 for not at all.
std::int64_t fitOf(const Cell& cell, const Cell& other) {
    constexpr std::int64_t sharedPlace = 100'000, sameField = 5'000, sameLine = 5'000, sameEdges = 1'000;
    constexpr std::int64_t sameEdge = 50;
    const ExportObjectRecord& object = *cell.object;
    const ExportObjectRecord& maker = *other.object;
    const auto nearness = [](std::int64_t distance) { return sameEdges * 240 / (240 + distance); };
    const std::int64_t leftEdges = std::abs(std::int64_t{object.left} - maker.left);
    const std::int64_t rightEdges = std::abs(rightOf(object) - rightOf(maker));
    if (!standInOnePlace(object, maker)) {
        // A word stands wherever there is room for it, and no value in the column of another. Two words with
        // some room are better than one with the nearest.
        const std::int64_t gap = std::max<std::int64_t>(-sharedWidth(object, maker), 0);
        return cell.role < Role::value ? sameEdges + nearness(gap) : 0;
    }
    const ExportDescriptorRecord* field = fieldOf(object);
    const bool isTotal = field && field->kind == exportSummaryField &&
                         static_cast<const ExportSummaryRecord*>(field->kindRecord)->field == fieldOf(maker);
    if (cell.role == Role::figure && !isTotal) {
        // Of several figures below a wide text, only one at its edge belongs to it.
        const ExportDescriptorRecord* above = fieldOf(maker);
        const bool covers = object.left <= maker.left && rightOf(object) >= rightOf(maker);
        const bool isBelowFigure = above && isNumber(above->valueType);
        if (!covers && !isBelowFigure && std::min(leftEdges, rightEdges) > sameEdge) return 0;
    }
    const bool isHeading = cell.role == Role::word && cell.line == other.line;
    // Words over several columns stand in that where they begin.
    const std::int64_t ownEdges = isAlignedRight(object) ? rightEdges : leftEdges;
    const std::int64_t edges = cell.role == Role::figure ? std::min(leftEdges, rightEdges) : ownEdges;
    return sharedPlace + (isTotal ? sameField : 0) + (isHeading ? sameLine : 0) + nearness(edges) +
           nearness(ownEdges) / 10;
}

using Cells = std::vector<Cell>;
using Places = std::vector<std::optional<std::size_t>>;

// The columns of a row's cells, which keep their order. Figures choose first, then other values, then words.
Places placesIn(const Cells& columns, const Cells& row) {
    constexpr std::int64_t weights[] = {1, 1, 1'000, 1'000'000}, ofOwnColumn = 1'000'000'000'000;
    const auto gainOf = [&](const Cell& cell, const Cell& maker) {
        return cell.object == maker.object
                   ? ofOwnColumn
                   : fitOf(cell, maker) * weights[static_cast<std::size_t>(cell.role)];
    };
    const std::size_t width = columns.size() + 1;
    Places places(row.size());
    // Only damaged reports have so many. Their cells follow each other.
    constexpr std::size_t mostSteps = std::size_t{1} << 24;
    if (row.size() * width > mostSteps) {
        for (std::size_t i = 0; i < std::min(row.size(), columns.size()); ++i) places[i] = i;
        return places;
    }
    // Of the best way to place the cells up to each one in the columns up to each one.
    std::vector<std::int64_t> before(width), fits(width);
    enum class Step : char { leaveColumn, leaveCell, place };
    std::vector<Step> steps(row.size() * width, Step::leaveCell);
    for (std::size_t i = 0; i < row.size(); ++i) {
        fits[0] = 0;
        for (std::size_t j = 0; j < columns.size(); ++j) {
            const std::int64_t gain = gainOf(row[i], columns[j]);
            Step& step = steps[i * width + j + 1];
            fits[j + 1] = before[j + 1];
            if (fits[j] > fits[j + 1]) {
                fits[j + 1] = fits[j];
                step = Step::leaveColumn;
            }
            // Of columns in one place, a label takes the last, which is nearer to its value.
            const std::int64_t least = fits[j + 1] + (row[i].role != Role::label);
            if (gain > 0 && before[j] + gain >= least) {
                fits[j + 1] = before[j] + gain;
                step = Step::place;
            }
        }
        std::swap(before, fits);
    }
    for (std::size_t i = row.size(), j = columns.size(); i > 0;) {
        const Step step = steps[(i - 1) * width + j];
        if (step == Step::place) places[i - 1] = j - 1;
        if (step != Step::leaveColumn) --i;
        if (step != Step::leaveCell) --j;
    }
    return places;
}

// None if a column suits the heading as well as any value does.
const Cell* valueBelow(const Cell& heading, const Cells& columns, const Cells& values) {
    const auto fit = [&](const Cell& maker) { return fitOf(heading, maker); };
    const auto best = std::ranges::max_element(values, {}, fit);
    if (best == values.end() || !standInOnePlace(*heading.object, *best->object)) return nullptr;
    const auto suits = [&](const Cell& column) { return fit(column) >= fit(*best); };
    return std::ranges::any_of(columns, suits) ? nullptr : &*best;
}

// Makes a column for each cell that has none, between those of its neighbours. Where a heading has none, the
// value below it gets one.
bool insertMissing(Cells& columns, const Cells& row, const Cells& values) {
    Places places = placesIn(columns, row);
    const std::size_t known = columns.size();
    std::size_t next = 0;  // the first column behind the cells before
    for (std::size_t i = 0; i < row.size(); ++i) {
        const std::size_t made = columns.size() - known;
        if (places[i]) {
            next = *places[i] + made + 1;
            continue;
        }
        const Cell* maker = row[i].role == Role::word ? valueBelow(row[i], columns, values) : &row[i];
        if (!maker || std::ranges::find(columns, maker->object, &Cell::object) != columns.end()) continue;
        const auto placed = std::find_if(places.begin() + i, places.end(),
                                         [](const auto& place) { return place.has_value(); });
        const std::size_t end = placed == places.end() ? columns.size() : **placed + made;
        while (next < end && columns[next].object->left <= maker->object->left) ++next;
        columns.insert(columns.begin() + next++, *maker);
    }
    return columns.size() > known;
}

struct PlacedRow {
    bool areDetails, haveValues;
    TableDesign::Row* row;
    Cells cells;
    std::vector<std::pair<const ExportObjectRecord*, std::size_t>> others;  // in the column of a cell
};

// How many of them have one of the others for themselves above or below.
std::ptrdiff_t countPairs(const ObjectRow& headings, const ObjectRow& values) {
    const auto countPlaced = [](const ObjectRow& row, const ObjectRow& others) {
        return std::ranges::count_if(row, [&](const auto* one) {
            return std::ranges::any_of(others,
                                       [&](const auto* other) { return standInOnePlace(*one, *other); });
        });
    };
    return std::min(countPlaced(headings, values), countPlaced(values, headings));
}

// For which of the record's lines each row of the section has the headings: the one that it suits best. Of
// several, the fullest headings have the first, and what stands below them the next ones.
std::vector<std::ptrdiff_t> linesNamedIn(const TableDesign::Section& section,
                                         const std::vector<ObjectRow>& lines) {
    std::vector<std::ptrdiff_t> named(section.rows.size());
    if (lines.size() == 1) return named;
    const auto isOfPage = [](const ExportObjectRecord* object) {
        const ExportDescriptorRecord* field = fieldOf(*object);
        return field && field->kind == exportSpecialVariable;
    };
    // What stands beside a date or page number is a title.
    const auto countNamed = [&](const TableDesign::Row& row) {
        std::ptrdiff_t most = 0;
        if (std::ranges::any_of(row.objects, isOfPage)) return most;
        for (const ObjectRow& line : lines) most = std::max(most, countPairs(row.objects, line));
        return most;
    };
    const std::ptrdiff_t titles = std::max(std::ssize(section.rows) - std::ssize(lines), std::ptrdiff_t{0});
    const auto fullest =
        std::ranges::max_element(section.rows.begin() + titles, section.rows.end(), {}, countNamed);
    for (auto row = section.rows.begin(); row != section.rows.end(); ++row) {
        const auto fit = [&](const ObjectRow& line) {
            return std::pair(countPairs(row->objects, line), &line - lines.data() == row - fullest);
        };
        named[row - section.rows.begin()] = std::ranges::max_element(lines, {}, fit) - lines.begin();
    }
    return named;
}

// First the fullest row of details, or that of values where nobody sees any details.
std::vector<PlacedRow> rowsOf(std::vector<TableDesign::Section>& sections) {
    std::vector<ObjectRow> linesOfRecord(1);
    for (const TableDesign::Section& section : sections) {
        for (std::size_t i = 0; i < section.lines.size(); ++i) {
            const auto line = static_cast<std::size_t>(section.lines[i]);
            linesOfRecord.resize(std::max(linesOfRecord.size(), line + 1));
            linesOfRecord[line].push_back(section.rows[0].objects[i]);
        }
    }
    std::vector<PlacedRow> rows;
    for (TableDesign::Section& section : sections) {
        const std::vector<std::ptrdiff_t> named = linesNamedIn(section, linesOfRecord);
        for (TableDesign::Row& row : section.rows) {
            PlacedRow& made = rows.emplace_back(section.area->code == exportDetails, false, &row);
            for (std::size_t i = 0; i < row.objects.size(); ++i) {
                const ExportObjectRecord* const object = row.objects[i];
                const auto before = std::ranges::find_if(
                    made.cells, [&](const Cell& cell) { return takeTurns(*cell.object, *object); });
                if (before != made.cells.end()) {
                    made.others.emplace_back(object, before - made.cells.begin());
                    continue;
                }
                const std::ptrdiff_t line =
                    section.lines.empty() ? named[&row - section.rows.data()] : section.lines[i];
                made.cells.emplace_back(object, roleOf(*object, *section.area), line);
                made.haveValues |= made.cells.back().role != Role::word;
            }
        }
    }
    std::ranges::stable_sort(rows, std::greater(), [](const PlacedRow& one) {
        return std::tuple(one.areDetails, one.haveValues, one.cells.size());
    });
    for (PlacedRow& one : rows) {
        if (!one.areDetails && !one.haveValues && &one != &rows.front()) continue;
        for (Cell& cell : one.cells) cell.role = std::max(cell.role, Role::label);
    }
    return rows;
}

// Those of the first row, and what the others need beside them. Labels take what room the values of all rows
// leave them, and headings what the labels leave.
Cells columnsFor(const std::vector<PlacedRow>& rows) {
    Cells columns, values;
    for (const PlacedRow& one : rows) {
        for (const Cell& cell : one.cells) {
            // Only damaged reports have more.
            constexpr std::size_t mostValues = 4096;
            if (cell.role >= Role::value && values.size() < mostValues) values.push_back(cell);
        }
    }
    if (!rows.empty()) insertMissing(columns, rows.front().cells, values);
    for (const Role least : {Role::value, Role::label, Role::word}) {
        // A column that comes later may suit the cells of an earlier row better, and leave others without
        // one.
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

bool isAlignedRight(const ExportObjectRecord& object) {
    if (object.format->alignment != exportAlignDefault) return object.format->alignment == exportAlignRight;
    const ExportDescriptorRecord* field = fieldOf(object);
    return field && isNumber(field->valueType);
}

bool standInOnePlace(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return sharedWidth(one, other) > std::min(one.width, other.width) / 2;
}

void TableDesign::placeCells() {
    const std::vector<PlacedRow> rows = rowsOf(sections_);
    const Cells columns = columnsFor(rows);
    for (const Cell& column : columns) columns_.push_back(column.object);
    width_ = columns.size();
    for (const PlacedRow& one : rows) {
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
        }
    }
}

}  // namespace varnock::kit
