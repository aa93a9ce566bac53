#include "workbook_format/tabular_form.h"

#include <algorithm>

#include "kit/plain_values.h"

namespace varnock::kit {

namespace {

// A field above a group is rather the group's name.
bool mayBeHeading(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    if (object.kind == exportTextObject) return true;
    return area.code != exportGroupHeader && object.kind == exportFieldObject &&
           isText(static_cast<const ExportFieldValueRecord*>(object.kindRecord)->field->valueType);
}

bool standsAbove(const ExportObjectRecord& heading, const ExportObjectRecord& value) {
    const auto rightOf = [](const auto& one) { return std::int64_t{one.left} + one.width; };
    return heading.left < rightOf(value) && value.left < rightOf(heading);
}

}  // namespace

TabularForm::TabularForm(TableDesign& design) {
    findGroups(design);
    ObjectRow values;
    std::size_t columnCount = 0;
    for (const TableDesign::Section& section : design.sections()) {
        if (!isTable(*section.area)) continue;
        for (const TableDesign::Row& row : section.rows) {
            values.insert(values.end(), row.objects.begin(), row.objects.end());
            columnCount = std::max(columnCount, row.objects.size());
        }
    }
    ObjectRow headings = clearOthers(design, columnCount);
    std::erase_if(headings, [&](const auto* heading) {
        return !values.empty() &&
               std::ranges::none_of(values, [&](const auto* value) { return standsAbove(*heading, *value); });
    });
    for (TableDesign::Section& section : design.sections()) {
        if (hasHeadings(*section.record) && !headings.empty()) section.rows.emplace_back(std::move(headings));
    }
}

void TabularForm::findGroups(const TableDesign& design) {
    const auto isOfDetails = [](const auto& section) { return section.area->code == exportDetails; };
    if (std::ranges::any_of(design.sections(), isOfDetails)) return;
    const auto isField = [](const auto* object) { return object->kind == exportFieldObject; };
    std::pair<std::ptrdiff_t, std::uint16_t> most;
    for (const TableDesign::Section& section : design.sections()) {
        if (section.area->code != exportGroupHeader && section.area->code != exportGroupFooter) continue;
        const auto level = static_cast<const ExportGroupRecord*>(section.area->kindRecord)->level;
        for (const TableDesign::Row& row : section.rows) {
            const std::pair found(std::ranges::count_if(row.objects, isField), level);
            if (found.first > 0 && found > most) {
                most = found;
                groups_ = section.area;
            }
        }
    }
}

ObjectRow TabularForm::clearOthers(TableDesign& design, std::size_t columnCount) {
    ObjectRow headings;
    for (TableDesign::Section& section : design.sections()) {
        const ExportAreaRecord& area = *section.area;
        if (isTable(area)) {
            // Where the details have nothing else, the subreports are the table.
            if (columnCount > 0) section.blocks.clear();
            continue;
        }
        const bool isOfPage = area.code == exportPageHeader;
        const bool isHeader = isOfPage || area.code == exportReportHeader || area.code == exportGroupHeader;
        for (TableDesign::Row& row : section.rows) {
            ObjectRow texts = std::move(row.objects);
            std::erase_if(texts, [&](const auto* one) { return !mayBeHeading(*one, area); });
            // Outside of the page header, a few texts are rather a title or the name of a group.
            if (!isHeader || texts.empty() || (!isOfPage && texts.size() * 2 <= columnCount)) continue;
            if (texts.size() < headings.size() || (texts.size() == headings.size() && !isOfPage)) continue;
            headings = std::move(texts);
            headingArea_ = &area;
            headingSection_ = section.record;
        }
        section.rows.clear();
        section.blocks.clear();
    }
    return headings;
}

}  // namespace varnock::kit
