#include "model/styles/column_guidelines.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "model/areas/ruler.h"
#include "model/areas/shown_width.h"
#include "model/objects/drawing_object.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// In twips.
constexpr LONG minGap = 120;
constexpr LONG defaultNameWidth = 2600;
constexpr LONG maxGap = 960;
constexpr LONG widePage = 17280;

// Whether the object shows left-aligned words, which may be wider than their column.
bool isLabel(const RDReportObject& object) {
    return showsWords(object) && standsLeft(object);
}

// Returns the width to reserve for an object that isn't the last on its line in a column. For a text on one
// line, this is the width of its words, because the style may have made them bold.
LONG widthBeside(const RDReportObject& object) {
    const LONG width = object.getWidth();
    if (!object.isTextObject()) return std::min(width, needsOfValues(object).back());
    const LONG ofWords = widthOfAllWords(object);
    return width < ofWords / 5 * 4 ? width : ofWords;
}

// If `object` is a formula that shows text, returns the other object at the same place, or null. The formula
// may only compute something, or show its text instead of the other object.
const RDReportObject* findInSamePlace(const RDReportObject& object,
                                      const std::vector<RDReportObject*>& line) {
    const auto isFormula = [](const RDReportObject& one) {
        const RDFieldDefinition* const field = one.isFieldObject() ? one.getFieldDefinition() : nullptr;
        return field && field->getKind() == FieldKind::formula && showsWords(one);
    };
    if (!isFormula(object)) return nullptr;
    const auto found = std::ranges::find_if(line, [&](const RDReportObject* other) {
        return !isFormula(*other) && other->getPosition().x == object.getPosition().x;
    });
    return found == line.end() ? nullptr : *found;
}

// Returns the width that all columns together may have. Leaves room for the indents of hierarchical groups.
LONG usableWidthOf(const RDReportDefinition& report, const RDSection& details) {
    constexpr std::int64_t defaultDepth = 6;
    const LONG width = shownWidthOf(details) - minGap;
    std::int64_t indents = 0;
    for (const RDGroupAreaPair* group : report.groups()) {
        if (group->isHierarchical()) indents += defaultDepth * std::max<LONG>(group->groupIndent, 0);
    }
    return static_cast<LONG>(std::max<std::int64_t>(width - indents, width / 2));
}

}  // namespace

bool ColumnGuidelineBuilder::build(ColumnAlignment header, ColumnAlignment footer, ColumnAlignment columns) {
    collect();
    const RDSection* details = lastSection(report_.getDetailArea()->headerArea());
    if (!records_ || !details) return false;
    makeColumns();
    if (widthOfAll(ColumnNeeds().size()) == 0) return false;
    matchHeadings();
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

void ColumnGuidelineBuilder::collect() {
    std::tuple<bool, bool, LONG, std::size_t> highest;
    for (const RDSection* section : report_.sections()) {
        const SectionCode& code = section->code();
        const bool isReportHeader = code.kind == AreaPairKind::report && code.isHeader;
        if (isReportHeader || !section->verticalRuler()) continue;
        const auto standsAtLeft = [](const auto& object) {
            return isFixed(*object) && object->getPosition().x < minGap;
        };
        const bool isAround = code.kind == AreaPairKind::group || code.kind == AreaPairKind::report;
        mustBeginAtLeft_ =
            mustBeginAtLeft_ || (isAround && std::ranges::any_of(section->objects(), standsAtLeft));
        for (const auto& guideline : section->verticalRuler()->guidelines()) {
            const std::vector<RDReportObject*> objects = attachedObjects(*guideline);
            if (objects.empty()) continue;
            if (code.kind == AreaPairKind::page && objects.size() == 1 && !objects.front()->isTextObject())
                continue;
            // Ranks the areas from which columns can be made: first the details, then the innermost group
            // that has several objects on a line. Outer groups only have words and totals around these
            // columns.
            const std::tuple rank(code.kind == AreaPairKind::details, objects.size() > 1,
                                  LONG{code.groupNumber}, objects.size());
            if (code.kind != AreaPairKind::page && code.kind != AreaPairKind::report && rank > highest) {
                highest = rank;
                records_ = section->area();
            }
            for (RDReportObject* object : objects) {
                // Looks for another object at the same place only in details, because elsewhere styles may
                // place words over other objects.
                const RDReportObject* const other =
                    code.kind == AreaPairKind::details ? findInSamePlace(*object, objects) : nullptr;
                if (other) {
                    followers_.emplace_back(object, other);
                    continue;
                }
                elements_.push_back(
                    {LayoutElement::Kind::object, object, guideline.get(), object->getRect()});
            }
        }
    }
    if (!records_) return;
    for (const auto& section : records_->sections()) {
        for (const auto& object : section->objects()) {
            const RDHorizontalGuideline* const beside =
                guidelinesOf(*section).findNext(object->getPosition().y);
            if (isFixed(*object))
                elements_.push_back({LayoutElement::Kind::object, object.get(), beside, object->getRect()});
        }
    }
    for (const LayoutElement& element : elements_) {
        const bool isNew = std::ranges::find(lines_, element.guideline) == lines_.end();
        if (isNew && isOfRecords(element)) lines_.push_back(element.guideline);
    }
    std::vector<RDReportObject*> drawings;
    report_.collectLines(drawings);
    report_.collectBoxes(drawings);
    for (RDReportObject* drawing : drawings) {
        isTable_ = isTable_ || drawing->isBoxObject();
        const LONG start = drawing->getPosition().x,
                   end = static_cast<RDDrawingObject&>(*drawing).endPoint().x;
        elements_.push_back({LayoutElement::Kind::start, drawing, nullptr, {start, 0, start, 0}});
        elements_.push_back({LayoutElement::Kind::end, drawing, nullptr, {end, 0, end, 0}});
    }
    isTable_ = isTable_ || StylePass(report_).isTable();
}

bool ColumnGuidelineBuilder::isOfRecords(const LayoutElement& element) const {
    return element.kind == LayoutElement::Kind::object && element.object->getSection()->area() == records_;
}

ColumnGuidelineBuilder::Column* ColumnGuidelineBuilder::columnOf(const LayoutElement& value) {
    const auto holds = [&](const Column& column) {
        return std::ranges::find(column.members, &value) != column.members.end();
    };
    const auto found = std::ranges::find_if(columns_, holds);
    return found == columns_.end() ? nullptr : &*found;
}

// Makes a column of each object on the fullest line, then of each object on other lines that isn't above or
// below an existing column.
void ColumnGuidelineBuilder::makeColumns() {
    std::vector<const RDHorizontalGuideline*> byFullness = lines_;
    std::ranges::stable_sort(byFullness, std::greater<>(), countOf);
    for (const RDHorizontalGuideline* line : byFullness) {
        // Compares only with columns from earlier lines, because objects on one line may overlap.
        const std::vector<Column> before = columns_;
        for (LayoutElement& element : elements_) {
            const auto isAboveOrBelow = [&](const Column& column) {
                return shareColumn(column.before, element.before);
            };
            if (element.guideline != line || !isOfRecords(element)) continue;
            element.makesColumn = std::ranges::none_of(before, isAboveOrBelow);
            if (element.makesColumn)
                columns_.push_back({element.before, needsOfValues(*element.object), {&element}});
        }
    }
    std::ranges::stable_sort(columns_, {}, leftOf);
}

// Assigns headings, totals and names of groups to the column of their values, unless another object is in
// between. Assigns all other elements to the column where they begin.
void ColumnGuidelineBuilder::assignElements() {
    std::vector<LayoutElement*> others;
    for (LayoutElement& element : elements_) {
        if (!element.makesColumn) others.push_back(&element);
    }
    // Sorts the elements from right to left. Those in the records come first, because the others refer to
    // them.
    std::ranges::stable_sort(others, std::greater<>(), [&](const LayoutElement* element) {
        return std::pair(isOfRecords(*element), element->before.left);
    });
    for (LayoutElement* element : others)
        if (element->guideline) element->values = findValues(*element);
    const auto columnFor = [&](const LayoutElement& element) {
        Column* const own = element.values ? columnOf(*element.values) : nullptr;
        return own ? own : findAt(element);
    };
    // For each line, the column and the values of the element visited last, which is the right neighbour of
    // the current one.
    std::map<const RDHorizontalGuideline*, std::pair<Column*, const LayoutElement*>> behind;
    for (LayoutElement* element : others) {
        Column* place = findAt(*element);
        if (element->guideline) {
            auto& [next, values] =
                behind.try_emplace(element->guideline, &columns_.back(), nullptr).first->second;
            Column* const own = element->values ? columnOf(*element->values) : nullptr;
            // Whether `other` is between this element and the column of its values. Ignores elements that
            // will move to the column of their own values.
            const auto standsBetween = [&](const LayoutElement* other) {
                return other->guideline == element->guideline && other->before.left < element->before.left &&
                       findAt(*other) > own && columnFor(*other) > own;
            };
            // Whether this element's values are to the left of its right neighbour's values. Several headings
            // may share one subreport.
            const auto isInOrder = [&] {
                return own <= next && (!values || element->values->before.left < values->before.left ||
                                       (element->values == values && isFixed(*values->object)));
            };
            if (!own || !isInOrder() || std::ranges::any_of(others, standsBetween)) element->values = nullptr;
            place = next = element->values ? own : std::min(place, next);
            values = element->values;
        }
        place->members.push_back(element);
    }
    for (Column& column : columns_)
        std::ranges::stable_sort(column.members, {},
                                 [](const LayoutElement* member) { return member->before.left; });
}

// Returns the column where the element begins. An element in the records may begin a little before its
// column, so it gets the first column that it mostly overlaps, if any. For an end of a line or box, returns
// the column with the nearest edge.
ColumnGuidelineBuilder::Column* ColumnGuidelineBuilder::findAt(const LayoutElement& element) {
    const RECT& rect = element.before;
    if (element.kind != LayoutElement::Kind::object) {
        const auto distance = [&](const Column& column) {
            const bool isStart = element.kind == LayoutElement::Kind::start;
            return std::abs((isStart ? column.before.left : column.before.right) - rect.left);
        };
        return &*std::ranges::min_element(columns_, {}, distance);
    }
    // Whether the element and the column overlap by at least half the width of the narrower one.
    const auto isMostlyUnder = [&](const Column& column) {
        const LONG shared =
            std::min(column.before.right, rect.right) - std::max(column.before.left, rect.left);
        return shared >= std::min(column.before.width(), rect.width()) / 2;
    };
    const auto under = isOfRecords(element) ? std::ranges::find_if(columns_, isMostlyUnder) : columns_.end();
    if (under != columns_.end()) return &*under;
    const auto next = std::ranges::upper_bound(columns_, rect.left + minOffset, {}, leftOf);
    return &*(next == columns_.begin() ? next : std::prev(next));
}

std::vector<const ColumnGuidelineBuilder::LayoutElement*> ColumnGuidelineBuilder::Column::membersOn(
    const RDHorizontalGuideline* line) const {
    std::vector<const LayoutElement*> found;
    std::ranges::copy_if(members, std::back_inserter(found),
                         [&](const LayoutElement* member) { return member->guideline == line; });
    return found;
}

LONG ColumnGuidelineBuilder::startOf(const LayoutElement& element, const Column& column) const {
    if (isAboveSubreport(element)) return element.before.left - element.values->before.left;
    LONG width = 0;
    for (const LayoutElement* other : column.membersOn(element.guideline)) {
        if (other == &element) break;
        const LONG border = other->object->getBorderRect().right - other->object->getRect().right;
        width += widthBeside(*other->object) + border + minGap;
    }
    return width;
}

void ColumnGuidelineBuilder::measureMembers() {
    for (Column& column : std::views::reverse(columns_)) {
        for (const LayoutElement* element : column.members) {
            if (element->kind != LayoutElement::Kind::object || element->makesColumn) continue;
            // Aligns headings of numbers right, like the numbers, so that they don't extend over the next
            // column.
            if (element->object->isTextObject() && standsLeft(*element->object) && element->values &&
                standsRight(*element->values->object))
                static_cast<RDTextObject*>(element->object)->setHorAlignment(QVAlignment::right);
            mustBeginAtLeft_ = mustBeginAtLeft_ || isFixed(*element->object);
            const Column* const behind = findBehind(*element, column);
            // If a text beside the records' values extends over several columns, doesn't measure it: its
            // width may come from an earlier style, and would widen the column whenever a style is applied.
            const bool isText = isOfRecords(*element) && element->object->isTextObject();
            const bool isFree =
                !isFixed(*element->object) && (isText || behind == columns_.data() + columns_.size() ||
                                               behind->membersOn(element->guideline).empty());
            if (isFree && behind != &column + 1) continue;
            ColumnNeeds needs = showsWords(*element->object) ? needsOfWords(*element->object)
                                                             : needsOfValues(*element->object);
            // Subtracts the room that the element gets from further columns over which it extends.
            for (const Column* other = &column + 1; other < behind; ++other)
                for (std::size_t step = 0; step < needs.size(); ++step)
                    needs[step] = std::max(needs[step] - other->needs[step] - minGap, 0);
            const LONG start = startOf(*element, column), least = needs.front();
            // If a total is as wide as its values, its width may already include the room for a label before
            // it (`start`), which an earlier style has added. Doesn't add this room again.
            const bool hasRoom = showsSummaryField(*element->object) && element->values &&
                                 element->before.width() == element->values->before.width() &&
                                 needs.back() >= least + start;
            for (LONG& need : needs) need = hasRoom ? std::max(need, least + start) : need + start;
            increaseTo(column.needs, needs);
        }
    }
}

std::int64_t ColumnGuidelineBuilder::widthOfAll(std::size_t needs) const {
    std::int64_t width = 0;
    for (const Column& column : columns_) width += needs > 0 ? column.needs[needs - 1] : 0;
    return width;
}

// Sets the gap and the widths of the columns. Finds the largest entry of `ColumnNeeds` that fits for all
// columns. The remaining room goes to columns that need more, the narrowest first.
void ColumnGuidelineBuilder::setColumnWidths(LONG usableWidth) {
    const std::size_t all = ColumnNeeds().size();
    const auto count = static_cast<std::int64_t>(columns_.size());
    const auto gapBeside = [&](std::size_t needs) { return (usableWidth - widthOfAll(needs)) / count; };
    // Reduces the gap only if there isn't enough room even when long texts wrap.
    gap_ = static_cast<LONG>(gapBeside(all) >= defaultGap
                                 ? std::min<std::int64_t>(gapBeside(all), maxGap)
                                 : std::clamp<std::int64_t>(gapBeside(all - 1), minGap, defaultGap));
    const std::int64_t room = usableWidth - count * gap_;
    std::size_t met = 0;
    // If there is no room at all, gives all columns the largest widths, so that they extend beyond the page.
    while (met < all && (room <= 0 || widthOfAll(met + 1) <= room)) ++met;
    const auto widthOf = [&](const Column& column, LONG most) {
        // Doesn't use `std::clamp`, because `largest` can be below `least`: a text that extends over further
        // columns needs less here the more they get.
        const LONG least = met > 0 ? column.needs[met - 1] : 0;
        const LONG largest = column.needs[std::min(met, all - 1)];
        return std::min(std::max(most, least), largest);
    };
    const auto areNarrow = [&](LONG most) {
        std::int64_t width = 0;
        for (const Column& column : columns_) width += widthOf(column, most);
        return width <= room;
    };
    const LONG most = *std::ranges::partition_point(std::views::iota(1, maxLength), areNarrow) - 1;
    for (Column& column : columns_) column.width = widthOf(column, most);
}

void ColumnGuidelineBuilder::placeColumns(LONG usableWidth, ColumnAlignment alignment) {
    std::int64_t width = gap_ * (std::ssize(columns_) - 1);
    for (const Column& column : columns_) width += column.width;
    const std::int64_t free = usableWidth - width;
    std::int64_t x = alignment == ColumnAlignment::left    ? 0
                     : alignment == ColumnAlignment::right ? free
                                                           : free / 2;
    if (usableWidth > widePage) x = minGap;
    // Begins at the left instead of centring the columns if there is a subreport or cross-tab above or below
    // them: centring could move the subreport beyond the page, or the columns away from the cross-tab. Also
    // begins at the left if the columns leave hardly any room on the page.
    const bool areFull = free < gap_ + minGap;
    if (alignment == ColumnAlignment::standard && (mustBeginAtLeft_ || areFull)) x = 0;
    x = std::max<std::int64_t>(x, isTable_ ? gap_ / 2 : minOffset);
    for (const LayoutElement* member : columns_.front().members)
        x = std::max<std::int64_t>(x, member->object->withRoomForBorder({}).left);
    for (Column& column : columns_) {
        column.x = static_cast<LONG>(std::min<std::int64_t>(x, maxLength));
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
        const LONG free = width - object.getWidth();
        const LONG offset = alignment == ColumnAlignment::centred ? free / 2
                            : alignment == ColumnAlignment::right ? free
                                                                  : 0;
        // A title may be wider than the columns, but not than the page.
        const LONG room = shownWidthOf(*section) - (object.getBorderRect().right - object.getPosition().x);
        object.setLeft(std::max<LONG>(std::min(left + offset, room), 0));
        RDReportObjectFormat format(object.getObjectFormat());
        if (alignment != ColumnAlignment::right || format.horAlignment != QVAlignment::standard) continue;
        format.horAlignment = QVAlignment::right;
        object.setObjectFormat(format).ignore();
    }
}

bool ColumnGuidelineBuilder::isFreeLabel(const LayoutElement& element) {
    return !element.makesColumn && element.guideline && isLabel(*element.object);
}

// Whether the element is a total of values that no record shows. Such a total may be wider than its column.
bool ColumnGuidelineBuilder::isLoneTotal(const LayoutElement& element) {
    return !element.makesColumn && !element.values && showsSummaryField(*element.object);
}

// Subreports, left-aligned labels and totals without values extend over all columns that are free on their
// line. Labels in records extend only as far as before the layout.
const ColumnGuidelineBuilder::Column* ColumnGuidelineBuilder::findBehind(const LayoutElement& element,
                                                                         const Column& column) const {
    const Column *next = &column + 1, *const end = columns_.data() + columns_.size();
    // In tables, headings stay in their cells.
    if (isTable_ && isHeading(element)) return next;
    if (!isFixed(*element.object) && !isFreeLabel(element) && !isLoneTotal(element)) return next;
    const auto isUnder = [&](const Column& other) {
        return !isOfRecords(element) || isFixed(*element.object) || element.before.right > other.centre();
    };
    while (next != end && next->membersOn(element.guideline).empty() && isUnder(*next)) ++next;
    return next;
}

LONG ColumnGuidelineBuilder::endBefore(const Column* next) const {
    const bool isEnd = next == columns_.data() + columns_.size();
    return isEnd ? columns_.back().x + columns_.back().width : next->x - gap_;
}

// Returns the width of a label. The name of a group gets all free room, because its length is unknown, and at
// least its usual width, even if this overlaps a picture or chart.
LONG ColumnGuidelineBuilder::widthOfLabel(const LayoutElement& element, const Column& column, LONG left,
                                          LONG least) const {
    const LONG leastRight = left + std::min(element.object->getWidth(), defaultNameWidth);
    const Column* const next = findBehind(element, column);
    const bool isLast = next == columns_.data() + columns_.size();
    LONG right = endBefore(next);
    // Keeps labels in the records within the columns. Wider ones would also lengthen the lines below the
    // headings.
    if (isOfRecords(element)) return std::max(right - left, defaultGap);
    // Lets texts extend beyond the last column, up to the edge of the page.
    if (isLast && element.object->isTextObject()) right = shownWidthOf(*element.object->getSection());
    const RECT rect = element.object->getRect();
    for (const auto& other : element.object->getSection()->objects()) {
        const RECT found = other->getRect();
        if (isFixed(*other) && shareLine(rect, found) && found.left > column.x)
            right = std::min(right, std::max(found.left - defaultGap, leastRight));
    }
    const LONG room = std::max(right - left, defaultGap);
    if (!element.object->isTextObject()) return room;
    return std::min(std::max(widthOfAllWords(*element.object), least - left), room);
}

void ColumnGuidelineBuilder::placeObject(const LayoutElement& element, const Column& column) const {
    RDReportObject& object = *element.object;
    // Headings above the columns of a subreport move with it.
    if (isAboveSubreport(element)) {
        const RECT values = element.values->object->getRect();
        object.setLeft(values.left + startOf(element, column));
        const LONG end = std::max(column.x + column.width, values.right);
        const LONG room = std::max(end - object.getPosition().x, widthOfAllWords(object));
        return object.setWidth(std::min(object.getWidth(), room));
    }
    const auto line = column.membersOn(element.guideline);
    const auto place = std::ranges::find(line, &element);
    const bool isFree = isFreeLabel(element), isFirst = place == line.begin(),
               isLast = place + 1 == line.end();
    // Indents the names of inner groups.
    const SectionCode& section = object.getSection()->code();
    const bool isName = isFree && section.kind == AreaPairKind::group && object.isFieldObject();
    const LONG indent = isName && &column == &columns_.front() ? section.groupNumber * indentOfGroup : 0;
    LONG left = isFirst ? column.x + indent : place[-1]->object->getBorderRect().right + minGap;
    LONG right = isLast ? column.x + column.width : left + widthBeside(object);
    if (element.values && (isLast || place[1]->values)) {
        const RECT values = element.values->object->getRect();
        if (left <= values.left || values.right - left >= widthBeside(object)) {
            left = std::max(left, values.left);
            right = isHeading(element) ? values.right : std::min(values.right, right);
        }
    }
    if (isLast && isLoneTotal(element))
        right = std::max(right, std::min(left + object.getWidth(), endBefore(findBehind(element, column))));
    if (hasBaseline(object))
        object.setWidth(isFree && isLast ? widthOfLabel(element, column, left, right) : right - left);
    object.setLeft(left);
}

void ColumnGuidelineBuilder::placeEnd(const LayoutElement& element, const Column& column) const {
    auto& drawing = static_cast<RDDrawingObject&>(*element.object);
    const LONG distance = isTable_ ? gap_ / 2 : gapToLine;
    const bool isVerticalLine = drawing.isLineObject() && !static_cast<RDLineObject&>(drawing).isHorizontal();
    const bool isRight =
        isVerticalLine ? element.before.left >= column.centre() : element.kind == LayoutElement::Kind::end;
    const LONG x = isRight ? column.x + column.width + distance : column.x - distance;
    if (element.kind == LayoutElement::Kind::start || isVerticalLine) drawing.setLeft(x);
    if (element.kind == LayoutElement::Kind::end || isVerticalLine)
        drawing.setEndPoint({x, drawing.endPoint().y});
    drawing.setWidth(drawing.endPoint().x - drawing.getPosition().x);
}

void ColumnGuidelineBuilder::applyColumns() const {
    for (const bool areValues : {true, false}) {
        for (const Column& column : columns_) {
            for (const LayoutElement* element : column.members) {
                if (isOfRecords(*element) != areValues) continue;
                const bool isObject = element->kind == LayoutElement::Kind::object;
                if (isObject)
                    placeObject(*element, column);
                else
                    placeEnd(*element, column);
            }
        }
    }
    for (const auto& [object, other] : followers_) {
        object->setWidth(other->getWidth());
        object->setLeft(other->getPosition().x);
    }
    // Wraps words that lack room.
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
