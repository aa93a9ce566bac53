#include "model/areas/section.h"

#include <algorithm>
#include <ranges>

#include "fields/definitions/field_collector.h"
#include "model/areas/ruler.h"
#include "model/objects/drawing_object.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDSection, RDNamedObjectWithProxy)
template <>
VARNOCK_STORED_CLASS_RECORD(RDReportHeaderSection, RDSection)
template <>
VARNOCK_STORED_CLASS_RECORD(RDReportFooterSection, RDSection)
template <>
VARNOCK_STORED_CLASS_RECORD(RDPageHeaderSection, RDSection)
template <>
VARNOCK_STORED_CLASS_RECORD(RDPageFooterSection, RDSection)
template <>
VARNOCK_STORED_CLASS_RECORD(RDDetailSection, RDSection)
template <>
VARNOCK_STORED_CLASS_RECORD(RDGroupHeaderSection, RDSection)
template <>
VARNOCK_STORED_CLASS_RECORD(RDGroupFooterSection, RDSection)

namespace {
    // In twips.
    constexpr LONG newPageOrReportHeight = 600;
    constexpr LONG newGroupOrDetailHeight = 220;

}  // namespace

RDSection::RDSection() : RDSection(nullptr, {}) {}

RDSection::RDSection(RDArea* area, const SectionCode& code)
    : code_(code),
      area_(area),
      options_(std::make_unique<RDSectionOptions>(code.kind, code.isHeader, true,
                                                  area && area->options().restrictFlag)) {
    const bool isPageOrReport = code.kind == AreaPairKind::page || code.kind == AreaPairKind::report;
    height_ = isPageOrReport ? newPageOrReportHeight : newGroupOrDetailHeight;
    // Gives the section a name, by which hosts find it.
    if (area) getName();
}

RDSection::~RDSection() {
    notifyDependants(hint::deleted);
    while (!endingDrawingObjects_.empty()) endingDrawingObjects_.back()->setEndSection(nullptr);
    ruler_.reset();
    objectsByLeft_.clear();
    // Removes each object from the list before deleting it.
    while (!objects_.empty()) {
        const std::unique_ptr<RDReportObject> last = std::move(objects_.back());
        objects_.pop_back();
    }
}

void RDSection::setPlace(RDArea& area, WORD index) {
    area_ = &area;
    code_ = {area.code(), index};
    options_->setPlace(code_.kind, code_.isHeader, true);
}

std::unique_ptr<RDSection> RDSection::createSibling(WORD index) const {
    RDAreaPair* pair = getAreaPair();
    return pair ? pair->createSection(code_.isHeader, index) : nullptr;
}

RDAreaPair* RDSection::getAreaPair() const {
    return area_ ? area_->areaPair() : nullptr;
}

RDReportDefinition* RDSection::getReportDefinition() const {
    return area_ ? area_->getReportDefinition() : nullptr;
}

OwnerDocument* RDSection::getDocument() const {
    return area_ ? area_->getDocument() : nullptr;
}

LONG RDSection::getLevel() const {
    if (code_.kind == AreaPairKind::group && area_) return getAreaPair()->getLevel();
    const RDReportDefinition* report = getReportDefinition();
    return code_.kind == AreaPairKind::details && report ? report->getGroupCount() + 1 : 0;
}

bool RDSection::isFreeDetailSection() const {
    return code_.kind == AreaPairKind::details && !options_->restrictFlag && !options_->areaRestrictFlag;
}

bool RDSection::isAtLevel(LONG scope, LONG level) const {
    if (!isReportOrGroupSection() || !area_) return false;
    const bool isSameLevel = level == getAreaPair()->getLevel();
    switch (scope) {
        case 0:
            return true;
        case 1:
            return isSameLevel || code_.groupNumber != getReportDefinition()->getGroupCount() - 1;
        case 2:
        case 3:
            return isSameLevel;
        default:
            return false;
    }
}

// --- Size

void RDSection::setHeight(LONG height) noexcept {
    if (state_ == State::formatting) {
        temporaryHeight_ = height;
    } else {
        height_ = height;
        ownHeight_.reset();
    }
}

void RDSection::growTo(LONG height) noexcept {
    const LONG own = ownHeight_.value_or(height_);
    setHeight(height);
    if (state_ != State::formatting) ownHeight_ = own;
}

void RDSection::giveHeightBack() noexcept {
    if (!ownHeight_ || state_ == State::formatting || height_ <= *ownHeight_) return;
    // Searches from the end, because usually one of the newest objects still reaches the bottom. This matters
    // when hosts change many objects one after another.
    const auto endsAtBottom = [&](const auto& object) {
        return !object->isDrawingObject() && object->getBorderRect().bottom >= height_;
    };
    if (std::ranges::none_of(objects_ | std::views::reverse, endsAtBottom))
        height_ = std::min(height_, std::max(*ownHeight_, getRequiredHeight(true)));
}

bool RDSection::isInColumnLayout() const {
    return area_ && area_->isInColumnLayout();
}

LONG RDSection::getWidth() const {
    const RDReportDefinition* report = getReportDefinition();
    if (!report) return 0;
    const LONG columnWidth = report->detailColumnLayout.detailWidth;
    if (columnWidth != 0 && isInColumnLayout()) return columnWidth;
    RECT margins{};
    report->page().getMargins(margins);
    return report->page().getPrintableSize().cx - margins.left - margins.right;
}

// --- Options

ErrorNumber RDSection::setOptions(const RDSectionOptions& source) {
    return guarded([&] {
        RDSectionOptions& options = optionsToChange();
        options = source;
        options.setPlace(code_.kind, code_.isHeader, true);
    });
}

void RDSection::setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) {
    options_.inEffect().setConditionFormula(formula, id);
}

bool RDSection::isAreaAndSectionVisible() const {
    return options_->mayBeVisible() && (!area_ || area_->options().mayBeVisible());
}

bool RDSection::hasVisibilityFormula() const {
    const auto hasText = [](const RDSectionOptions& options) {
        const RDFormulaFieldDefinition* formula = options.getConditionFormula(ConditionId::sectionVisibility);
        return formula && !formula->text().empty();
    };
    return (area_ && hasText(area_->options())) || hasText(*options_);
}

void RDSection::beginFormatEvent() {
    clearTemporaries();
    state_ = State::formatting;
}

void RDSection::resume() {
    state_ = State::design;
    clearTemporaries();
}

void RDSection::clearTemporaries() {
    options_.resume();
    temporaryHeight_.reset();
    for (const auto& object : objects_) object->releaseTemporaryState();
}

}  // namespace varnock
