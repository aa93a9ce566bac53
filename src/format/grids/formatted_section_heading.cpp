#include "format/grids/formatted_section_heading.h"

#include "fields/definitions/formula_field_base.h"
#include "format/records/format_registry.h"
#include "records/instances/olap_instance.h"

namespace varnock {

namespace {

constexpr WORD labelsRecordTag = 85;
constexpr WORD labelsEndTag = 86;

}  // namespace

PFFormattedSectionHeading::PFFormattedSectionHeading(RDOlapGridSectionHeadingObject& heading,
                                                     std::size_t firstLine) noexcept
    : PFFormattedReportObject(heading), firstLine_(firstLine), nextLine_(firstLine) {}

RDOlapGridSectionHeadingObject& PFFormattedSectionHeading::design() const noexcept {
    return static_cast<RDOlapGridSectionHeadingObject&>(reportObject());
}

ErrorNumber PFFormattedSectionHeading::format(const FormatArguments& arguments) {
    if (ErrorNumber error = evaluateFormats(arguments.cursor, {})) return error;
    const POINT grid = design().getOwningGrid()->getPosition();
    setPosition({design().getPosition().x - grid.x, design().getPosition().y - grid.y});
    setSize(design().getSize());
    const LONG limit = arguments.bottomLimit - getBottomBorderInset();
    const LONG gap = design().margins.cy;

    LONG y = getBounds().top + gap;
    for (; nextLine_ < design().lines().size() && y <= limit; ++nextLine_) {
        const std::size_t before = labels_.size();
        LONG bottom = y;
        if (ErrorNumber error = formatLine(arguments, y, bottom)) return error;
        if (bottom > limit) {
            labels_.resize(before);
            break;
        }
        y = bottom + gap;
    }
    setHeight(std::max<LONG>(std::min(y, limit) - getBounds().top, 0));
    return errors::none;
}

ErrorNumber PFFormattedSectionHeading::formatLine(const FormatArguments& outer, LONG top, LONG& bottom) {
    RDOlapGridObject& grid = *asOlapGrid(design().getOwningGrid());
    const RDOlapGridSectionHeadingObject::Line& line = design().lines()[nextLine_];
    for (std::size_t index = 0; index < line.count; ++index) {
        const RDOlapGridSectionHeadingObject::Element& element = design().elements()[line.first + index];
        const RECT designed = element.text->getRect();
        const POINT corner{designed.left - grid.getPosition().x,
                           top + designed.top - element.text->getBorderRect().top};
        const RECT bounds{corner.x, corner.y, corner.x + designed.width(), corner.y + designed.height()};
        CString caption;
        if (ErrorNumber error = getOlapLabelText(outer.cursor, grid, element, caption)) return error;

        auto label = std::make_unique<PFFormattedTextObject>(*element.text, outer.cursor);
        if (caption != element.text->getText(true)) label->replaceText(caption);
        label->setPageContent(getPageContent());
        if (ErrorNumber error = label->format(
                {.cursor = outer.cursor, .environment = outer.environment, .cellBounds = &bounds}))
            return error;
        bottom = std::max(bottom, label->getBorderRect().bottom);
        labels_.push_back(
            {std::move(label), static_cast<WORD>(nextLine_ - firstLine_), static_cast<WORD>(index)});
    }
    return errors::none;
}

const PFFormattedReportObject* PFFormattedSectionHeading::findObjectAt(POINT point) const {
    if (!isVisible() || !containsPoint(point)) return nullptr;
    for (const Label& label : labels_) {
        if (label.text->containsPoint(point)) return label.text.get();
    }
    return this;
}

void PFFormattedSectionHeading::drawContent(CZDrawContext& context, POINT origin) const {
    for (const Label& label : labels_) label.text->drawAt(context, origin);
}

void PFFormattedSectionHeading::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedReportObject::recordFormatUse(registry);
    for (const Label& label : labels_) label.text->recordFormatUse(registry);
}

ErrorNumber PFFormattedSectionHeading::writeRecords(FormatRegistry& registry, POINT gridCorner) const {
    if (!isVisible()) return errors::none;
    PageRecord record(registry, labelsRecordTag, LengthWidth::four);
    writeCommonRecordPart(record, registry, gridCorner);
    writeLinkTexts(record);
    saveLinkRecord(record);
    if (ErrorNumber error = record.end()) return error;
    for (const auto& [text, line, index] : labels_) {
        if (ErrorNumber error = text->writeCellPageRecord(registry, {line, index, gridCorner})) return error;
    }
    return PageRecord(registry, labelsEndTag, LengthWidth::four).end();
}

}  // namespace varnock
