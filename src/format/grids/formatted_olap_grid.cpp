#include "format/grids/formatted_olap_grid.h"

#include "records/instances/olap_instance.h"

namespace varnock {

PFFormattedOlapGridObject::PFFormattedOlapGridObject(RDOlapGridObject& grid) noexcept
    : PFFormattedGridObject(grid) {}

RDOlapGridObject& PFFormattedOlapGridObject::olapGrid() const noexcept {
    return static_cast<RDOlapGridObject&>(gridObject());
}

ErrorNumber PFFormattedOlapGridObject::fetchValueGrid(const FormatArguments& arguments,
                                                      CountedPtr<DSValueGrid>& values) const {
    return getOlapGrid(arguments.cursor, olapGrid(), values, arguments.environment.statusSink);
}

std::unique_ptr<PFFormattedGridObject> PFFormattedOlapGridObject::createPiece() const {
    return std::make_unique<PFFormattedOlapGridObject>(olapGrid());
}

ErrorNumber PFFormattedOlapGridObject::formatSectionHeading(const FormatArguments& arguments,
                                                            std::size_t firstLine) {
    heading_ = std::make_unique<PFFormattedSectionHeading>(olapGrid().getSectionHeading(), firstLine);
    heading_->setPageContent(getPageContent());
    return heading_->format({.cursor = arguments.cursor,
                             .environment = arguments.environment,
                             .bottomLimit = roomOnPage(arguments)});
}

ErrorNumber PFFormattedOlapGridObject::placeContent(const FormatArguments& arguments) {
    const RDOlapGridSectionHeadingObject& design = olapGrid().getSectionHeading();
    if (!design.isShown()) return PFFormattedGridObject::placeContent(arguments);
    const bool isAbove = design.place == OlapHeadingPlace::above;
    const std::size_t lineCount = design.lines().size();
    const GridProgress start = progressOf(arguments);

    GridProgress next = start;
    RECT labels{};
    if (start.labelLine < lineCount) {
        if (ErrorNumber error = formatSectionHeading(arguments, start.labelLine)) return error;
        if (heading_->needsNewPage()) {
            heading_.reset();
            return waitForNextPage(arguments);
        }
        next.labelLine = heading_->nextLine();
        labels = heading_->getBorderRect();
    }
    bodyOffset_ = isAbove ? POINT{0, labels.bottom} : olapGrid().getBodyOffset();

    const bool hasRows = !isEmpty() && start.row != GridProgress::afterRows;
    if (!hasRows) next.row = GridProgress::afterRows;
    bool showsRows = false;
    if (hasRows && (!isAbove || next.labelLine >= lineCount)) {
        if (ErrorNumber error = placeRows(arguments, next.row, showsRows)) return error;
    }
    if (!showsRows && !heading_) return waitForNextPage(arguments);
    if (showsRows && isAbove && next.row != GridProgress::afterRows) next.labelLine = 0;
    if (next.row != GridProgress::afterRows || next.labelLine < lineCount) continueAt(next, labels.bottom);

    setSize(isEmpty() ? SIZE{bodyOffset_.x + sizeOfEmptyGrid.cx, bodyOffset_.y + sizeOfEmptyGrid.cy}
                      : SIZE{});
    if (ErrorNumber error = showsRows ? placeColumns(arguments) : errors::none) return error;
    setSize({std::max(getBounds().width(), labels.right),
             std::min(std::max(getBounds().height(), labels.bottom), roomOnPage(arguments))});
    return errors::none;
}

// Searches the labels, then the fields and texts of the grid. They are numbered in this order.
bool PFFormattedOlapGridObject::findText(const TextSearch& search, LONG& position) const {
    const LONG labelCount = heading_ ? static_cast<LONG>(heading_->labels().size()) : 0;
    for (LONG number = position; number < labelCount; ++number) {
        if (!heading_->labels()[static_cast<std::size_t>(number)].text->showsText(search)) continue;
        position = number;
        return true;
    }
    LONG inGrid = std::max<LONG>(position - labelCount, 0);
    if (!PFFormattedGridObject::findText(search, inGrid)) return false;
    position = labelCount + inGrid;
    return true;
}

const PFFormattedReportObject* PFFormattedOlapGridObject::findObjectAt(POINT point) const {
    const PFFormattedReportObject* found =
        heading_ ? heading_->findObjectAt({point.x - getBounds().left, point.y - getBounds().top}) : nullptr;
    return found ? found : PFFormattedGridObject::findObjectAt(point);
}

std::vector<const PFFormattedReportObject*> PFFormattedOlapGridObject::collectObjectsOf(
    const RDReportObject& element) const {
    if (heading_) {
        if (&heading_->reportObject() == &element) return {heading_.get()};
        for (const auto& label : heading_->labels()) {
            if (&label.text->reportObject() == &element) return {label.text.get()};
        }
    }
    return PFFormattedGridObject::collectObjectsOf(element);
}

void PFFormattedOlapGridObject::drawContent(CZDrawContext& context, POINT origin) const {
    if (heading_) heading_->drawAt(context, {origin.x + getBounds().left, origin.y + getBounds().top});
    PFFormattedGridObject::drawContent(context, origin);
}

void PFFormattedOlapGridObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedGridObject::recordFormatUse(registry);
    if (heading_) heading_->recordFormatUse(registry);
}

ErrorNumber PFFormattedOlapGridObject::writePageRecord(FormatRegistry& registry) const {
    if (ErrorNumber error = PFFormattedGridObject::writePageRecord(registry); error || !heading_)
        return error;
    return heading_->writeRecords(registry, getPosition());
}

}  // namespace varnock
