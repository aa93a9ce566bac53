#include "kit/table_design.h"

#include <algorithm>
#include <tuple>

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

namespace {

// Lines may stand a little closer than their objects are high. What ends together with a tall object is still
// beside it.
bool startsBelow(const ExportObjectRecord& object, const ExportObjectRecord& other) {
    const std::int64_t shared = std::int64_t{other.top} + other.height - object.top;
    return object.top > other.top && shared <= std::min(object.height, other.height) / 4;
}

// A line goes on until something starts below what ends first in it, so a tall text stands in the first of
// the lines beside it.
std::vector<ObjectRow> linesOf(ObjectRow objects) {
    std::ranges::stable_sort(objects, {}, &ExportObjectRecord::top);
    const auto endOf = [](const ExportObjectRecord* object) {
        return std::int64_t{object->top} + object->height;
    };
    std::vector<ObjectRow> lines;
    const ExportObjectRecord* endsFirst = nullptr;
    for (const ExportObjectRecord* object : objects) {
        if (!endsFirst || startsBelow(*object, *endsFirst)) {
            lines.emplace_back();
            endsFirst = object;
        }
        lines.back().push_back(object);
        endsFirst = std::min(endsFirst, object, [&](auto* a, auto* b) { return endOf(a) < endOf(b); });
    }
    // A text that a formula makes where something else begins shows nothing, and only counts: the column is
    // the other's.
    const auto placeOf = [](const ExportObjectRecord* object) {
        const ExportDescriptorRecord* const field = fieldOf(*object);
        const bool mayCount = field ? field->kind == exportFormulaField && isText(field->valueType)
                                    : object->kind == exportTextObject && hasFields(*object);
        return std::tuple(object->left, object->top, mayCount);
    };
    for (ObjectRow& line : lines) std::ranges::stable_sort(line, {}, placeOf);
    return lines;
}

// From left to right, with each label before the value that follows it in its line.
void addAsOneRow(const std::vector<ObjectRow>& lines, TableDesign::Section& plan) {
    struct Placed {
        std::pair<std::int32_t, std::int32_t> place;
        const ExportObjectRecord* object;
        std::ptrdiff_t line;
    };
    std::vector<Placed> all;
    const auto isValue = [](const ExportObjectRecord* object) { return object->kind != exportTextObject; };
    for (std::ptrdiff_t line = 0; line < std::ssize(lines); ++line) {
        const ObjectRow& objects = lines[line];
        for (auto object = objects.begin(); object != objects.end(); ++object) {
            const auto value = std::find_if(object, objects.end(), isValue);
            const ExportObjectRecord& placed = value == objects.end() ? **object : **value;
            all.emplace_back(std::pair(placed.left, placed.top), *object, line);
        }
    }
    std::ranges::stable_sort(all, {}, &Placed::place);
    TableDesign::Row& row = plan.rows.emplace_back();
    for (const Placed& one : all) {
        row.objects.push_back(one.object);
        plan.lines.push_back(one.line);
    }
}

bool isCell(const ExportObjectRecord& object) {
    return object.kind == exportFieldObject || object.kind == exportTextObject ||
           (object.kind == exportSubreportObject &&
            static_cast<const ExportSubreportRecord*>(object.kindRecord)->isOnDemand);
}

TableDesign::Section planOf(const ExportAreaRecord& area, const ExportSectionRecord& section,
                            TableDesign::Details details) {
    TableDesign::Section plan{&area, &section, {}, {}, {}};
    ObjectRow cells, pictures;
    for (const ExportObjectRecord* object : std::span(section.objects, section.objectCount)) {
        if (object->kind == exportGridObject || (object->kind == exportSubreportObject && !isCell(*object))) {
            plan.blocks.push_back(object);
        } else if (!mayBeShown(*object->format)) {
            // What is never shown has no column, and takes none from a picture.
        } else if (isCell(*object)) {
            cells.push_back(object);
        } else if (object->kind == exportBlobObject && area.code == exportDetails) {
            pictures.push_back(object);
        }
    }
    // A picture beside the details leaves its column empty.
    for (const ExportObjectRecord* picture : cells.empty() ? ObjectRow() : pictures) {
        const auto hasItsPlace = [&](const auto* cell) { return standInOnePlace(*picture, *cell); };
        if (std::ranges::none_of(cells, hasItsPlace)) cells.push_back(picture);
    }
    std::vector<ObjectRow> lines = linesOf(std::move(cells));
    if (area.code == exportDetails && details == TableDesign::Details::areOneRow) {
        if (!lines.empty()) addAsOneRow(lines, plan);
    } else {
        for (ObjectRow& line : lines) plan.rows.emplace_back(std::move(line));
    }
    std::ranges::stable_sort(plan.blocks, {}, [](const ExportObjectRecord* object) {
        return std::pair(object->top, object->left);
    });
    return plan;
}

}  // namespace

TableDesign::TableDesign(const ExportReportRecord& report, Details details) {
    for (const ExportAreaRecord* area : std::span(report.areas, report.areaCount)) {
        const ExportSectionOptionsRecord& options = *area->options;
        const bool waitsForUser = !options.shownWithoutDrillDown && !options.shownWithoutDrillDownFormula;
        if (waitsForUser || !mayBeShown(options)) continue;
        for (const ExportSectionRecord* section : std::span(area->sections, area->sectionCount)) {
            if (!mayBeShown(*section->options)) continue;
            places_[section] = sections_.size();
            sections_.push_back(planOf(*area, *section, details));
        }
    }
}

const TableDesign::Section* TableDesign::find(const ExportSectionRecord& section) const {
    const auto known = places_.find(&section);
    return known == places_.end() ? nullptr : &sections_[known->second];
}

}  // namespace varnock::kit
