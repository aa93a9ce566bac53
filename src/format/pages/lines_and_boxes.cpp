#include "format/pages/lines_and_boxes.h"

#include <algorithm>
#include <unordered_map>

#include "model/areas/section.h"
#include "model/objects/drawing_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

bool isHorizontalLine(const RDDrawingObject& object) {
    return object.isLineObject() && static_cast<const RDLineObject&>(object).isHorizontal();
}

// Whether the section is printed once per page, independently of records.
bool headsPage(const RDSection& section) {
    const AreaCode& code = section.code();
    return code.kind == AreaPairKind::page || (code.kind == AreaPairKind::report && code.isHeader);
}

LONG sliceBottom(const PFFormattedPageContent& section) {
    return section.sliceOffset() + section.sliceHeight();
}

LONG pageY(const PFFormattedPageContent& section, LONG designedY) {
    return designedY > sliceBottom(section)
               ? section.bottom()
               : section.position().y + std::max<LONG>(designedY - section.sliceOffset(), 0);
}

// Whether a line or box with the designed end `endY` reaches this slice of the section. False if it has
// already ended on an earlier page.
bool reachesInto(const PFFormattedPageContent& section, const RDDrawingObject& object, LONG endY) {
    return !section.isContinuation() || endY > section.sliceOffset() || object.extendToBottomOfSection;
}

// Returns the level as in `PFAreaWorkEntry::flowLevel`: 0 for page areas, 1 for report areas, then the groups
// and the details.
WORD flowLevelOf(const RDSection& section) {
    return section.code().kind == AreaPairKind::page ? 0 : static_cast<WORD>(section.getLevel() + 1);
}

void moveToSection(PFPageDrawingObject& drawing, const PFFormattedPageContent& section, LONG y) {
    drawing.start = {section.position().x + drawing.start.x, y};
    drawing.end.x += section.position().x;
}

}  // namespace

LinesAndBoxesWalker::Drawings LinesAndBoxesWalker::allBegun() {
    for (const auto& section : sections_) noteBegun(*section);
    return std::move(begun_);
}

void LinesAndBoxesWalker::noteBegun(const PFFormattedPageContent& section) {
    for (const PFPageDrawingObject& drawing : section.drawings()) {
        if (!drawing.hasFormatsOfFormulas()) continue;
        const auto known = std::ranges::find(begun_, drawing.object, &PFPageDrawingObject::object);
        (known != begun_.end() ? *known : begun_.emplace_back()) = drawing;
    }
}

ErrorNumber LinesAndBoxesWalker::walk(Drawings& lines, Drawings& boxes) {
    for (std::size_t index = 0; index < sections_.size(); ++index) {
        if (ErrorNumber error = walkSection(index)) return error;
    }
    closeAll(page_.traits.isSubreportPage ? page_.computeBottom() : page_.flow().body().cy);
    if (placed_.empty()) return errors::none;

    std::unordered_map<const RDReportObject*, std::size_t> order;
    page_.report().forEachObject([&](const RDReportObject& object) {
        if (object.isDrawingObject()) order.emplace(&object, order.size());
    });
    std::ranges::stable_sort(placed_, {},
                             [&](const PFPageDrawingObject& drawing) { return order[drawing.object]; });
    for (PFPageDrawingObject& drawing : placed_) {
        (drawing.object->isBoxObject() ? boxes : lines).push_back(std::move(drawing));
    }
    return errors::none;
}

ErrorNumber LinesAndBoxesWalker::walkSection(std::size_t index) {
    const PFFormattedPageContent& section = *sections_[index];
    if (!spanning_.empty()) {
        const bool isNewColumn = index > 0 && sections_[index - 1]->columnLeft_ != section.columnLeft_;
        if (isNewColumn) closeColumn(index);
        // `opensBody` stays true after repeated headers, because the lines and boxes of an inner group
        // continue only below the headers of outer groups.
        const bool opensBody = !headsPage(section.section()) && !hasMetBody_;
        hasMetBody_ |= opensBody && !section.isRepeated();
        const LONG order = page_.report().findSection(section.section());
        closeThoseLeft(index, order);
        if (ErrorNumber error = takeInContinuing(index, order, index == 0 || opensBody, isNewColumn))
            return error;
    }
    noteBegun(section);
    startInSection(index);
    endInSection(index);
    return errors::none;
}

void LinesAndBoxesWalker::closeAll(LONG y) {
    for (Open& open : open_) {
        open.drawing.end.y = std::max(y, open.drawing.start.y);
        open.drawing.isBottomClosed = false;
        placed_.push_back(std::move(open.drawing));
    }
    open_.clear();
}

void LinesAndBoxesWalker::closeColumn(std::size_t nextIndex) {
    std::vector<Open> ofPage;
    std::erase_if(open_, [&](Open& open) {
        if (!open.isInColumn) ofPage.push_back(std::move(open));
        return !open.isInColumn;
    });
    closeAll(sections_[nextIndex - 1]->bottom());
    open_ = std::move(ofPage);
}

// Returns the bottom of the previous section. For a drawing that spans the columns above, returns the bottom
// of the longest column.
LONG LinesAndBoxesWalker::bottomBefore(std::size_t index, const Open& open) const {
    LONG bottom = sections_[index - 1]->bottom();
    for (std::size_t at = index; !open.isInColumn && at-- > 0 && sections_[at]->isInColumns_;)
        bottom = std::max(bottom, sections_[at]->bottom());
    return bottom;
}

// Whether the drawing may end in this section or a later one. Further records and inner groups may come
// before the group footer in which it ends.
bool LinesAndBoxesWalker::mayStillEnd(const PFSpanningDrawing& span, const PFFormattedPageContent& section,
                                      LONG order) {
    if (order > span.startOrder) return order <= span.endOrder;
    const WORD endLevel = flowLevelOf(*span.object->endSection());
    return flowLevelOf(section.section()) > endLevel &&
           (section.hiddenLevels_ & PFFormattedPage::levelBit(endLevel)) == 0;
}

// Closes lines and boxes whose end section was hidden or is on a later page.
void LinesAndBoxesWalker::closeThoseLeft(std::size_t index, LONG order) {
    std::erase_if(open_, [&](Open& open) {
        if (index <= open.firstEndIndex || mayStillEnd(*open.span, *sections_[index], order)) return false;
        open.drawing.end.y = std::max(bottomBefore(index, open), open.drawing.start.y);
        open.drawing.isBottomClosed = !sections_[index]->isPageArea() || page_.isLastPage();
        placed_.push_back(open.drawing);
        return true;
    });
}

// Opens lines and boxes that began on an earlier page, in an earlier column or in a hidden section.
ErrorNumber LinesAndBoxesWalker::takeInContinuing(std::size_t index, LONG order, bool opensPage,
                                                  bool opensColumn) {
    const PFFormattedPageContent& section = *sections_[index];
    for (const PFSpanningDrawing& span : spanning_) {
        const WORD startLevel = flowLevelOf(*span.object->getSection());
        const bool beganHidden = (section.hiddenLevels_ & PFFormattedPage::levelBit(startLevel)) != 0;
        const bool mayGoOn = opensPage || (opensColumn && span.object->getSection()->isInColumnLayout());
        const bool beganEarlier = mayGoOn && startLevel != 0;
        if (order <= span.startOrder || order > span.endOrder || !(beganHidden || beganEarlier) ||
            isOpen(*span.object)) {
            continue;
        }
        if (order == span.endOrder && !reachesInto(section, *span.object, span.object->endPoint().y))
            continue;
        PFPageDrawingObject drawing;
        if (ErrorNumber error = PFPageDrawingObject::create(*span.object, nullptr, begun_, drawing))
            return error;
        drawing.isTopClosed = beganHidden;
        open(std::move(drawing), span, index, section.position().y);
    }
    return errors::none;
}

void LinesAndBoxesWalker::startInSection(std::size_t index) {
    const PFFormattedPageContent& section = *sections_[index];
    for (PFPageDrawingObject drawing : section.drawings()) {
        const RDDrawingObject& object = *drawing.object;
        if (section.isContinued() && drawing.start.y >= sliceBottom(section)) continue;
        drawing.isTopClosed = drawing.start.y >= section.sliceOffset();
        const auto span = std::ranges::find(spanning_, &object, &PFSpanningDrawing::object);
        if (span == spanning_.end()) {
            addWithinSection(std::move(drawing), index);
        } else if (!isOpen(object)) {
            const LONG y = pageY(section, drawing.start.y);
            open(std::move(drawing), *span, index, y);
        }
    }
}

void LinesAndBoxesWalker::addWithinSection(PFPageDrawingObject drawing, std::size_t index) {
    const PFFormattedPageContent& section = *sections_[index];
    const RDDrawingObject& object = *drawing.object;
    if (isHorizontalLine(object)) {
        if (object.extendToBottomOfSection ? section.isContinued() : !drawing.isTopClosed) return;
        drawing.end.y = object.extendToBottomOfSection ? section.bottom() : pageY(section, drawing.start.y);
        moveToSection(drawing, section, drawing.end.y);
    } else {
        if (!reachesInto(section, object, drawing.end.y)) return;
        moveToSection(drawing, section, pageY(section, drawing.start.y));
        endAt(drawing, drawing.end.y, index);
    }
    placed_.push_back(std::move(drawing));
}

void LinesAndBoxesWalker::open(PFPageDrawingObject drawing, const PFSpanningDrawing& span, std::size_t index,
                               LONG y) {
    std::size_t firstEndIndex = index;
    if (headsPage(*span.object->getSection())) {
        for (std::size_t later = index; later < sections_.size(); ++later) {
            // If the end section is in several columns, the drawing ends in the first of them.
            const bool isPassed = sections_[later]->isInColumns_ &&
                                  sections_[later]->columnLeft_ != sections_[index]->columnLeft_;
            if (!isPassed && &sections_[later]->section() == span.object->endSection()) firstEndIndex = later;
        }
    }
    const LONG endY = drawing.end.y;
    moveToSection(drawing, *sections_[index], y);
    open_.push_back(
        {std::move(drawing), &span, endY, firstEndIndex, span.object->getSection()->isInColumnLayout()});
}

void LinesAndBoxesWalker::endInSection(std::size_t index) {
    std::erase_if(open_, [&](Open& open) {
        if (index < open.firstEndIndex || open.drawing.object->endSection() != &sections_[index]->section()) {
            return false;
        }
        endAt(open.drawing, open.endY, index);
        placed_.push_back(open.drawing);
        return true;
    });
}

void LinesAndBoxesWalker::endAt(PFPageDrawingObject& drawing, LONG endY, std::size_t index) const {
    const PFFormattedPageContent& section = *sections_[index];
    const bool extends = drawing.object->extendToBottomOfSection;
    drawing.end.y = std::max(extends ? section.bottom() : pageY(section, endY), drawing.start.y);
    drawing.isBottomClosed = !section.isContinued() || (!extends && endY <= sliceBottom(section));
    drawing.hasNoBottom = drawing.object->isBoxObject() && drawing.end.y == section.bottom() &&
                          !drawing.border->isRounded() && isBottomCovered(drawing, index);
}

// Whether a line of the next section covers the bottom edge of the box. Two lines on top of each other would
// look like a thick one.
bool LinesAndBoxesWalker::isBottomCovered(const PFPageDrawingObject& box, std::size_t index) const {
    if (index + 1 == sections_.size()) return false;
    const PFFormattedPageContent& next = *sections_[index + 1];
    return next.position().y == box.end.y && !next.isContinuation() &&
           std::ranges::any_of(next.drawings(), [&](const PFPageDrawingObject& other) {
               return other.format->visible && other.start.y == 0 &&
                      other.border->topLineStyle != QVLineStyle::none &&
                      next.position().x + other.start.x <= box.start.x &&
                      next.position().x + other.end.x >= box.end.x &&
                      other.border->lineWidth >= box.border->lineWidth;
           });
}

bool LinesAndBoxesWalker::isOpen(const RDDrawingObject& object) const {
    return std::ranges::any_of(open_, [&](const Open& open) { return open.drawing.object == &object; });
}

}  // namespace varnock
