#include "model/styles/column_guidelines.h"

#include <algorithm>

#include "fields/definitions/database_field.h"
#include "fields/formats/font_colour_format.h"
#include "model/areas/ruler.h"
#include "model/areas/shown_width.h"
#include "model/objects/drawing_object.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/styles/style_placement.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// In twips.
constexpr LONG gap = 120;
constexpr LONG gapToLine = 60;
constexpr LONG smallestOffset = 60;
constexpr LONG widePage = 17280;
constexpr LONG widthOfCharacter = 100;

// Numbers and dates are longer as texts than as stored values.
LONG characterCount(const RDFieldDefinition& field) {
    constexpr DWORD most = 41;
    const ValueType type = field.valueType();
    const bool isLonger = isNumericType(type) || type == ValueType::date || type == ValueType::time ||
                          type == ValueType::dateTime;
    const DWORD unit = type == ValueType::string ? sizeof(char16_t) : 1;
    return static_cast<LONG>(
        std::min(std::min(usualLengthOf(field) / unit, most) * (isLonger ? 2 : 1), most));
}

LONG measure(const RDReportObject& object) {
    if (object.isTextObject()) {
        const auto length =
            static_cast<std::int64_t>(static_cast<const RDTextObject&>(object).getText().length());
        return static_cast<LONG>(std::min<std::int64_t>(length * widthOfCharacter, longestLength));
    }
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    const RDFontColour* fontColour = field ? object.getFontColour() : nullptr;
    if (!fontColour || !fontColour->font) return 0;
    return fontColour->font->averageWidth() * characterCount(*field);
}

// How wide the values of some types get is known, and a date without its last digit would be read as another.
LONG leastWidthOf(const RDReportObject& object) {
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    const ValueType type = field ? field->valueType() : ValueType::none;
    const bool isKnown = type == ValueType::date || type == ValueType::time || type == ValueType::dateTime ||
                         type == ValueType::boolean;
    return isKnown ? widthOfUsualValues(static_cast<const RDFieldObject&>(object), type, 0) : 0;
}

// A number without room shows only marks. But whoever made it narrow knows that its values are short.
LONG numberWidthOf(const RDReportObject& object) {
    const RDFieldDefinition* field = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    if (!field || !isNumericType(field->valueType())) return 0;
    return std::min(widthOfUsualValues(static_cast<const RDFieldObject&>(object), field->valueType(), 0),
                    object.getWidth());
}

// A text that begins at the left, and needn't be as narrow as the column it stands in.
bool isLabel(const RDReportObject& object) {
    const QVAlignment alignment = object.getObjectFormat().horAlignment;
    return object.isTextObject() && object.getObjectFormat().rotation == 0 &&
           (alignment == QVAlignment::standard || alignment == QVAlignment::left);
}

}  // namespace

bool ColumnGuidelineBuilder::build(ColumnAlignment header, ColumnAlignment footer, ColumnAlignment columns) {
    collect();
    const RDSection* details = lastSection(report_.getDetailArea()->headerArea());
    if (!reference_ || !details) return false;
    makeColumns();
    if (widthOfAll() == 0) return false;
    assignElements();
    const LONG usableWidth = shownWidthOf(*details) - gap;
    setColumnWidths(usableWidth);
    // Where there is no room for numbers of the usual length, shorter ones may still fit.
    LONG tenthsOfNumbers = 10;
    while (!keepValuesWhole(usableWidth, tenthsOfNumbers) && tenthsOfNumbers > 0) --tenthsOfNumbers;
    placeColumns(usableWidth, columns);
    if (RDPageAreaPair* page = report_.getPageAreaPair()) {
        alignSingleObjects(lastSection(page->headerArea()), header);
        alignSingleObjects(firstSection(page->footerArea()), footer);
    }
    applyColumns();
    attachColumns();
    return true;
}

void ColumnGuidelineBuilder::collectGuideline(const RDHorizontalGuideline& guideline) {
    for (RDReportObject* object : attachedObjects(guideline)) {
        elements_.push_back({LayoutElement::Kind::object, object, &guideline,
                             object->getPosition().x + object->getWidth() / 2, measure(*object)});
    }
}

void ColumnGuidelineBuilder::collect() {
    std::size_t most = 0;
    for (const RDSection* section : report_.sections()) {
        const SectionCode& code = section->code();
        const bool isReportHeader = code.kind == AreaPairKind::report && code.isHeader;
        if (isReportHeader || !section->verticalRuler()) continue;
        for (const auto& guideline : section->verticalRuler()->guidelines()) {
            const std::vector<RDReportObject*> objects = attachedObjects(*guideline);
            if (objects.empty()) continue;
            if (code.kind == AreaPairKind::page && objects.size() == 1 && !objects.front()->isTextObject())
                continue;
            if (code.kind != AreaPairKind::page && code.kind != AreaPairKind::report &&
                objects.size() > most) {
                most = objects.size();
                reference_ = guideline.get();
            }
            collectGuideline(*guideline);
        }
    }
    std::vector<RDReportObject*> drawings;
    report_.collectLines(drawings);
    report_.collectBoxes(drawings);
    for (RDReportObject* drawing : drawings) {
        const LONG end = static_cast<const RDDrawingObject&>(*drawing).endPoint().x;
        elements_.push_back({LayoutElement::Kind::start, drawing, nullptr, drawing->getPosition().x});
        elements_.push_back({LayoutElement::Kind::end, drawing, nullptr, end});
    }
    // Of elements at the same place, the last one comes first.
    std::ranges::reverse(elements_);
    std::ranges::stable_sort(elements_, {}, &LayoutElement::centre);
}

void ColumnGuidelineBuilder::makeColumns() {
    for (const LayoutElement& element : elements_) {
        if (element.guideline == reference_)
            columns_.push_back({element.centre, element.object->getPosition().x, element.measuredWidth});
    }
}

// To the nearest column that has no element of the same guideline; labels, however long, to the one with
// which they begin. Elements that find none stay where they are.
void ColumnGuidelineBuilder::assignElements() {
    for (const LayoutElement& element : elements_) {
        Column* nearest = nullptr;
        std::int64_t smallest = 0;
        for (Column& column : columns_) {
            if (element.guideline && column.guidelines.contains(element.guideline)) continue;
            const bool beginsHere = isLabel(*element.object) &&
                                    std::abs(column.left - element.object->getPosition().x) <= smallestOffset;
            const std::int64_t distance =
                beginsHere ? 0 : std::abs(std::int64_t{column.centre} - element.centre);
            if (nearest && distance >= smallest) continue;
            nearest = &column;
            smallest = distance;
        }
        if (!nearest) continue;
        nearest->members.push_back(&element);
        nearest->leastWidth = std::max(nearest->leastWidth, leastWidthOf(*element.object));
        nearest->numberWidth = std::max(nearest->numberWidth, numberWidthOf(*element.object));
        if (element.guideline) nearest->guidelines.insert(element.guideline);
    }
}

std::int64_t ColumnGuidelineBuilder::widthOfAll() const {
    std::int64_t width = 0;
    for (const Column& column : columns_) width += column.width;
    return width;
}

void ColumnGuidelineBuilder::setColumnWidths(LONG usableWidth) {
    const auto usable = static_cast<double>(usableWidth);
    const double gaps = static_cast<double>(columns_.size()) * gap;
    const auto width = static_cast<double>(widthOfAll());
    float scale = 1;
    if (gaps + width > usable) {
        // Without any room for the columns, they run over the page.
        if (usable > gaps) scale = static_cast<float>((usable - gaps) / width);
    } else {
        constexpr double filled = 0.8;
        constexpr double most = 1.5;
        scale = static_cast<float>(std::clamp(filled * usable / (gaps + width), 1.0, most));
    }
    for (Column& column : columns_) {
        column.width = static_cast<LONG>(static_cast<double>(column.width) * static_cast<double>(scale));
    }
}

// Columns grow to the width of their values: from free room first, then at the cost of the other columns.
// False when one of these would lose more than half, or cut its own values; nothing is changed then.
bool ColumnGuidelineBuilder::keepValuesWhole(LONG usableWidth, LONG tenthsOfNumbers) {
    const auto leastOf = [&](const Column& column) {
        return std::max(column.leastWidth,
                        static_cast<LONG>(std::int64_t{column.numberWidth} * tenthsOfNumbers / 10));
    };
    const auto spareOf = [&](const Column& column) {
        return std::max(column.width - std::max(leastOf(column), column.width / 2), LONG{0});
    };
    std::int64_t missing = 0;
    std::int64_t spare = 0;
    for (const Column& column : columns_) {
        missing += std::max(leastOf(column) - column.width, LONG{0});
        spare += spareOf(column);
    }
    const auto count = static_cast<std::int64_t>(columns_.size());
    const std::int64_t free = usableWidth - widthOfAll() - count * gap;
    const std::int64_t owed = std::max<std::int64_t>(missing - std::max<std::int64_t>(free, 0), 0);
    // Widths that fitted once do so again, but for the twips lost in rounding.
    if (owed > spare + count) return false;
    for (Column& column : columns_) {
        const std::int64_t given = spare > 0 ? spareOf(column) * owed / spare : 0;
        column.width = std::max(column.width - static_cast<LONG>(given), leastOf(column));
    }
    return true;
}

void ColumnGuidelineBuilder::placeColumns(LONG usableWidth, ColumnAlignment alignment) {
    const std::int64_t free = usableWidth - widthOfAll() - static_cast<std::int64_t>(columns_.size()) * gap;
    std::int64_t x = alignment == ColumnAlignment::left    ? 0
                     : alignment == ColumnAlignment::right ? free
                                                           : free / 2;
    if (usableWidth > widePage) x = gap;
    x = std::max<std::int64_t>(x, smallestOffset);
    for (Column& column : columns_) {
        column.x = static_cast<LONG>(std::min<std::int64_t>(x, longestLength));
        x += column.width + gap;
    }
}

void ColumnGuidelineBuilder::alignSingleObjects(RDSection* section, ColumnAlignment alignment) const {
    if (!section || !section->verticalRuler()) return;
    const LONG left = columns_.front().x;
    const LONG width = columns_.back().x + columns_.back().width - left;
    for (const auto& guideline : section->verticalRuler()->guidelines()) {
        const std::vector<RDReportObject*> objects = attachedObjects(*guideline);
        if (objects.size() != 1 || objects.front()->isTextObject()) continue;
        const LONG free = std::max<LONG>(width - objects.front()->getWidth(), 0);
        const LONG offset = alignment == ColumnAlignment::centred ? free / 2
                            : alignment == ColumnAlignment::right ? free
                                                                  : 0;
        objects.front()->setLeft(left + offset);
    }
}

// Labels reach over the next columns where nothing stands beside them.
LONG ColumnGuidelineBuilder::widthFor(const LayoutElement& element, const Column& column) const {
    if (!isLabel(*element.object)) return column.width;
    LONG room = column.width;
    for (const Column* next = &column + 1; next != columns_.data() + columns_.size(); ++next) {
        if (next->guidelines.contains(element.guideline)) break;
        room = next->x + next->width - column.x;
    }
    const LONG words = widthOfWords(static_cast<const RDTextObject&>(*element.object));
    return std::max(column.width, std::min(words, room));
}

void ColumnGuidelineBuilder::applyColumns() const {
    for (const Column& column : columns_) {
        for (const LayoutElement* element : column.members) {
            RDReportObject& object = *element->object;
            if (element->kind == LayoutElement::Kind::object) {
                object.setWidth(widthFor(*element, column));
                object.setLeft(column.x);
                continue;
            }
            auto& drawing = static_cast<RDDrawingObject&>(object);
            const bool isRight = element->centre >= column.centre;
            const LONG x = isRight ? column.x + column.width + gapToLine : column.x - gapToLine;
            const bool isVerticalLine =
                object.isLineObject() && !static_cast<RDLineObject&>(object).isHorizontal();
            if (element->kind == LayoutElement::Kind::start || isVerticalLine) object.setLeft(x);
            if (element->kind == LayoutElement::Kind::end || isVerticalLine) {
                drawing.setEndPoint({x, drawing.endPoint().y});
            }
            object.setWidth(drawing.endPoint().x - object.getPosition().x);
        }
    }
}

void ColumnGuidelineBuilder::attachColumns() const {
    for (const Column& column : columns_) {
        RDVerticalGuideline* guideline = report_.addVerticalGuideline(column.x, -1);
        for (const LayoutElement* element : column.members)
            element->object->connectToGuidelineIfAligned(*guideline);
    }
}

}  // namespace varnock
