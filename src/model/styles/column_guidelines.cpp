#include "model/styles/column_guidelines.h"

#include <algorithm>

#include "model/areas/ruler.h"
#include "model/areas/shown_width.h"
#include "model/objects/drawing_object.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// In twips.
constexpr LONG smallestGap = 120;
constexpr LONG usualGap = 200;
constexpr LONG usualName = 2600;
constexpr LONG largestGap = 960;
constexpr LONG smallestOffset = 60;
constexpr LONG widePage = 17280;

bool isIn(AreaPairKind kind, const RDReportObject& object) {
    const RDSection* section = object.getSection();
    return section && section->code().kind == kind;
}

// Words that begin at the left, and needn't be as narrow as the column they stand in: texts, and whatever
// names a group.
bool isLabel(const RDReportObject& object) {
    return (object.isTextObject() || (isIn(AreaPairKind::group, object) && showsWords(object))) &&
           standsLeft(object) && object.getObjectFormat().rotation == 0;
}

// Of a total or the name of a group.
const RDFieldDefinition* sourceOf(const RDReportObject& object) {
    const RDFieldDefinition* const shown = object.isFieldObject() ? object.getFieldDefinition() : nullptr;
    return !shown || isNameBesideItsColumn(object) ? nullptr
           : showsSummaryField(object)             ? shown->getSummarizedField()
                                                   : shown->getGroupField();
}

// Several texts side by side, and nothing else.
bool isLineOfHeadings(const RDHorizontalGuideline& guideline) {
    const std::vector<RDReportObject*> objects = attachedObjects(guideline);
    return guideline.getSection()->code().isHeader && objects.size() > 1 &&
           std::ranges::all_of(objects, &RDReportObject::isTextObject);
}

// The groups of a hierarchy are printed further right the deeper they stand.
LONG usableWidthOf(const RDReportDefinition& report, const RDSection& details) {
    constexpr std::int64_t usualDepth = 6;
    const LONG width = shownWidthOf(details) - smallestGap;
    std::int64_t indents = 0;
    for (const RDGroupAreaPair* group : report.groups()) {
        if (group->isHierarchical()) indents += usualDepth * std::max<LONG>(group->groupIndent, 0);
    }
    return static_cast<LONG>(std::max<std::int64_t>(width - indents, width / 2));
}

}  // namespace

bool ColumnGuidelineBuilder::build(ColumnAlignment header, ColumnAlignment footer, ColumnAlignment columns) {
    collect();
    const RDSection* details = lastSection(report_.getDetailArea()->headerArea());
    if (!reference_ || !details) return false;
    makeColumns();
    if (widthOfAll(ColumnNeeds().size()) == 0) return false;
    assignElements();
    measureMembers();
    const LONG usableWidth = usableWidthOf(report_, *details);
    setColumnWidths(usableWidth);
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
                             object->getPosition().x + object->getWidth() / 2});
    }
}

// Pictures, charts and subreports that share the columns' section without standing over or under a column.
void ColumnGuidelineBuilder::collectPicturesBeside() {
    const RDSection* const section = reference_ ? reference_->getSection() : nullptr;
    if (!section) return;
    const auto standsBeside = [&](const RDReportObject& object) {
        const RECT rect = object.getRect();
        return std::ranges::none_of(section->objects(), [&](const auto& other) {
            return other.get() != &object && !other->isDrawingObject() && shareColumn(rect, other->getRect());
        });
    };
    for (const auto& object : section->objects()) {
        if (!isFixed(*object) || !standsBeside(*object)) continue;
        elements_.push_back({LayoutElement::Kind::object, object.get(), reference_,
                             object->getPosition().x + object->getWidth() / 2});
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
            // Headers of groups come before the records, whose columns they mustn't disturb.
            const bool isFullest = objects.size() > most ||
                                   (objects.size() == most && code.kind == AreaPairKind::details &&
                                    !isIn(AreaPairKind::details, *attachedObjects(*reference_).front()));
            if (code.kind != AreaPairKind::page && code.kind != AreaPairKind::report && isFullest) {
                most = objects.size();
                reference_ = guideline.get();
            }
            collectGuideline(*guideline);
        }
    }
    collectPicturesBeside();
    std::vector<RDReportObject*> drawings;
    report_.collectLines(drawings);
    report_.collectBoxes(drawings);
    for (RDReportObject* drawing : drawings) {
        isTable_ = isTable_ || drawing->isBoxObject();
        const LONG end = static_cast<const RDDrawingObject&>(*drawing).endPoint().x;
        elements_.push_back({LayoutElement::Kind::start, drawing, nullptr, drawing->getPosition().x});
        elements_.push_back({LayoutElement::Kind::end, drawing, nullptr, end});
    }
    isTable_ = isTable_ || StylePass(report_).isTable();
    // Of elements at the same place, the last one comes first.
    std::ranges::reverse(elements_);
    std::ranges::stable_sort(elements_, {}, &LayoutElement::centre);
}

void ColumnGuidelineBuilder::makeColumns() {
    for (const LayoutElement& element : elements_) {
        if (element.guideline != reference_) continue;
        const RDReportObject& object = *element.object;
        columns_.push_back(
            {element.centre, object.getPosition().x, object.getFieldDefinition(), needsOfValues(object)});
        columns_.back().take(element);
    }
}

// Totals and names of groups go to the column of the values that they are made of, all else to the nearest
// one.
void ColumnGuidelineBuilder::assignElements() {
    std::vector<const LayoutElement*> others;
    std::unordered_map<const RDHorizontalGuideline*, LineOfOthers> lines;
    for (const LayoutElement& element : elements_) {
        const bool isObject = element.kind == LayoutElement::Kind::object;
        if (isObject && element.guideline == reference_) continue;
        const RDFieldDefinition* const source = isObject ? sourceOf(*element.object) : nullptr;
        Column* place = nullptr;
        for (Column& column : columns_) {
            const auto distance = [&](const Column& one) { return std::abs(one.centre - element.centre); };
            if (source && column.field == source && (!place || distance(column) < distance(*place)))
                place = &column;
        }
        if (place && place->take(element)) continue;
        others.push_back(&element);
        ++lines[element.guideline].waiting;
    }
    // Headings follow the values of the records.
    std::ranges::stable_partition(others, [](const LayoutElement* element) {
        return element->guideline && isIn(AreaPairKind::details, *element->object);
    });
    for (const LayoutElement* element : others) {
        LineOfOthers& line = lines[element->guideline];
        Column* const under = findUnder(*element);
        if (under && under->take(*element)) {
            --line.waiting;
            line.next = under - columns_.data() + 1;
        } else if (Column* column = findNearest(*element, line)) {
            column->take(*element);
        }
    }
}

// A heading names the values of the records that it stands over, whichever line has given the columns their
// places: those whose edge is nearest to that at which it is aligned.
ColumnGuidelineBuilder::Column* ColumnGuidelineBuilder::findUnder(const LayoutElement& element) {
    if (!element.guideline || !isLineOfHeadings(*element.guideline)) return nullptr;
    const RECT heading = element.object->getRect();
    const bool isRight = standsRight(*element.object);
    Column* nearest = nullptr;
    LONG least = 0;
    for (Column& column : columns_) {
        for (const LayoutElement* member : column.members) {
            if (!member->guideline || !isIn(AreaPairKind::details, *member->object)) continue;
            const RECT values = member->object->getRect();
            const LONG distance =
                std::abs(isRight ? values.right - heading.right : values.left - heading.left);
            if (!shareColumn(heading, values) || (nearest && distance >= least)) continue;
            nearest = &column;
            least = distance;
        }
    }
    return nearest;
}

// The elements of a guideline keep their order, and leave columns free for those behind them. None when all
// are taken: the element stays where it is. Labels, however long, belong where they begin.
ColumnGuidelineBuilder::Column* ColumnGuidelineBuilder::findNearest(const LayoutElement& element,
                                                                    LineOfOthers& line) {
    const bool isDrawing = element.kind != LayoutElement::Kind::object;
    const bool isByLeft = !isDrawing && isLabel(*element.object);
    std::vector<Column*> free;
    for (Column& column : columns_) {
        const bool isBehind = &column - columns_.data() >= line.next;
        if (isDrawing || (isBehind && !column.guidelines.contains(element.guideline)))
            free.push_back(&column);
    }
    if (free.empty()) return nullptr;
    --line.waiting;
    if (!isDrawing) free.resize(std::max<std::size_t>(free.size() - std::min(free.size(), line.waiting), 1));
    const auto distanceTo = [&](const Column* column) {
        return std::abs(isByLeft ? std::int64_t{column->left} - element.object->getPosition().x
                                 : std::int64_t{column->centre} - element.centre);
    };
    Column* const nearest = *std::ranges::min_element(free, {}, distanceTo);
    if (!isDrawing) line.next = nearest - columns_.data() + 1;
    return nearest;
}

bool ColumnGuidelineBuilder::Column::take(const LayoutElement& element) {
    if (element.guideline && !guidelines.insert(element.guideline).second) return false;
    members.push_back(&element);
    return true;
}

void ColumnGuidelineBuilder::measureMembers() {
    for (Column& column : columns_) {
        for (const LayoutElement* element : column.members) {
            if (element->kind != LayoutElement::Kind::object || element->guideline == reference_ ||
                reachesOver(*element, column))
                continue;
            increaseTo(column.needs, showsWords(*element->object) ? needsOfWords(*element->object)
                                                                  : needsOfValues(*element->object));
        }
    }
}

std::int64_t ColumnGuidelineBuilder::widthOfAll(std::size_t needs) const {
    std::int64_t width = 0;
    for (const Column& column : columns_) width += needs > 0 ? column.needs[needs - 1] : 0;
    return width;
}

// Free room goes between the columns. Where there isn't enough for all needs, the first that lacks some has
// them in part.
void ColumnGuidelineBuilder::setColumnWidths(LONG usableWidth) {
    const std::size_t all = ColumnNeeds().size();
    const auto count = static_cast<std::int64_t>(columns_.size());
    const auto gapBeside = [&](std::size_t needs) { return (usableWidth - widthOfAll(needs)) / count; };
    // Long texts go on in another line before figures come close to each other.
    gap_ = static_cast<LONG>(gapBeside(all) >= usualGap
                                 ? std::min<std::int64_t>(gapBeside(all), largestGap)
                                 : std::clamp<std::int64_t>(gapBeside(all - 1), smallestGap, usualGap));
    const std::int64_t room = usableWidth - count * gap_;
    std::size_t met = 0;
    // Without any room for the columns, they run over the page.
    while (met < all && (room <= 0 || widthOfAll(met + 1) <= room)) ++met;
    const std::int64_t free = room - widthOfAll(met);
    const std::int64_t missing = met < all ? widthOfAll(met + 1) - widthOfAll(met) : 0;
    for (Column& column : columns_) {
        column.width = met > 0 ? column.needs[met - 1] : 0;
        if (missing > 0)
            column.width += static_cast<LONG>((column.needs[met] - column.width) * free / missing);
    }
}

// A subreport below the values, for instance: columns in the middle of the page would leave it behind.
bool ColumnGuidelineBuilder::hasFixedObjects() const {
    const RDSection* const section = reference_->getSection();
    return std::ranges::any_of(section->objects(), [&](const auto& object) {
        return isFixed(*object) &&
               std::ranges::find(elements_, object.get(), &LayoutElement::object) == elements_.end();
    });
}

void ColumnGuidelineBuilder::placeColumns(LONG usableWidth, ColumnAlignment alignment) {
    std::int64_t width = gap_ * (std::ssize(columns_) - 1);
    for (const Column& column : columns_) width += column.width;
    const std::int64_t free = usableWidth - width;
    std::int64_t x = alignment == ColumnAlignment::left    ? 0
                     : alignment == ColumnAlignment::right ? free
                                                           : free / 2;
    if (usableWidth > widePage) x = smallestGap;
    if (alignment == ColumnAlignment::usual && hasFixedObjects()) x = 0;
    x = std::max<std::int64_t>(x, isTable_ ? gap_ / 2 : smallestOffset);
    for (Column& column : columns_) {
        column.x = static_cast<LONG>(std::min<std::int64_t>(x, longestLength));
        x += column.width + gap_;
    }
}

void ColumnGuidelineBuilder::alignSingleObjects(RDSection* section, ColumnAlignment alignment) const {
    if (!section || !section->verticalRuler()) return;
    const LONG left = columns_.front().x;
    const LONG width = columns_.back().x + columns_.back().width - left;
    for (const auto& guideline : section->verticalRuler()->guidelines()) {
        const std::vector<RDReportObject*> objects = attachedObjects(*guideline);
        if (objects.size() != 1 || objects.front()->isTextObject()) continue;
        RDReportObject& object = *objects.front();
        const LONG free = std::max<LONG>(width - object.getWidth(), 0);
        const LONG offset = alignment == ColumnAlignment::centred ? free / 2
                            : alignment == ColumnAlignment::right ? free
                                                                  : 0;
        // A title may be wider than the columns, but not than the page.
        const LONG room = shownWidthOf(*section) - (object.getBorderRect().right - object.getPosition().x);
        object.setLeft(std::clamp<LONG>(room, 0, left + offset));
        object.makeRoomForBorder();
    }
}

// Where vertical lines stand between the columns, words would cross them.
bool ColumnGuidelineBuilder::isFreeLabel(const LayoutElement& element) const {
    if (element.guideline == reference_ || !isLabel(*element.object)) return false;
    if (!isTable_) return true;
    const RDSection& section = *element.object->getSection();
    if (section.code().kind == AreaPairKind::page)
        return element.guideline->position() < getTextGuideline(section)->position();
    return section.code().kind != AreaPairKind::details &&
           StylePass(report_).style == QVReportFormatStyle::dropTable;
}

bool ColumnGuidelineBuilder::reachesOver(const LayoutElement& element, const Column& column) const {
    const Column* const next = &column + 1;
    return isFreeLabel(element) && next != columns_.data() + columns_.size() &&
           !next->guidelines.contains(element.guideline);
}

// Nobody knows how long a group's name will be. What covers it already leaves it its usual room.
LONG ColumnGuidelineBuilder::widthOfLabel(const LayoutElement& element, const Column& column,
                                          LONG left) const {
    const LONG leastRight = left + std::min(element.object->getWidth(), usualName);
    LONG right = columns_.back().x + columns_.back().width;
    const RECT rect = element.object->getRect();
    for (const auto& other : element.object->getSection()->objects()) {
        const RECT found = other->getRect();
        if (isFixed(*other) && shareLine(rect, found) && found.left > column.x)
            right = std::min(right, std::max(found.left - usualGap, leastRight));
    }
    for (const Column* next = &column + 1; next != columns_.data() + columns_.size(); ++next) {
        if (!next->guidelines.contains(element.guideline)) continue;
        right = std::min(right, next->x - usualGap);
        break;
    }
    const LONG room = std::max(right - left, std::min(column.width, usualGap));
    if (!element.object->isTextObject()) return room;
    return std::max(column.width, std::min(widthOfAllWords(*element.object), room));
}

// Names of inner groups that begin with the first column stand a little further in. Less than half a step is
// room for their border.
LONG ColumnGuidelineBuilder::indentOf(const RDReportObject& object, const Column& column) const {
    if (!isIn(AreaPairKind::group, object) || object.isTextObject()) return 0;
    const LONG steps = (object.getPosition().x - column.left + indentOfGroup / 2) / indentOfGroup;
    return std::clamp<LONG>(steps, 0, object.getSection()->code().groupNumber) * indentOfGroup;
}

// The values of the records decide or, where these aren't shown, those of the groups.
bool ColumnGuidelineBuilder::hasValuesAtRight(const Column& column) const {
    const auto rankOf = [&](const LayoutElement* element) {
        if (element->kind != LayoutElement::Kind::object) return 0;
        return 2 * isIn(AreaPairKind::details, *element->object) + (element->guideline == reference_);
    };
    const auto values = std::ranges::max_element(column.members, {}, rankOf);
    return rankOf(*values) > 0 && standsRight(*(*values)->object);
}

void ColumnGuidelineBuilder::placeObject(const LayoutElement& element, const Column& column) const {
    RDReportObject& object = *element.object;
    if (!hasBaseline(object)) return object.setLeft(column.x);
    if (object.isTextObject() && standsLeft(object) && isLineOfHeadings(*element.guideline) &&
        hasValuesAtRight(column))
        static_cast<RDTextObject&>(object).setHorAlignment(QVAlignment::right);
    const bool isFree = isFreeLabel(element);
    const LONG indent = isFree ? indentOf(object, column) : 0;
    object.setWidth(isFree ? widthOfLabel(element, column, column.x + indent) : column.width);
    object.setLeft(column.x + indent);
}

void ColumnGuidelineBuilder::placeEnd(const LayoutElement& element, const Column& column) const {
    auto& drawing = static_cast<RDDrawingObject&>(*element.object);
    const LONG distance = isTable_ ? gap_ / 2 : gapToLine;
    const bool isRight = element.centre >= column.centre;
    const LONG x = isRight ? column.x + column.width + distance : column.x - distance;
    const bool isVerticalLine = drawing.isLineObject() && !static_cast<RDLineObject&>(drawing).isHorizontal();
    if (element.kind == LayoutElement::Kind::start || isVerticalLine) drawing.setLeft(x);
    if (element.kind == LayoutElement::Kind::end || isVerticalLine) {
        drawing.setEndPoint({x, drawing.endPoint().y});
    }
    drawing.setWidth(drawing.endPoint().x - drawing.getPosition().x);
}

void ColumnGuidelineBuilder::applyColumns() const {
    for (const Column& column : columns_) {
        for (const LayoutElement* element : column.members) {
            if (element->kind == LayoutElement::Kind::object) {
                placeObject(*element, column);
            } else {
                placeEnd(*element, column);
            }
        }
    }
    // Words that lack room go on in another line.
    for (const LayoutElement& element : elements_) {
        RDReportObject& object = *element.object;
        if (element.kind != LayoutElement::Kind::object || !showsWords(object)) continue;
        const bool hasFields =
            object.isTextObject() && !static_cast<const RDTextObject&>(object).isPlainText();
        if (hasFields || object.getWidth() < widthOfAllWords(object)) letWordsGrow(object);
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
