#include "format/objects/formatted_object.h"

#include <algorithm>
#include <cassert>

#include "fields/definitions/formula_field_base.h"
#include "format/objects/field_plan.h"
#include "format/sections/formatted_section.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/report_object.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

constexpr ErrorNumber formatsNotEvaluated{29812};

bool showsAnything(const RDAdornmentTypeInstance& border) {
    return border.leftLineStyle != QVLineStyle::none || border.rightLineStyle != QVLineStyle::none ||
           border.topLineStyle != QVLineStyle::none || border.bottomLineStyle != QVLineStyle::none ||
           border.dropShadow || border.backColor != RDAdornmentOptions::noBackColor;
}

}  // namespace

PFFormattedReportObject::~PFFormattedReportObject() = default;

RecordCursor* PFFormattedReportObject::getRecordCursor() const {
    RecordCursor* cursor = nullptr;
    return section_ && !section_->makeRecordCursor(cursor) ? cursor : nullptr;
}

// --- Formatting

ErrorNumber PFFormattedReportObject::evaluateFormats(RecordCursor& cursor, const EvaluationContext& context) {
    if (formats_.object) return errors::none;
    ErrorNumber error = object_->getObjectFormat().evaluateConditions(&cursor, context, formats_.object);
    if (!error) error = object_->getBorderFormat().evaluate(&cursor, context, formats_.border);
    if (error) return setError(formatsNotEvaluated, error);
    formats_.hasBorder = showsAnything(borderFormat());
    return errors::none;
}

bool PFFormattedReportObject::isSeen(const RecordCursor& cursor) const {
    return isVisible() && (formats_.hasBorder || (!isBlank() && hasValues(cursor)));
}

void PFFormattedReportObject::keepFormats(FieldPlan& kept) const {
    kept.isFound = true;
    kept.formats = formats_;
}

void PFFormattedReportObject::takeFormats(const FieldPlan& kept) {
    formats_ = kept.formats;
}

void PFFormattedReportObject::setDesignedBounds(const FormatArguments& arguments) {
    assert(formats_.object);
    if (arguments.cellBounds) {
        bounds_ = *arguments.cellBounds;
        return;
    }
    isSplitAtTop_ = arguments.state != nullptr;
    consumed_ = isSplitAtTop_ ? arguments.state->offset() : 0;
    const bool isPlanned = arguments.plan && arguments.plan->isFound;
    const RECT designed = isPlanned ? arguments.plan->bounds : object_->getRect();
    const LONG top = designed.top - arguments.sliceOffset;
    bounds_ = {designed.left, top, designed.right, top + std::max<LONG>(designed.height() - consumed_, 0)};
    if (isSplitAtTop_) setPosition({designed.left, getTopBorderInset()});
}

void PFFormattedReportObject::endAtMargin(const FormatArguments& arguments) noexcept {
    const LONG hidden = bounds_.right - arguments.rightLimit;
    if (hidden > 0 && hidden < bounds_.width() && !arguments.cellBounds) bounds_.right -= hidden;
}

void PFFormattedReportObject::becomePieceOf(const PFFormattedReportObject& first) noexcept {
    section_ = first.section_;
    formats_ = first.formats_;
    isSplitAtTop_ = first.isSplitAtTop_;
    isSplitAtBottom_ = first.isSplitAtBottom_;
}

LONG PFFormattedReportObject::roomAbove(LONG bottomLimit) const {
    return bottomLimit - bounds_.top - (objectFormat().openAtPageBreak ? 0 : getBottomBorderInset());
}

void PFFormattedReportObject::continueWith(std::unique_ptr<PFFormattedReportObjectState> state) noexcept {
    continuation_ = std::move(state);
    isSplitAtBottom_ = true;
}

bool PFFormattedReportObject::splitAt(const FormatArguments& arguments) {
    const LONG room = std::min(roomAbove(arguments.bottomLimit), bounds_.height());
    if (room <= 0) return false;
    setHeight(room);
    continueWith(std::make_unique<PFFormattedReportObjectState>(*object_, consumed_ + room));
    return true;
}

bool PFFormattedReportObject::splitFrameAt(const FormatArguments& arguments) {
    const LONG room = std::min(roomAbove(arguments.bottomLimit), bounds_.height());
    if (formats_.hasBorder || room <= 0) return PFFormattedReportObject::splitAt(arguments);
    setHeight(room);
    return true;
}

// --- Geometry

void PFFormattedReportObject::setPosition(POINT position) noexcept {
    bounds_ = {position.x, position.y, position.x + bounds_.width(), position.y + bounds_.height()};
}

void PFFormattedReportObject::setSize(SIZE size) noexcept {
    bounds_.right = bounds_.left + size.cx;
    setHeight(size.cy);
}

RECT PFFormattedReportObject::getBorderRect() const {
    if (!formats_.hasBorder) return bounds_;
    RECT rect = borderFormat().getAdornedRect(bounds_);
    if (objectFormat().openAtPageBreak) {
        if (isSplitAtTop_) rect.top = bounds_.top;
        if (isSplitAtBottom_) rect.bottom = bounds_.bottom;
    }
    return rect;
}

RECT PFFormattedReportObject::getContentRect(POINT origin) const {
    const RECT& insets = object_->insets();
    return {origin.x + bounds_.left + insets.left, origin.y + bounds_.top + insets.top,
            origin.x + bounds_.right - insets.right, origin.y + bounds_.bottom - insets.bottom};
}

bool PFFormattedReportObject::containsPoint(POINT point) const {
    const RECT rect = getBorderRect();
    return point.x >= rect.left && point.x < rect.right && point.y >= rect.top && point.y < rect.bottom;
}

// --- Drawing

void PFFormattedReportObject::drawAt(CZDrawContext& context, POINT origin) const {
    if (!isVisible()) return;
    if (formats_.hasBorder) drawBorder(context, origin);
    drawContent(context, origin);
    if (!objectFormat().hyperlinkText.empty() && isLeafObject() && !isBlank())
        context.addLink(getContentRect(origin), getResolvedLinkText());
}

void PFFormattedReportObject::drawBorder(CZDrawContext& context, POINT origin) const {
    const RECT rect{origin.x + bounds_.left, origin.y + bounds_.top, origin.x + bounds_.right,
                    origin.y + bounds_.bottom};
    if (!objectFormat().openAtPageBreak || !(isSplitAtTop_ || isSplitAtBottom_)) {
        return borderFormat().draw(rect, context);
    }
    RDAdornmentTypeInstance opened(borderFormat());
    if (isSplitAtTop_) opened.topLineStyle = QVLineStyle::open;
    if (isSplitAtBottom_) opened.bottomLineStyle = QVLineStyle::open;
    opened.draw(rect, context);
}

}  // namespace varnock
