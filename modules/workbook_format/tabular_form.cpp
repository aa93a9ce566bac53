#include "workbook_format/tabular_form.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <tuple>

#include "kit/plain_values.h"
#include "platform/text/string.h"

namespace varnock::kit {

namespace {

bool isOfGroup(const TableDesign::Section& section) {
    return section.area->code == exportGroupHeader || section.area->code == exportGroupFooter;
}

std::uint16_t levelOf(const ExportAreaRecord& groups) {
    return static_cast<const ExportGroupRecord*>(groups.kindRecord)->level;
}

// Returns the level of the group that the object names; 0 if it names none.
std::uint32_t levelNamedBy(const ExportObjectRecord* object, const TableDesign& design) {
    const ExportDescriptorRecord* const field = fieldOf(*object);
    if (!field) return 0;
    if (field->kind == exportGroupNameField)
        return static_cast<const ExportGroupNameRecord*>(field->kindRecord)->group + 1;
    // The field by which records are grouped also names the group, unless a group has several of its values,
    // such as the dates of a month.
    const auto hasItsField = [&](const TableDesign::Section& section) {
        if (!isOfGroup(section)) return false;
        const auto& group = *static_cast<const ExportGroupRecord*>(section.area->kindRecord);
        return group.field && group.condition == 0 && TextView(group.field->name) == field->name;
    };
    const auto section = std::ranges::find_if(design.sections(), hasItsField);
    return section == design.sections().end() ? 0 : levelOf(*section->area);
}

// The headings of columns by their places. Each has its texts from top to bottom.
using Names = std::map<std::size_t, ObjectRow>;

Names namesIn(const TableDesign::Section& section, const TableDesign& design) {
    Names names;
    for (const auto& [texts, columns] : section.rows | std::views::reverse) {
        for (std::size_t i = 0; i < texts.size(); ++i) {
            const ExportObjectRecord* const text = texts[i];
            if (!design.isName(*text) || names.try_emplace(columns[i], ObjectRow{text}).second) continue;
            // A text above several headings is part of each.
            for (ObjectRow& lines : names | std::views::values)
                if (standInOnePlace(*text, *lines.front())) lines.insert(lines.begin(), text);
        }
    }
    return names;
}

}  // namespace

TabularForm::TabularForm(TableDesign& design) {
    prepareTable(design);
    design.findNames();
    clearOthers(design);
    design.placeCells();
    if (!hasOnlyBlocks_) keepHeadings(design);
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
        if (isTable(*section.area)) {
            // If the details contain only subreports, these are the table.
            if (hasValues) section.blocks.clear();
            continue;
        }
        section.blocks.clear();
        for (TableDesign::Row& row : section.rows)
            std::erase_if(row.objects, [&](const auto* object) { return !design.isName(*object); });
    }
}

void TabularForm::keepHeadings(TableDesign& design) {
    Names names;
    TableDesign::Section* headings = nullptr;
    for (TableDesign::Section& section : design.sections()) {
        if (isTable(*section.area)) continue;
        // Keeps the headings of one section only, the last that has any.
        if (Names own = namesIn(section, design); !own.empty()) {
            names = std::move(own);
            headings = &section;
        }
        section.rows.clear();
    }
    if (!headings) return;
    headingArea_ = headings->area;
    headingSection_ = headings->record;
    auto& [objects, columns] = headings->rows.emplace_back();
    for (auto& [column, lines] : names) {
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
    // Prefers footers among equals, because they have the totals.
    std::tuple<std::ptrdiff_t, std::uint16_t, bool> most;
    TableDesign::Row* fullest = nullptr;
    bool hasBlocksInGroups = false;
    for (TableDesign::Section& section : design.sections()) {
        if (!isOfGroup(section)) continue;
        hasBlocksInGroups |= !section.blocks.empty();
        for (TableDesign::Row& row : section.rows) {
            const std::tuple found(std::ranges::count_if(row.objects, isValue), levelOf(*section.area),
                                   section.area->code == exportGroupFooter);
            if (found > most && std::ranges::any_of(row.objects, isField)) {
                most = found;
                fullest = &row;
                groups_ = section.area;
            }
        }
    }
    // A single value isn't a table if the groups contain cross-tabs or subreports, because it is usually
    // their name or total.
    if (hasBlocksInGroups && fullest && std::ranges::count_if(fullest->objects, isField) < 2)
        groups_ = nullptr;
    if (groups_) fullest = &takeTotalsToHeader(design, *fullest);
    if (groups_) addNames(design, fullest->objects);
    const auto hasBlocks = [](const auto& section) { return !section.blocks.empty(); };
    hasOnlyBlocks_ = !groups_ && std::ranges::any_of(design.sections(), hasBlocks);
}

TableDesign::Row& TabularForm::takeTotalsToHeader(TableDesign& design, TableDesign::Row& fullest) {
    TableDesign::Row* header = nullptr;
    const ExportAreaRecord* area = nullptr;
    ObjectRow shown;
    const auto isField = [](const auto* object) { return fieldOf(*object) != nullptr; };
    for (TableDesign::Section& section : design.sections()) {
        if (!isOfGroup(section) || levelOf(*section.area) != levelOf(*groups_)) continue;
        const bool isHeader = section.area->code == exportGroupHeader;
        for (TableDesign::Row& row : section.rows) {
            // Keeps the footer as the table if the header has only the headings of its columns.
            if (isHeader && std::ranges::none_of(row.objects, isField)) return fullest;
            for (const ExportObjectRecord* object : row.objects | std::views::filter(isField)) {
                if (levelNamedBy(object, design) > 0) continue;
                shown.push_back(object);
                if (fieldOf(*object)->kind == exportSummaryField) continue;
                if (!isHeader) return fullest;
                if (!header) header = &row;
                area = section.area;
            }
        }
    }
    if (!header) return fullest;
    groups_ = area;
    for (const ExportObjectRecord* object : shown) {
        const auto isSame = [&](const auto* one) { return fieldOf(*one) == fieldOf(*object); };
        if (std::ranges::none_of(header->objects, isSame)) header->objects.push_back(object);
    }
    return *header;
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
