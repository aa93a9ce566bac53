#include "workbook_format/tabular_form.h"

#include <algorithm>
#include <ranges>
#include <span>

#include "kit/plain_values.h"

namespace varnock::kit {

namespace {

// A field above a group is rather the group's name.
bool mayBeHeading(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    if (object.kind == exportTextObject) return true;
    return area.code != exportGroupHeader && object.kind == exportFieldObject &&
           isText(static_cast<const ExportFieldValueRecord*>(object.kindRecord)->field->valueType);
}

bool isOfGroup(const TableDesign::Section& section) {
    return section.area->code == exportGroupHeader || section.area->code == exportGroupFooter;
}

std::uint16_t levelOf(const ExportAreaRecord& groups) {
    return static_cast<const ExportGroupRecord*>(groups.kindRecord)->level;
}

// Of the group whose name the object shows; else 0.
std::uint32_t levelNamedBy(const ExportObjectRecord* object) {
    if (object->kind != exportFieldObject) return 0;
    const ExportDescriptorRecord& field =
        *static_cast<const ExportFieldValueRecord*>(object->kindRecord)->field;
    return field.kind == exportGroupNameField
               ? static_cast<const ExportGroupNameRecord*>(field.kindRecord)->group + 1
               : 0;
}

bool standsAbove(const ExportObjectRecord& heading, const ExportObjectRecord& value) {
    const auto rightOf = [](const auto& one) { return std::int64_t{one.left} + one.width; };
    return heading.left < rightOf(value) && value.left < rightOf(heading);
}

const ExportFontRecord* fontOf(const ExportObjectRecord& object) {
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    if (text.paragraphCount == 0 || text.paragraphs[0]->elementCount == 0) return nullptr;
    const ExportTextElementRecord& first = *text.paragraphs[0]->elements[0];
    return first.isField ? nullptr : static_cast<const ExportTextRunRecord*>(first.element)->font;
}

bool hasFields(const ExportObjectRecord& object) {
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    return std::ranges::any_of(std::span(text.paragraphs, text.paragraphCount), [](const auto* paragraph) {
        return std::ranges::any_of(std::span(paragraph->elements, paragraph->elementCount),
                                   [](const auto* element) { return element->isField; });
    });
}

// Whether the line and its neighbour, which has headings, are read as one. A title has a font or a place of
// its own, is alone above the others, or has a date or page number beside it.
bool goesOn(const ObjectRow& line, const ObjectRow& neighbour) {
    const auto bottomOf = [](const auto* one) { return std::int64_t{one->top} + one->height; };
    const bool isAbove = line[0]->top < neighbour[0]->top;
    const ObjectRow& upper = isAbove ? line : neighbour;
    const ObjectRow& lower = isAbove ? neighbour : line;
    const std::int64_t gap = (*std::ranges::min_element(lower, {}, &ExportObjectRecord::top))->top -
                             std::ranges::max(upper | std::views::transform(bottomOf));
    if ((isAbove && line.size() < 2) || gap > lower[0]->height / 4) return false;
    const auto isText = [](const auto* one) { return one->kind == exportTextObject; };
    if (!std::ranges::all_of(line, [&](const auto* one) { return isText(one) && !hasFields(*one); }))
        return false;
    const auto heading = std::ranges::find_if(neighbour, isText);
    const ExportFontRecord* const font = heading == neighbour.end() ? nullptr : fontOf(**heading);
    return font && std::ranges::all_of(line, [&](const auto* one) {
               const ExportFontRecord* const own = fontOf(*one);
               return own && own->sizeInTwips == font->sizeInTwips && own->font.weight == font->font.weight;
           });
}

// Whether the line has the names of further values, which stand below those that the headings name.
bool nameOthers(const ObjectRow& line, const ObjectRow& headings, const ObjectRow& values) {
    return std::ranges::all_of(line, [&](const auto* text) {
        const auto beginsThere = [&](const auto* one) {
            constexpr std::int64_t nearby = 50;
            return std::abs(std::int64_t{one->left} - text->left) <= nearby;
        };
        const auto isValueThere = [&](const auto* one) {
            return one->kind != exportTextObject && beginsThere(one);
        };
        const auto isBeside = [&](const auto* one) {
            return standInOnePlace(*text, *one) && !beginsThere(one);
        };
        return std::ranges::count_if(headings, isBeside) < 2 &&
               std::ranges::count_if(values, isValueThere) > std::ranges::count_if(headings, beginsThere);
    });
}

}  // namespace

TabularForm::TabularForm(TableDesign& design) {
    prepareTable(design);
    if (hasOnlyBlocks_) {
        for (TableDesign::Section& section : design.sections()) {
            if (!isOfGroup(section)) section.rows.clear();
        }
        return;
    }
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
    joinLines(headings, values);
    for (TableDesign::Section& section : design.sections()) {
        if (hasHeadings(*section.record) && !headings.empty()) section.rows.emplace_back(std::move(headings));
    }
}

void TabularForm::joinLines(ObjectRow& headings, const ObjectRow& values) {
    for (const ObjectRow& line : furtherLines_) {
        const auto countIn = [](const ObjectRow& row, const ExportObjectRecord* text) {
            return std::ranges::count_if(row, [&](const auto* one) { return standInOnePlace(*text, *one); });
        };
        const auto namesNothing = [&](const ExportObjectRecord* text) {
            return countIn(headings, text) == 0 && countIn(values, text) == 0;
        };
        // Rather a title with something beside it.
        if (std::ranges::any_of(line, namesNothing)) continue;
        if (nameOthers(line, headings, values)) {
            headings.insert(headings.end(), line.begin(), line.end());
            continue;
        }
        // Rather a note.
        if (line.size() == 1 && countIn(headings, line[0]) > 1) continue;
        for (const ExportObjectRecord* text : line) {
            const auto isInItsPlace = [&](const auto* one) { return standInOnePlace(*text, *one); };
            if (std::ranges::none_of(headings, isInItsPlace)) {
                headings.push_back(text);
                continue;
            }
            for (const ExportObjectRecord* heading : headings | std::views::filter(isInItsPlace)) {
                ObjectRow& lines = linesOf_.try_emplace(heading, ObjectRow{heading}).first->second;
                lines.push_back(text);
                std::ranges::stable_sort(lines, {}, &ExportObjectRecord::top);
            }
        }
    }
    std::ranges::stable_sort(headings, {}, [](const auto* one) { return std::pair(one->left, one->top); });
}

void TabularForm::prepareTable(TableDesign& design) {
    const auto hasDetails = [](const auto& section) {
        return section.area->code == exportDetails && !(section.rows.empty() && section.blocks.empty());
    };
    if (std::ranges::any_of(design.sections(), hasDetails)) return;
    const auto isField = [](const auto* object) { return object->kind == exportFieldObject; };
    const auto isValue = [&](const auto* object) { return isField(object) && levelNamedBy(object) == 0; };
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
                const std::uint32_t level = levelNamedBy(object);
                const bool isAround = level > 0 && level <= levelOf(*groups_);
                if (isAround && std::ranges::find(row, level, levelNamedBy) == row.end())
                    row.insert(row.begin() + count++, object);
            }
        }
    }
    std::ranges::stable_sort(row, {}, &ExportObjectRecord::left);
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
        for (std::size_t i = 0; i < section.rows.size(); ++i) {
            ObjectRow texts = section.rows[i].objects;
            std::erase_if(texts, [&](const auto* one) { return !mayBeHeading(*one, area); });
            // Outside of the page header, a few texts are rather a title or the name of a group.
            if (!isHeader || texts.empty() || (!isOfPage && texts.size() * 2 <= columnCount)) continue;
            if (texts.size() < headings.size() || (texts.size() == headings.size() && !isOfPage)) continue;
            headings = std::move(texts);
            headingArea_ = &area;
            headingSection_ = section.record;
            furtherLines_.clear();
            for (std::size_t at = i;
                 at > 0 && goesOn(section.rows[at - 1].objects, section.rows[at].objects);)
                furtherLines_.push_back(section.rows[--at].objects);
            for (std::size_t at = i + 1;
                 at < section.rows.size() && goesOn(section.rows[at].objects, section.rows[at - 1].objects);
                 ++at)
                furtherLines_.push_back(section.rows[at].objects);
        }
        section.rows.clear();
        section.blocks.clear();
    }
    return headings;
}

}  // namespace varnock::kit
