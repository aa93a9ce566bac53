#include "kit/table_design.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <tuple>

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

namespace {

// Returns the first words of a text object; null if it begins with a field.
const ExportTextRunRecord* firstWordsOf(const ExportObjectRecord& object) {
    if (object.kind != exportTextObject) return nullptr;
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    if (text.paragraphCount == 0 || text.paragraphs[0]->elementCount == 0) return nullptr;
    const ExportTextElementRecord& first = *text.paragraphs[0]->elements[0];
    return first.isField ? nullptr : static_cast<const ExportTextRunRecord*>(first.element);
}

// Whether a text object has fields among its words.
bool hasFields(const ExportObjectRecord& object) {
    const auto& text = *static_cast<const ExportTextRecord*>(object.kindRecord);
    return std::ranges::any_of(std::span(text.paragraphs, text.paragraphCount), [](const auto* paragraph) {
        return std::ranges::any_of(std::span(paragraph->elements, paragraph->elementCount),
                                   [](const auto* element) { return element->isField; });
    });
}

// Whether the object shows something like the page number, which has nothing to do with the objects above it.
bool isOfPage(const ExportObjectRecord& object) {
    const ExportDescriptorRecord* const field = fieldOf(object);
    return field && field->kind == exportSpecialVariable;
}

// Returns the objects from left to right, with each label before the value that follows it in its line.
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

// Returns an object for each column of the subreport, at the place where the subreport shows it.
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

// Returns the rows, each from left to right. If a formula's text and another object begin at the same place,
// the other object comes first and gets the column, because such formulas usually only count records and show
// nothing.
std::vector<ObjectRow> rowsOf(ObjectRow objects) {
    const auto placeOf = [](const ExportObjectRecord* object) {
        const ExportDescriptorRecord* const field = fieldOf(*object);
        const bool mayCount = field ? field->kind == exportFormulaField && isText(field->valueType)
                                    : object->kind == exportTextObject && hasFields(*object);
        return std::tuple(object->left, object->top, mayCount);
    };
    std::vector<ObjectRow> rows = linesOf(std::move(objects));
    for (ObjectRow& row : rows) std::ranges::stable_sort(row, {}, placeOf);
    return rows;
}

ListItem itemOf(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    using Kind = ListItem::Kind;
    const bool isLink = object.kind == exportSubreportObject;
    ListItem item{.kind = !isWord(object, area)        ? Kind::value
                          : isLink || isOfPage(object) ? Kind::ofPage
                                                       : Kind::word,
                  .place = static_cast<ListItem::Place>(area.code),
                  .left = object.left,
                  .top = object.top,
                  .width = object.width,
                  .height = object.height,
                  .endsAtRight = isAlignedRight(object)};
    const ExportTextRunRecord* const words = firstWordsOf(object);
    if (words && words->text && !hasFields(object)) item.length = std::u16string_view(words->text).size();
    const ExportFontRecord* const font =
        fieldOf(object) ? static_cast<const ExportFieldValueRecord*>(object.kindRecord)->font
        : words         ? words->font
                        : nullptr;
    if (font) std::tie(item.letterSize, item.weight) = std::pair(font->sizeInTwips, font->font.weight);
    return item;
}

TableDesign::Section planOf(const ExportAreaRecord& area, const ExportSectionRecord& section,
                            TableDesign::Details details) {
    TableDesign::Section plan{&area, &section, {}, {}, {}};
    ObjectRow cells, pictures, lists;
    for (const ExportObjectRecord* object : std::span(section.objects, section.objectCount)) {
        if (object->kind == exportGridObject || (object->kind == exportSubreportObject && !isCell(*object))) {
            plan.blocks.push_back(object);
            // Reserves no columns for a subreport in a group's header, because it usually continues the
            // group's name.
            if (object->kind == exportSubreportObject && mayBeShown(*object->format) &&
                (area.code == exportDetails || area.code == exportGroupFooter))
                lists.push_back(object);
        } else if (!mayBeShown(*object->format)) {
            // Ignores objects that are never shown, so that a picture in the same place can get a column.
        } else if (isCell(*object)) {
            cells.push_back(object);
        } else if (object->kind == exportBlobObject && area.code == exportDetails) {
            pictures.push_back(object);
        }
    }
    // Reserves columns for pictures beside the details, because the table has the columns that paper shows.
    // These columns stay empty, because tables show no pictures.
    for (const ExportObjectRecord* picture : cells.empty() ? ObjectRow() : pictures) {
        const auto hasItsPlace = [&](const auto* cell) { return standInOnePlace(*picture, *cell); };
        if (std::ranges::none_of(cells, hasItsPlace)) cells.push_back(picture);
    }
    // Adds the columns of subreports beside other cells, so that the rows of the subreports have room there.
    const ObjectRow values = cells;
    for (const ExportObjectRecord* list : lists) {
        const auto isBeside = [&](const auto* cell) { return standsBeside(*list, *cell); };
        if (std::ranges::none_of(values, isBeside)) continue;
        for (ExportObjectRecord& column : columnsOf(*list)) {
            plan.columnsOfLists.push_back(std::make_unique<const ExportObjectRecord>(column));
            cells.push_back(plan.columnsOfLists.back().get());
        }
    }
    std::vector<ObjectRow> lines = rowsOf(std::move(cells));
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

bool isWord(const ExportObjectRecord& object, const ExportAreaRecord& area) {
    const ExportDescriptorRecord* const field = fieldOf(object);
    const bool isAroundPages =
        area.code == exportReportHeader || area.code == exportPageHeader || area.code == exportPageFooter;
    if (field) return isOfPage(object) || (isText(field->valueType) && isAroundPages);
    if (object.kind == exportTextObject) return isAroundPages || !hasFields(object);
    return object.kind != exportBlobObject && !isListInPlace(object);
}

bool isAlignedRight(const ExportObjectRecord& object) {
    if (object.format->alignment != exportAlignDefault) return object.format->alignment == exportAlignRight;
    const ExportDescriptorRecord* field = fieldOf(object);
    return field && isNumber(field->valueType);
}

bool isListInPlace(const ExportObjectRecord& object) {
    return object.kind == exportSubreportObject &&
           !static_cast<const ExportSubreportRecord*>(object.kindRecord)->isOnDemand;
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

void TableDesign::findNames() {
    ObjectRow shown;
    std::vector<ListItem> items;
    int number = 0;
    for (const Section& section : sections_) {
        ++number;
        if (section.area->code > exportGroupFooter) continue;
        for (const Row& row : section.rows) {
            for (const ExportObjectRecord* object : row.objects) {
                shown.push_back(object);
                ListItem& item = items.emplace_back(itemOf(*object, *section.area));
                item.section = number;
                // Gives all objects of a row the same top, because some may be totals from another section.
                if (section.area->code != exportDetails) item.top = row.objects[0]->top;
            }
        }
    }
    const auto named = valuesNamedIn(items);
    for (std::size_t i = 0; i < named.size(); ++i)
        if (named[i]) names_[shown[i]] = shown[*named[i]];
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
