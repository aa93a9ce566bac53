// Which column each object of a design gets.
#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <span>
#include <tuple>
#include <utility>

#include "kit/plain_values.h"
#include "kit/table_design.h"

namespace varnock::kit {

namespace {

std::int64_t rightOf(const ExportObjectRecord& object) {
    return std::int64_t{object.left} + object.width;
}
std::int64_t sharedWidth(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return std::min(rightOf(one), rightOf(other)) - std::max(one.left, other.left);
}

// What an object is to those above and below it. Labels are words beside values, or in the details.
enum class Role { word, label, value, figure };

Role roleOf(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    if (isWord(object, area)) return Role::word;
    const ExportDescriptorRecord* const field = fieldOf(object);
    return field && isNumber(field->valueType) ? Role::figure : Role::value;
}

struct Cell {
    const ExportObjectRecord* object;
    Role role;
    std::ptrdiff_t line;  // of the record's, in which it stands or for which it is a heading
    bool isOfRecord;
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

constexpr std::int64_t sharedPlace = 100'000, sameField = 5'000, sameLine = 5'000, sameEdges = 1'000;

std::int64_t nearness(std::int64_t distance) {
    return sameEdges * 240 / (240 + distance);
}
std::int64_t distanceOfLefts(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return std::abs(std::int64_t{one.left} - other.left);
}
std::int64_t distanceOfRights(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return std::abs(rightOf(one) - rightOf(other));
}

// A heading names the value of the record that it stands above: the one whose edge is nearest to that at
// which the heading is aligned. Titles and labels find their columns in the same way.
std::int64_t fitOfWord(const Cell& word, const Cell& maker) {
    const ExportObjectRecord& object = *word.object;
    if (!standInOnePlace(object, *maker.object)) {
        // It stands wherever there is room for it. Two words with some room are better than one with the
        // nearest.
        return sameEdges + nearness(std::max<std::int64_t>(-sharedWidth(object, *maker.object), 0));
    }
    const bool isHeading =
        word.role == Role::word && maker.isOfRecord && maker.role >= Role::value && word.line == maker.line;
    // At the right, it stands above the figure, not above the unit behind it.
    const bool isRight = isAlignedRight(object);
    const bool isOwnSide = isHeading && isRight && isAlignedRight(*maker.object);
    return sharedPlace + (isHeading ? sameLine : 0) + (isOwnSide ? sameEdges : 0) +
           nearness(isRight ? distanceOfRights(object, *maker.object)
                            : distanceOfLefts(object, *maker.object));
}

std::int64_t fitOfValue(const Cell& value, const Cell& maker) {
    const ExportObjectRecord& object = *value.object;
    if (!standInOnePlace(object, *maker.object)) return 0;
    const ExportDescriptorRecord* const field = fieldOf(object);
    const ExportDescriptorRecord* const above = fieldOf(*maker.object);
    const bool isTotal = field && field->kind == exportSummaryField &&
                         static_cast<const ExportSummaryRecord*>(field->kindRecord)->field == above;
    const std::int64_t lefts = distanceOfLefts(object, *maker.object);
    const std::int64_t nearest = std::min(lefts, distanceOfRights(object, *maker.object));
    const bool isFigure = value.role == Role::figure;
    // Of several figures below a wide text, only one at its edge belongs to it.
    constexpr std::int64_t sameEdge = 50;
    if (isFigure && !isTotal && !(above && isNumber(above->valueType)) && nearest > sameEdge) return 0;
    return sharedPlace + (isTotal ? sameField : 0) + (maker.role >= Role::value ? sameLine : 0) +
           nearness(isFigure ? nearest : lefts);
}

using Cells = std::vector<Cell>;

struct Column {
    Cell maker;
    Cells others;  // of the record's values
};
using Columns = std::vector<Column>;

// How well the cell stands in the column; 0 for not at all.
std::int64_t fitOf(const Cell& cell, const Column& column) {
    if (cell.role >= Role::value) return fitOfValue(cell, column.maker);
    std::int64_t best = fitOfWord(cell, column.maker);
    for (const Cell& other : column.others) best = std::max(best, fitOfWord(cell, other));
    return best;
}

using Places = std::vector<std::optional<std::size_t>>;

// The columns of a row's cells, which keep their order. Figures choose first, then other values, then words.
Places placesIn(const Columns& columns, const Cells& row) {
    constexpr std::int64_t weights[] = {1, 1, 1'000, 1'000'000}, ofOwnColumn = 1'000'000'000'000;
    const auto gainOf = [&](const Cell& cell, const Column& column) {
        return cell.object == column.maker.object
                   ? ofOwnColumn
                   : fitOf(cell, column) * weights[static_cast<std::size_t>(cell.role)];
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
const Cell* valueBelow(const Cell& heading, const Columns& columns, const Cells& values) {
    const auto fit = [&](const Cell& value) { return fitOfWord(heading, value); };
    const auto best = std::ranges::max_element(values, {}, fit);
    if (best == values.end() || !standInOnePlace(*heading.object, *best->object)) return nullptr;
    const auto suits = [&](const Column& column) { return fitOf(heading, column) >= fit(*best); };
    return std::ranges::any_of(columns, suits) ? nullptr : &*best;
}

// Makes a column for each cell that has none, between those of its neighbours. Where a heading has none, the
// value below it gets one.
bool insertMissing(Columns& columns, const Cells& row, const Cells& values) {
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
        const auto isMaker = [&](const Column& column) {
            return maker && column.maker.object == maker->object;
        };
        if (!maker || std::ranges::any_of(columns, isMaker)) continue;
        const auto placed = std::find_if(places.begin() + i, places.end(),
                                         [](const auto& place) { return place.has_value(); });
        const std::size_t end = placed == places.end() ? columns.size() : **placed + made;
        while (next < end && columns[next].maker.object->left <= maker->object->left) ++next;
        columns.insert(columns.begin() + next++, Column{*maker, {}});
    }
    return columns.size() > known;
}

struct PlacedRow {
    bool areDetails, haveValues;
    TableDesign::Row* row;
    Cells cells;
    std::vector<std::pair<const ExportObjectRecord*, std::size_t>> others;  // in the column of a cell
};

// That of a text's first words; null if a field makes them.
const ExportFontRecord* fontOf(const ExportObjectRecord& object) {
    if (object.kind != exportTextObject) return nullptr;
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    if (text.paragraphCount == 0 || text.paragraphs[0]->elementCount == 0) return nullptr;
    const ExportTextElementRecord& first = *text.paragraphs[0]->elements[0];
    return first.isField ? nullptr : static_cast<const ExportTextRunRecord*>(first.element)->font;
}

const ExportFontRecord* firstFontIn(const ObjectRow& line) {
    const auto text = std::ranges::find(line, exportTextObject, &ExportObjectRecord::kind);
    return text == line.end() ? nullptr : fontOf(**text);
}

std::int64_t gapBetween(const ObjectRow& upper, const ObjectRow& lower) {
    const auto bottomOf = [](const auto* one) { return std::int64_t{one->top} + one->height; };
    return (*std::ranges::min_element(lower, {}, &ExportObjectRecord::top))->top -
           std::ranges::max(upper | std::views::transform(bottomOf));
}

// How many objects of the row have one of the others above or below.
std::ptrdiff_t countPlaced(const ObjectRow& row, const ObjectRow& others) {
    return std::ranges::count_if(row, [&](const auto* one) {
        return std::ranges::any_of(others, [&](const auto* other) { return standInOnePlace(*one, *other); });
    });
}

// How many of them have one of the others for themselves above or below.
std::ptrdiff_t countPairs(const ObjectRow& headings, const ObjectRow& values) {
    return std::min(countPlaced(headings, values), countPlaced(values, headings));
}

// For which of the record's lines each row of the section has the headings: the one that it suits best. Of
// several, the first headings have the first, and what stands below them the next ones.
std::vector<std::ptrdiff_t> linesNamedIn(const TableDesign::Section& section,
                                         const std::vector<ObjectRow>& lines) {
    std::vector<std::ptrdiff_t> named(section.rows.size());
    if (lines.size() == 1) return named;
    // How many values it names in the line that it suits best.
    const auto countNamed = [&](const TableDesign::Row& row) {
        const auto countIn = [&](const ObjectRow& line) { return countPairs(row.objects, line); };
        return std::ranges::max(lines | std::views::transform(countIn));
    };
    // What stands above a title is one, too.
    std::ptrdiff_t titles = std::max(std::ssize(section.rows) - std::ssize(lines), std::ptrdiff_t{0});
    for (std::ptrdiff_t row = titles + 1; row < std::ssize(section.rows); ++row)
        if (isTitleAbove(section.rows[row - 1].objects, section.rows[row].objects)) titles = row;
    const auto fullest =
        std::ranges::max_element(section.rows.begin() + titles, section.rows.end(), {}, countNamed);
    // What stands above the fullest is a title, unless it names all of the line and is nearly as full.
    const auto first = std::find_if(section.rows.begin() + titles, fullest, [&](const TableDesign::Row& row) {
        return countPlaced(lines.front(), row.objects) == std::ssize(lines.front()) &&
               countPairs(row.objects, lines.front()) * 2 > countNamed(*fullest);
    });
    for (auto row = section.rows.begin(); row != section.rows.end(); ++row) {
        const auto fit = [&](const ObjectRow& line) {
            return std::pair(countPairs(row->objects, line), &line - lines.data() == row - first);
        };
        named[row - section.rows.begin()] = std::ranges::max_element(lines, {}, fit) - lines.begin();
    }
    return named;
}

// First the fullest row of details, or that of values where nobody sees any details.
std::vector<PlacedRow> rowsOf(std::vector<TableDesign::Section>& sections) {
    const auto lineOf = [](const TableDesign::Section& section, std::size_t row, std::size_t object) {
        return section.lines.empty() ? static_cast<std::ptrdiff_t>(row) : section.lines[object];
    };
    std::vector<ObjectRow> linesOfRecord(1);
    for (const TableDesign::Section& section : sections) {
        for (std::size_t row = 0; section.area->code == exportDetails && row < section.rows.size(); ++row) {
            const ObjectRow& objects = section.rows[row].objects;
            for (std::size_t i = 0; i < objects.size(); ++i) {
                const auto line = static_cast<std::size_t>(lineOf(section, row, i));
                linesOfRecord.resize(std::max(linesOfRecord.size(), line + 1));
                linesOfRecord[line].push_back(objects[i]);
            }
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
                const std::size_t place = &row - section.rows.data();
                const std::ptrdiff_t line = made.areDetails ? lineOf(section, place, i) : named[place];
                made.cells.emplace_back(object, roleOf(*object, *section.area), line, made.areDetails);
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

// Headings stand above them, whatever else has made their column.
void addValuesOfRecord(Columns& columns, const std::vector<PlacedRow>& rows) {
    for (const PlacedRow& one : rows) {
        if (!one.areDetails) continue;
        const Places places = placesIn(columns, one.cells);
        for (std::size_t i = 0; i < places.size(); ++i) {
            if (places[i] && one.cells[i].role >= Role::value)
                columns[*places[i]].others.push_back(one.cells[i]);
        }
    }
}

// Those of the first row, and what the others need beside them. Labels take what room the values of all rows
// leave them, and headings what the labels leave.
Columns columnsFor(const std::vector<PlacedRow>& rows) {
    Columns columns;
    Cells values;
    for (const PlacedRow& one : rows) {
        for (const Cell& cell : one.cells) {
            // Only damaged reports have more.
            constexpr std::size_t mostValues = 4096;
            if (cell.role >= Role::value && values.size() < mostValues) values.push_back(cell);
        }
    }
    if (!rows.empty()) insertMissing(columns, rows.front().cells, values);
    for (const Role least : {Role::value, Role::label, Role::word}) {
        if (least == Role::word) addValuesOfRecord(columns, rows);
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

const ExportDescriptorRecord* fieldOf(const ExportObjectRecord& object) {
    return object.kind == exportFieldObject
               ? static_cast<const ExportFieldValueRecord*>(object.kindRecord)->field
               : nullptr;
}

bool hasFields(const ExportObjectRecord& object) {
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    return std::ranges::any_of(std::span(text.paragraphs, text.paragraphCount), [](const auto* paragraph) {
        return std::ranges::any_of(std::span(paragraph->elements, paragraph->elementCount),
                                   [](const auto* element) { return element->isField; });
    });
}

bool isOfPage(const ExportObjectRecord& object) {
    const ExportDescriptorRecord* const field = fieldOf(object);
    return field && field->kind == exportSpecialVariable;
}

bool isWord(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    const ExportDescriptorRecord* const field = fieldOf(object);
    if (!field) return object.kind != exportBlobObject;
    const bool isAroundPages =
        area.code == exportReportHeader || area.code == exportPageHeader || area.code == exportPageFooter;
    return isOfPage(object) || (isText(field->valueType) && isAroundPages);
}

bool isAlignedRight(const ExportObjectRecord& object) {
    if (object.format->alignment != exportAlignDefault) return object.format->alignment == exportAlignRight;
    const ExportDescriptorRecord* field = fieldOf(object);
    return field && isNumber(field->valueType);
}

bool isTitleAbove(const ObjectRow& upper, const ObjectRow& lower) {
    const ExportFontRecord* const font = firstFontIn(lower);
    const auto standsOut = [&](const ExportObjectRecord* one) {
        const ExportFontRecord* const own = fontOf(*one);
        return isOfPage(*one) || (own && font &&
                                  (own->font.weight < font->font.weight ||
                                   own->sizeInTwips > std::int64_t{font->sizeInTwips} * 5 / 4));
    };
    return gapBetween(upper, lower) > lower[0]->height || std::ranges::any_of(upper, standsOut);
}

bool goesOn(const ObjectRow& upper, const ObjectRow& lower) {
    const ExportFontRecord* const font = firstFontIn(lower);
    return font && gapBetween(upper, lower) <= lower[0]->height / 4 &&
           std::ranges::all_of(upper, [&](const auto* one) {
               const ExportFontRecord* const own = fontOf(*one);
               return own && !hasFields(*one) && own->sizeInTwips == font->sizeInTwips &&
                      own->font.weight == font->font.weight;
           });
}

bool standInOnePlace(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return sharedWidth(one, other) > std::min(one.width, other.width) / 2;
}

void TableDesign::placeCells() {
    const std::vector<PlacedRow> rows = rowsOf(sections_);
    const Columns columns = columnsFor(rows);
    for (const Column& column : columns) columns_.push_back(column.maker.object);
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
