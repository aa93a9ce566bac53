#include "kit/table_design.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <tuple>

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

namespace {

// Of a text's first words; null if a field makes them.
const ExportTextRunRecord* firstWordsOf(const ExportObjectRecord& object) {
    if (object.kind != exportTextObject) return nullptr;
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    if (text.paragraphCount == 0 || text.paragraphs[0]->elementCount == 0) return nullptr;
    const ExportTextElementRecord& first = *text.paragraphs[0]->elements[0];
    return first.isField ? nullptr : static_cast<const ExportTextRunRecord*>(first.element);
}

const ExportFontRecord* fontOf(const ExportObjectRecord& object) {
    const ExportTextRunRecord* const words = firstWordsOf(object);
    return words ? words->font : nullptr;
}

// Longer than any column is wide.
bool isNote(const ObjectRow& line) {
    constexpr std::size_t longestName = 30;
    const ExportTextRunRecord* const words = line.size() == 1 ? firstWordsOf(*line[0]) : nullptr;
    return words && words->text && std::u16string_view(words->text).size() > longestName;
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

// Whether a text object has any among its words.
bool hasFields(const ExportObjectRecord& object) {
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    return std::ranges::any_of(std::span(text.paragraphs, text.paragraphCount), [](const auto* paragraph) {
        return std::ranges::any_of(std::span(paragraph->elements, paragraph->elementCount),
                                   [](const auto* element) { return element->isField; });
    });
}

// Lines may stand a little closer than their objects are high. What ends together with a tall object is still
// beside it.
bool startsBelow(const ExportObjectRecord& object, const ExportObjectRecord& other) {
    const std::int64_t shared = std::int64_t{other.top} + other.height - object.top;
    return object.top > other.top && shared <= std::min(object.height, other.height) / 4;
}

// From left to right, with each label before the value that follows it in its line.
ObjectRow asOneRow(const std::vector<ObjectRow>& lines) {
    std::multimap<std::pair<std::int32_t, std::int32_t>, const ExportObjectRecord*> all;
    const auto isValue = [](const ExportObjectRecord* object) {
        return object->kind != exportTextObject || hasFields(*object);
    };
    for (const ObjectRow& line : lines) {
        for (auto object = line.begin(); object != line.end(); ++object) {
            const auto value = std::find_if(object, line.end(), isValue);
            const ExportObjectRecord& placed = value == line.end() ? **object : **value;
            all.emplace(std::pair(placed.left, placed.top), *object);
        }
    }
    const auto objects = all | std::views::values;
    return {objects.begin(), objects.end()};
}

bool isCell(const ExportObjectRecord& object) {
    return object.kind == exportFieldObject || object.kind == exportTextObject ||
           (object.kind == exportSubreportObject && !isListInPlace(object));
}

bool standsBeside(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return !startsBelow(one, other) && !startsBelow(other, one);
}

// The columns of a subreport, in its place.
std::vector<ExportObjectRecord> columnsOf(const ExportObjectRecord& list) {
    std::vector<ExportObjectRecord> columns;
    const auto* const report = static_cast<const ExportSubreportRecord*>(list.kindRecord)->report;
    if (!report) return columns;
    TableDesign inner(*report);
    inner.placeCells();
    for (const ExportObjectRecord* column : inner.columns()) {
        ExportObjectRecord& made = columns.emplace_back(list);
        made.left += column->left;
        made.width = column->width;
    }
    if (columns.empty()) columns.push_back(list);
    return columns;
}

TableDesign::Section planOf(const ExportAreaRecord& area, const ExportSectionRecord& section,
                            TableDesign::Details details) {
    TableDesign::Section plan{&area, &section, {}, {}, {}};
    ObjectRow cells, pictures, lists;
    for (const ExportObjectRecord* object : std::span(section.objects, section.objectCount)) {
        if (object->kind == exportGridObject || (object->kind == exportSubreportObject && !isCell(*object))) {
            plan.blocks.push_back(object);
            // In a group's header, it is rather what follows the name.
            if (object->kind == exportSubreportObject && mayBeShown(*object->format) &&
                (area.code == exportDetails || area.code == exportGroupFooter))
                lists.push_back(object);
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
    // Likewise a subreport, whose rows stand there.
    const ObjectRow values = cells;
    for (const ExportObjectRecord* list : lists) {
        const auto isBeside = [&](const auto* cell) { return standsBeside(*list, *cell); };
        if (std::ranges::none_of(values, isBeside)) continue;
        for (ExportObjectRecord& column : columnsOf(*list)) {
            plan.columnsOfLists.push_back(std::make_unique<const ExportObjectRecord>(column));
            cells.push_back(plan.columnsOfLists.back().get());
        }
    }
    std::vector<ObjectRow> lines = linesOf(std::move(cells));
    if (area.code == exportDetails && details == TableDesign::Details::areOneRow) {
        if (!lines.empty()) plan.rows.push_back({asOneRow(lines), {}});
    } else {
        for (ObjectRow& line : lines) plan.rows.emplace_back(std::move(line));
    }
    std::ranges::stable_sort(plan.blocks, {}, [](const ExportObjectRecord* object) {
        return std::pair(object->top, object->left);
    });
    return plan;
}

}  // namespace

const ExportDescriptorRecord* fieldOf(const ExportObjectRecord& object) {
    return object.kind == exportFieldObject
               ? static_cast<const ExportFieldValueRecord*>(object.kindRecord)->field
               : nullptr;
}

bool isOfPage(const ExportObjectRecord& object) {
    const ExportDescriptorRecord* const field = fieldOf(object);
    return field && field->kind == exportSpecialVariable;
}

bool isWord(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    const ExportDescriptorRecord* const field = fieldOf(object);
    const bool isAroundPages =
        area.code == exportReportHeader || area.code == exportPageHeader || area.code == exportPageFooter;
    if (field) return isOfPage(object) || (isText(field->valueType) && isAroundPages);
    if (object.kind == exportTextObject) return isAroundPages || !hasFields(object);
    return object.kind != exportBlobObject && !isListInPlace(object);
}

bool isAboveTable(const ExportAreaRecord& area) {
    return area.code == exportReportHeader || area.code == exportPageHeader || area.code == exportGroupHeader;
}

bool areLabels(const TableDesign::Section& section, std::size_t row) {
    const ObjectRow below =
        row + 1 < section.rows.size() ? valuesIn(section.rows[row + 1].objects, *section.area) : ObjectRow();
    const auto hasValueBelow = [&](const auto* text) {
        return std::ranges::any_of(below, [&](const auto* value) { return standInOnePlace(*text, *value); });
    };
    // A wide value is that of one text alone.
    const ObjectRow& objects = section.rows[row].objects;
    const std::ptrdiff_t named = std::min(std::ranges::count_if(objects, hasValueBelow), std::ssize(below));
    return std::max(std::ssize(valuesIn(objects, *section.area)), named) * 2 >= std::ssize(objects);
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
    return isNote(upper) || gapBetween(upper, lower) > lower[0]->height ||
           std::ranges::any_of(upper, standsOut);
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

std::int64_t rightOf(const ExportObjectRecord& object) {
    return std::int64_t{object.left} + object.width;
}

std::int64_t sharedWidth(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return std::min(rightOf(one), rightOf(other)) - std::max(one.left, other.left);
}

bool standInOnePlace(const ExportObjectRecord& one, const ExportObjectRecord& other) {
    return sharedWidth(one, other) > std::min(one.width, other.width) / 2;
}

bool isListInPlace(const ExportObjectRecord& object) {
    return object.kind == exportSubreportObject &&
           !static_cast<const ExportSubreportRecord*>(object.kindRecord)->isOnDemand;
}

ObjectRow valuesIn(ObjectRow objects, const ExportAreaRecord& area) {
    std::erase_if(objects, [&](const auto* object) { return isWord(*object, area); });
    return objects;
}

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

std::size_t TableDesign::Section::firstColumnOf(const ExportObjectRecord& list) const {
    for (const auto& [objects, columns] : rows) {
        const auto place = std::ranges::find(objects, list.kindRecord, &ExportObjectRecord::kindRecord);
        if (place != objects.end()) return columns[place - objects.begin()];
    }
    return 0;
}

const TableDesign::Section* TableDesign::find(const ExportSectionRecord& section) const {
    const auto known = places_.find(&section);
    return known == places_.end() ? nullptr : &sections_[known->second];
}

}  // namespace varnock::kit
