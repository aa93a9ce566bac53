#include "workbook_format/tabular_form.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "kit/plain_values.h"
#include "platform/text/string.h"

namespace varnock::kit {

namespace {

// The link to a subreport names nothing.
bool mayBeName(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    return object.kind != exportSubreportObject && isWord(object, area);
}

bool isOfGroup(const TableDesign::Section& section) {
    return section.area->code == exportGroupHeader || section.area->code == exportGroupFooter;
}

std::uint16_t levelOf(const ExportAreaRecord& groups) {
    return static_cast<const ExportGroupRecord*>(groups.kindRecord)->level;
}

// Of the group that the object names; else 0.
std::uint32_t levelNamedBy(const ExportObjectRecord* object, const TableDesign& design) {
    const ExportDescriptorRecord* const field = fieldOf(*object);
    if (!field) return 0;
    if (field->kind == exportGroupNameField)
        return static_cast<const ExportGroupNameRecord*>(field->kindRecord)->group + 1;
    // Users also show the field itself by which they group. Within a month or the like it has many values.
    const auto hasItsField = [&](const TableDesign::Section& section) {
        if (!isOfGroup(section)) return false;
        const auto& group = *static_cast<const ExportGroupRecord*>(section.area->kindRecord);
        return group.field && group.condition == 0 && TextView(group.field->name) == field->name;
    };
    const auto section = std::ranges::find_if(design.sections(), hasItsField);
    return section == design.sections().end() ? 0 : levelOf(*section->area);
}

// Beside or above values of their own section, texts are mostly the names of these.
bool areLabels(const TableDesign::Section& section, std::size_t row) {
    const auto isValue = [&](const auto* one) { return !mayBeName(*one, *section.area); };
    const auto hasValueBelow = [&](const auto* text) {
        return row + 1 < section.rows.size() &&
               std::ranges::any_of(section.rows[row + 1].objects, [&](const auto* below) {
                   return isValue(below) && standInOnePlace(*text, *below);
               });
    };
    const ObjectRow& objects = section.rows[row].objects;
    return std::max(std::ranges::count_if(objects, isValue), std::ranges::count_if(objects, hasValueBelow)) *
               2 >=
           std::ssize(objects);
}

std::size_t valuesInLineOf(const TableDesign::Section& table) {
    std::vector<std::size_t> counts(1);
    for (const TableDesign::Row& row : table.rows) {
        for (std::size_t i = 0; i < row.objects.size(); ++i) {
            const std::ptrdiff_t line = table.lines.empty() ? &row - table.rows.data() : table.lines[i];
            counts.resize(std::max<std::size_t>(counts.size(), line + 1));
            counts[line] += row.objects[i]->kind != exportTextObject;
        }
    }
    return std::ranges::max(counts);
}

// The names of columns by their places, each from top to bottom.
using Names = std::map<std::size_t, ObjectRow>;

bool standsAbove(const ExportObjectRecord& text, const ObjectRow& values) {
    return std::ranges::any_of(values, [&](const auto* value) { return standInOnePlace(text, *value); });
}

bool sharesWidth(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return one.left < std::int64_t{other.left} + other.width &&
           other.left < std::int64_t{one.left} + one.width;
}

// A title or a note is alone, and goes on above what stands beside its own value.
bool isTitle(const ObjectRow& line, const ObjectRow& own, const std::vector<ObjectRow>& values) {
    const auto standsBeside = [&](const auto* value) {
        return standInOnePlace(*line[0], *value) &&
               std::ranges::none_of(own, [&](const auto* one) { return sharesWidth(*value, *one); });
    };
    return line.size() == 1 && std::ranges::any_of(values | std::views::join, standsBeside);
}

// Those of the line that names most, with what is read together with it.
Names namesIn(const TableDesign::Section& section, const std::vector<ObjectRow>& values) {
    Names best, names;
    bool isBest = false;
    const ObjectRow* lower = nullptr;
    for (const auto& [texts, columns] : section.rows | std::views::reverse) {
        const auto namesNothing = [&](const auto& text) {
            return !standsAbove(*text, values[columns[&text - texts.data()]]);
        };
        const bool isOther = !names.empty() && (std::ranges::any_of(texts, namesNothing) ||
                                                (texts.size() == 1 && names.contains(columns[0])));
        // Each line of a record may have headings in a type of its own.
        const auto topOf = [&](std::size_t column) { return values[column].front()->top; };
        const auto nameOtherLine = [&] {
            return std::ranges::none_of(names | std::views::keys,
                                        [&](std::size_t named) { return topOf(named) == topOf(columns[0]); });
        };
        if (isOther || !lower || !(nameOtherLine() ? !isTitleAbove(texts, *lower) : goesOn(texts, *lower))) {
            names.clear();
            isBest = false;
        }
        lower = &texts;
        if (isTitle(texts, values[columns[0]], values)) continue;
        for (const auto& text : texts) {
            if (namesNothing(text) || isOfPage(*text)) continue;
            if (names.try_emplace(columns[&text - texts.data()], ObjectRow{text}).second) continue;
            // Above several names, it is part of each.
            for (ObjectRow& lines : names | std::views::values)
                if (standInOnePlace(*text, *lines.front())) lines.insert(lines.begin(), text);
        }
        if (names.size() < best.size() + !isBest) continue;
        best = names;
        isBest = true;
    }
    return best;
}

// Where a group's name stands in one place with names or values of the groups in it, as in lines below each
// other, the heading is that of the innermost.
void moveToInnermost(Names& names, const std::vector<ObjectRow>& values, const TableDesign& design) {
    for (std::size_t column = values.size(); column-- > 0;) {
        const auto named = names.find(column);
        if (named == names.end() || levelNamedBy(values[column].front(), design) == 0) continue;
        const auto isInPlace = [&](std::size_t inner) {
            return inner < values.size() && !names.contains(inner) &&
                   standsAbove(*named->second.back(), values[inner]) &&
                   standsAbove(*values[column].front(), values[inner]);
        };
        std::size_t innermost = column;
        while (isInPlace(innermost + 1)) ++innermost;
        if (innermost == column) continue;
        auto moved = names.extract(named);
        moved.key() = innermost;
        names.insert(std::move(moved));
    }
}

}  // namespace

TabularForm::TabularForm(TableDesign& design) {
    prepareTable(design);
    clearOthers(design);
    std::size_t mostValues = 0;
    for (const TableDesign::Section& section : design.sections())
        if (isTable(*section.area)) mostValues = std::max(mostValues, valuesInLineOf(section));
    design.placeCells();
    if (!hasOnlyBlocks_) keepHeadings(design, mostValues);
}

void TabularForm::clearOthers(TableDesign& design) const {
    const auto hasCells = [&](const auto& section) {
        return isTable(*section.area) && !section.rows.empty();
    };
    const bool hasValues = std::ranges::any_of(design.sections(), hasCells);
    for (TableDesign::Section& section : design.sections()) {
        if (hasOnlyBlocks_) {
            if (!isOfGroup(section)) section.rows.clear();
            continue;
        }
        const std::uint16_t area = section.area->code;
        if (isTable(*section.area)) {
            // Where the details have nothing else, the subreports are the table.
            if (hasValues) section.blocks.clear();
            continue;
        }
        section.blocks.clear();
        std::vector<TableDesign::Row> words;
        for (std::size_t i = 0; i < section.rows.size(); ++i) {
            const bool isAbove =
                area == exportReportHeader || area == exportPageHeader || area == exportGroupHeader;
            if (!isAbove || areLabels(section, i)) continue;
            words.push_back(section.rows[i]);
            std::erase_if(words.back().objects,
                          [&](const auto* one) { return !mayBeName(*one, *section.area); });
        }
        section.rows = std::move(words);
    }
}

void TabularForm::keepHeadings(TableDesign& design, std::size_t valuesInLine) {
    std::vector<ObjectRow> values(design.width());
    for (const TableDesign::Section& section : design.sections()) {
        if (!isTable(*section.area)) continue;
        for (const auto& [objects, columns] : section.rows) {
            for (std::size_t i = 0; i < objects.size(); ++i)
                if (objects[i]->kind != exportTextObject) values[columns[i]].push_back(objects[i]);
        }
    }
    const auto columnCount = std::ranges::count_if(values, [](const ObjectRow& one) { return !one.empty(); });
    std::pair<std::ptrdiff_t, bool> most;
    Names best;
    TableDesign::Section* headings = nullptr;
    for (TableDesign::Section& section : design.sections()) {
        if (isTable(*section.area)) continue;
        Names names = namesIn(section, values);
        section.rows.clear();
        const std::pair found(std::ssize(names), section.area->code == exportPageHeader);
        if (names.empty() || found < most) continue;
        most = found;
        best = std::move(names);
        headings = &section;
    }
    // A few texts are rather a title or the name of a group. In the page header, only a single one is.
    const auto& [count, areOfPage] = most;
    const bool areFew =
        areOfPage ? count == 1 && columnCount > 2 : count * 2 <= static_cast<std::ptrdiff_t>(valuesInLine);
    if (!headings || areFew) return;
    if (groups_) moveToInnermost(best, values, design);
    headingArea_ = headings->area;
    headingSection_ = headings->record;
    auto& [objects, columns] = headings->rows.emplace_back();
    for (auto& [column, lines] : best) {
        objects.push_back(lines.back());
        columns.push_back(column);
        if (lines.size() > 1) linesOf_.emplace(lines.back(), std::move(lines));
    }
}

void TabularForm::prepareTable(TableDesign& design) {
    const auto hasDetails = [](const auto& section) {
        return section.area->code == exportDetails && !(section.rows.empty() && section.blocks.empty());
    };
    if (std::ranges::any_of(design.sections(), hasDetails)) return;
    const auto isField = [](const auto* object) { return object->kind == exportFieldObject; };
    const auto isValue = [&](const auto* object) {
        return isField(object) && levelNamedBy(object, design) == 0;
    };
    std::pair<std::ptrdiff_t, std::uint16_t> most;
    TableDesign::Row* fullest = nullptr;
    bool hasBlocksInGroups = false;
    for (TableDesign::Section& section : design.sections()) {
        if (!isOfGroup(section)) continue;
        hasBlocksInGroups |= !section.blocks.empty();
        for (TableDesign::Row& row : section.rows) {
            const std::pair found(std::ranges::count_if(row.objects, isValue), levelOf(*section.area));
            if (found > most && std::ranges::any_of(row.objects, isField)) {
                most = found;
                fullest = &row;
                groups_ = section.area;
            }
        }
    }
    // Values that stand alone are rather the names and totals of the cross-tabs or subreports in their
    // groups.
    if (hasBlocksInGroups && fullest && std::ranges::count_if(fullest->objects, isField) < 2)
        groups_ = nullptr;
    if (groups_) addNames(design, fullest->objects);
    const auto hasBlocks = [](const auto& section) { return !section.blocks.empty(); };
    hasOnlyBlocks_ = !groups_ && std::ranges::any_of(design.sections(), hasBlocks);
}

void TabularForm::addNames(const TableDesign& design, ObjectRow& row) const {
    std::ptrdiff_t count = 0;
    for (const TableDesign::Section& section : design.sections()) {
        if (!isOfGroup(section) || section.area == groups_) continue;
        for (const TableDesign::Row& other : section.rows) {
            for (const ExportObjectRecord* object : other.objects) {
                const std::uint32_t level = levelNamedBy(object, design);
                const bool isAround = level > 0 && level <= levelOf(*groups_);
                const auto namesIt = [&](const auto* one) { return levelNamedBy(one, design) == level; };
                if (isAround && std::ranges::none_of(row, namesIt)) row.insert(row.begin() + count++, object);
            }
        }
    }
    std::ranges::stable_sort(row, {}, &ExportObjectRecord::left);
}

}  // namespace varnock::kit
