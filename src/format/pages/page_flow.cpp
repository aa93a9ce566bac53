#include "format/pages/page_flow.h"

#include <algorithm>

#include "foundation/drawing/screen_units.h"
#include "model/document/report_document.h"
#include "model/objects/lengths.h"

namespace varnock {

namespace {

constexpr std::size_t firstGroupFlowLevel = 2;

LONG halfScreenPixel() {
    static const LONG twips = pixelsToTwipsHeight(1) / 2;
    return twips;
}

}  // namespace

PageFlow::PageFlow(SIZE body, WORD levelCount, ReportKind kind, const DetailColumnLayout& columns)
    : body_(body),
      hasColumns_(kind != ReportKind::columnar),
      isLabels_(kind == ReportKind::label),
      goesAcross_(columns.direction == ColumnDirection::acrossThenDown),
      cell_{columns.detailWidth != 0 ? boundedLength(columns.detailWidth) : body.cx,
            boundedLength(columns.detailHeight)},
      gap_{std::clamp(columns.horizontalGap, -maxLength, maxLength), boundedLength(columns.verticalGap)},
      leastRoom_(halfScreenPixel()),
      firstColumnLevel_(!isLabels_ && columns.groupsFormatted ? firstGroupFlowLevel : levelCount - 1u),
      levelBottoms_(levelCount) {}

bool PageFlow::hasSoundColumns() const noexcept {
    return !hasColumns_ || (cell_.cx + gap_.cx > 0 && (!isLabels_ || cell_.cy > 0));
}

POINT PageFlow::getPosition(const SectionPlace& place) const noexcept {
    if (place.isPageFooter && place.opensArea) return {0, body_.cy};
    POINT position = position_;
    if (!place.isInColumns) position = {0, std::max(position.y, place.isPageFooter ? 0 : rowBottom_)};
    if (place.opensArea && place.level > 0) {
        // An area begins below all earlier sections of its level. `position_` alone doesn't ensure this,
        // because it isn't moved down by underlays.
        position.y = std::max(position.y, levelBottoms_[std::min(place.level, outermostHidden_)]);
    } else if (!place.opensArea && place.underlays && !lastUnderlays_) {
        position.y = std::max(position.y, levelBottoms_[place.level]);
    }
    return position;
}

SIZE PageFlow::getRoom(const SectionPlace& place) const noexcept {
    const POINT position = getPosition(place);
    LONG bottom = body_.cy;
    if (isLabels_ && place.isInColumns) {
        bottom = (place.opensArea ? position.y : labelTop_) + cell_.cy;
        if (bottom > body_.cy) bottom = 0;
    }
    const LONG height = bottom - position.y;
    return {place.isInColumns ? cell_.cx : body_.cx, height < leastRoom_ ? 0 : height};
}

POINT PageFlow::add(const SectionPlace& place, LONG height) noexcept {
    const POINT position = getPosition(place);
    const LONG bottom = std::min(position.y + height, 4 * maxLength);
    for (std::size_t level = 0; level <= place.level; ++level) {
        levelBottoms_[level] = std::max(levelBottoms_[level], bottom);
    }
    position_ = {position.x, place.underlays ? position.y : bottom};
    if (place.isInColumns) {
        if (place.opensArea) labelTop_ = position.y;
        rowBottom_ = std::max(rowBottom_, bottom);
    } else {
        rowTop_ = rowBottom_ = position_.y;
    }
    outermostHidden_ = 0xFFFF;
    lastUnderlays_ = place.underlays;
    return position;
}

void PageFlow::noteHiddenArea(WORD level) noexcept {
    if (!hasColumns_) outermostHidden_ = std::min(outermostHidden_, level);
}

void PageFlow::advance(LONG height) noexcept {
    const bool opensRow = rowTop_ == position_.y && position_.x == 0;
    position_.y = std::max(position_.y, std::min(position_.y + boundedLength(height), body_.cy));
    rowBottom_ = std::max(rowBottom_, position_.y);
    if (opensRow) rowTop_ = position_.y;
}

void PageFlow::goBack(LONG top, LONG lowest) noexcept {
    position_.y = top;
    rowTop_ = std::min(rowTop_, top);
    rowBottom_ = position_.x == 0 ? top : std::max(lowest, top);
    for (LONG& bottom : levelBottoms_) bottom = std::min(bottom, lowest);
}

// --- Columns and labels

bool PageFlow::fitsAnotherColumn() const noexcept {
    return position_.x + gap_.cx + 2 * cell_.cx <= body_.cx;
}

bool PageFlow::canStartColumn() const noexcept {
    return hasColumns_ && !isLabels_ && fitsAnotherColumn();
}

void PageFlow::forgetUnderlays() noexcept {
    for (std::size_t level = firstColumnLevel_; level < levelBottoms_.size(); ++level) {
        levelBottoms_[level] = position_.y;
    }
}

void PageFlow::startNextColumn() noexcept {
    position_ = {position_.x + cell_.cx + gap_.cx, rowTop_};
    forgetUnderlays();
}

void PageFlow::startNextRow() noexcept {
    rowTop_ = rowBottom_;
    position_ = {0, rowTop_};
    forgetUnderlays();
}

void PageFlow::placeCell() noexcept {
    const LONG bottom = isLabels_ ? labelTop_ + cell_.cy : position_.y;
    position_.y = std::min(bottom + gap_.cy, body_.cy);
    rowBottom_ = std::max(rowBottom_, position_.y);
    if (goesAcross_) {
        if (fitsAnotherColumn())
            startNextColumn();
        else
            startNextRow();
    } else if (isLabels_ && position_.y + cell_.cy > body_.cy && fitsAnotherColumn()) {
        startNextColumn();
    }
}

}  // namespace varnock
