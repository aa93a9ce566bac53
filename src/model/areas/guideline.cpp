#include "model/areas/guideline.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "model/areas/ruler.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDGuideline, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDVerticalGuideline, RDGuideline)
VARNOCK_STORED_CLASS_RECORD(RDHorizontalGuideline, RDGuideline)

namespace {

// The height of a line if the report has no font to measure.
constexpr LONG defaultLineHeight = 220;

LONG extentAbove(const RDReportObject& object) {
    return baselineOffset(object) + object.getRect().top - object.getBorderRect().top;
}

LONG extentBelow(const RDReportObject& object) {
    return object.getHeight() - baselineOffset(object) + object.getBorderRect().bottom -
           object.getRect().bottom;
}

LONG largestExtent(const RDGuideline& guideline, LONG (*extent)(const RDReportObject&)) {
    LONG largest = 0;
    for (const auto& connection : guideline.connections()) {
        if (connection->object()) largest = std::max(largest, extent(*connection->object()));
    }
    return largest;
}

}  // namespace

bool hasBaseline(const RDReportObject& object) {
    return (object.isFieldObject() || object.isTextObject()) && !object.isInGrid();
}

LONG baselineOffset(const RDReportObject& object) {
    LONG offset = 0;
    return object.getBaseline(offset) ? offset : object.getHeight();
}

void RDGuideline::connect(RDReportObject& object, HorizontalAnchor horizontal, VerticalAnchor vertical) {
    connections_.push_back(std::make_unique<RDGuidelineConnection>(object, horizontal, vertical));
    connections_.back()->guideline_ = this;
}

void RDGuideline::disconnect(RDConnection& connection) {
    // Searches from the end, because the newest connections are usually removed first.
    const auto found = std::find_if(connections_.rbegin(), connections_.rend(),
                                    [&](const auto& one) { return one.get() == &connection; });
    if (found != connections_.rend()) connections_.erase(std::next(found).base());
}

RDReportDefinition* RDVerticalGuideline::getReportDefinition() const {
    return ruler_ ? ruler_->getReportDefinition() : nullptr;
}

// --- Horizontal guidelines

RDReportDefinition* RDHorizontalGuideline::getReportDefinition() const {
    return ruler_ ? ruler_->getReportDefinition() : nullptr;
}

RDSection* RDHorizontalGuideline::getSection() const {
    return ruler_ ? ruler_->getSection() : nullptr;
}

const RDHorizontalGuideline* RDHorizontalGuideline::findPrevious() const {
    return ruler_ ? ruler_->findPrevious(position()) : nullptr;
}

LogicalFont* RDHorizontalGuideline::getDefaultFont() const {
    const RDReportDefinition* report = getReportDefinition();
    FontManager* fonts = report ? report->getFontCache() : nullptr;
    return fonts ? getDefaultObjectFont(*fonts, object_font::field) : nullptr;
}

LONG RDHorizontalGuideline::getDefaultAscent() const {
    const LogicalFont* font = getDefaultFont();
    return font ? font->ascent() : defaultLineHeight;
}

LONG RDHorizontalGuideline::getDefaultDescent() const {
    const LogicalFont* font = getDefaultFont();
    return font ? font->descent() : 0;
}

LONG RDHorizontalGuideline::getLineHeight() const {
    const LogicalFont* font = getDefaultFont();
    return font ? font->ascent() + font->descent() : defaultLineHeight;
}

LONG RDHorizontalGuideline::getExtentAbove() const {
    if (fixedExtentAbove != 0) return fixedExtentAbove;
    const LONG needed = largestExtent(*this, extentAbove);
    return needed != 0 ? needed : getDefaultAscent();
}

LONG RDHorizontalGuideline::getExtentBelow() const {
    if (fixedExtentBelow != 0) return fixedExtentBelow;
    const LONG needed = largestExtent(*this, extentBelow);
    return needed != 0 ? needed : getDefaultDescent();
}

LONG RDHorizontalGuideline::getSpacing() const {
    if (!ruler_) return 0;
    const RDHorizontalGuideline* previous = findPrevious();
    return previous ? position() - previous->position() : position();
}

LONG RDHorizontalGuideline::getLineSpacing() const {
    const RDHorizontalGuideline* previous = findPrevious();
    return getExtentAbove() + (previous ? previous->getExtentBelow() : 0);
}

void RDHorizontalGuideline::setSpacing(LONG spacing, const RDReportObject* movedObject, LONG movedBaseline) {
    const LONG distance = spacing - getSpacing();
    RDSection* section = getSection();
    if (distance == 0 || !section) return;
    const LONG height = section->getHeight();
    const LONG above = position() - 1;
    section->shiftObjectsBelow(above, distance, true, section->getOptions().guidelineSetting, movedObject,
                               movedBaseline);
    section->shiftGuidelinesBelow(above, distance);
    if (distance < 0) getReportDefinition()->setSectionHeight(*section, height + distance, false);
}

bool RDHorizontalGuideline::resizeToRequiredHeight(std::optional<LONG> above, std::optional<LONG> below,
                                                   const RDReportObject* movedObject, LONG movedBaseline) {
    const RDHorizontalGuideline* previous = below ? nullptr : findPrevious();
    const LONG needed = (above ? *above : getExtentAbove()) + (below      ? *below
                                                               : previous ? previous->getExtentBelow()
                                                                          : 0);
    const LONG spacing = getSpacing();
    const LONG wanted = needed != 0 ? needed : std::max(spacing, getLineHeight());
    if (wanted < 0 || wanted == spacing) return false;
    setSpacing(wanted, movedObject, movedBaseline);
    return true;
}

bool RDHorizontalGuideline::adjustForObject(RDReportObject& object, bool allowGrow) {
    if (!hasBaseline(object)) return false;
    const LONG needed = extentAbove(object);
    if (allowGrow && getSpacing() < needed) setSpacing(needed);
    object.setTop(position() - baselineOffset(object));
    return object.connectToGuidelineIfAligned(*this);
}

ErrorNumber RDHorizontalGuideline::alignAttachedObjects() {
    RDSection* section = getSection();
    RDReportDefinition* report = getReportDefinition();
    if (!section || !report) return errors::none;
    std::vector<RDReportObject*> objects;
    LONG lowest = 0;
    for (const auto& connection : connections()) {
        RDReportObject* object = connection->object();
        if (!object || connection->verticalAnchor() != VerticalAnchor::baseline || !hasBaseline(*object))
            continue;
        objects.push_back(object);
        lowest = std::max(lowest, object->getPosition().y + baselineOffset(*object));
    }
    if (!objects.empty() && lowest > position()) setSpacing(getSpacing() + lowest - position());

    ErrorNumber result;
    for (RDReportObject* object : objects) {
        const RECT old = object->getRect();
        const LONG top = position() - baselineOffset(*object);
        if (top == old.top) continue;
        const RECT rect{old.left, top, old.right, top + old.height()};
        const LONG bottom = object->getBorderFormat().getAdornedRect(rect).bottom;
        if (bottom > section->getHeight()) report->setSectionHeight(*section, bottom, true);
        result = report->setObjectRectInSection(*object, *section, rect, 1);
    }
    return result;
}

}  // namespace varnock
