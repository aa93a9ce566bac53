// The height of a section, and the guidelines on which its objects stand.
#include <algorithm>

#include "model/areas/ruler.h"
#include "model/objects/drawing_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr LONG lowestSection = 220;
// Objects that are no farther apart stand on the same line.
constexpr LONG lineTolerance = 80;
// Files count them in 16 bits.
constexpr std::size_t mostGuidelines = 0xFFFF;

LONG topOf(const RDReportObject& object) {
    return object.getPosition().y;
}

bool hasText(const RDReportObject& object) {
    return (object.isFieldObject() || object.isTextObject()) && !object.isInGrid();
}

LONG baselineOf(const RDReportObject& object) {
    LONG offset = 0;
    return topOf(object) + (object.getBaseline(offset) ? offset : object.getHeight());
}

}  // namespace

// --- Height

LONG RDSection::bottomOf(const RDReportObject& object) const {
    if (!object.isDrawingObject()) return object.getBorderRect().bottom;
    const auto& drawing = static_cast<const RDDrawingObject&>(object);
    LONG bottom = topOf(object);
    if (drawing.endSection() == this) bottom = std::max(bottom, drawing.endPoint().y);
    return object.isBoxObject() ? bottom + drawing.getLineWidth() : bottom;
}

LONG RDSection::contentBottom() const {
    LONG bottom = 0;
    for (const auto& object : objects_) bottom = std::max(bottom, bottomOf(*object));
    return bottom;
}

LONG RDSection::getRequiredHeight(bool allGuidelines) const {
    LONG height = 0;
    for (const auto& object : objects_) {
        height =
            std::max(height, object->isDrawingObject() ? topOf(*object) : object->getBorderRect().bottom);
    }
    for (const RDDrawingObject* drawing : endingDrawingObjects_)
        height = std::max(height, drawing->endPoint().y);
    if (ruler_) {
        for (const auto& guideline : ruler_->guidelines()) {
            if (allGuidelines || !guideline->connections().empty())
                height = std::max(height, guideline->position());
        }
    }
    return height;
}

LONG RDSection::getObjectsRight() const {
    LONG right = 0;
    for (const auto& object : objects_) right = std::max(right, object->getBorderRect().right);
    return right;
}

void RDSection::addEndingDrawingObject(RDDrawingObject& object) {
    endingDrawingObjects_.push_back(&object);
}

void RDSection::removeEndingDrawingObject(RDDrawingObject& object) {
    std::erase(endingDrawingObjects_, &object);
}

void RDSection::shiftObjectsBelow(LONG y, LONG distance, bool useBaseline, bool attachedOnly,
                                  const RDReportObject* movedObject, LONG movedBaseline) {
    for (const auto& object : objects_) {
        const LONG top = topOf(*object);
        LONG reference = top;
        if (hasText(*object) && (!attachedOnly || object->getBaselineGuideline())) {
            if (useBaseline)
                reference = object.get() == movedObject ? top + movedBaseline : baselineOf(*object);
        } else if (attachedOnly) {
            continue;
        }
        if (reference <= y) continue;
        object->setTop(top + distance);
        if (!object->isDrawingObject()) continue;
        auto& drawing = static_cast<RDDrawingObject&>(*object);
        const POINT end = drawing.endPoint();
        if (drawing.endSection() == this) drawing.setEndPoint({end.x, end.y + distance});
    }
    const LONG bottom = contentBottom();
    if (bottom > getHeight()) getReportDefinition()->setSectionHeight(*this, bottom, false);
}

void RDSection::fitHeightToContent(bool keepGuidelines, std::vector<WORD>* removedIndexes,
                                   std::vector<LONG>* removedPositions) {
    LONG height = contentBottom();
    for (std::size_t left = ruler_ ? ruler_->guidelines().size() : 0; left > 0; --left) {
        RDHorizontalGuideline& guideline = *ruler_->guidelines()[left - 1];
        const LONG position = guideline.position();
        if (position <= height) continue;
        if (keepGuidelines) {
            height = position;
            continue;
        }
        if (removedIndexes) removedIndexes->insert(removedIndexes->begin(), static_cast<WORD>(left - 1));
        if (removedPositions) removedPositions->insert(removedPositions->begin(), position);
        ruler_->deleteGuideline(guideline);
    }
    height = std::max(height, lowestSection);
    if (const RDHorizontalGuideline* last = ruler_ ? ruler_->getLast() : nullptr) {
        height = std::max(height, last->position() + last->getExtentBelow());
    }
    if (height == getHeight()) {
        getReportDefinition()->reportChanged(ReportChange::guidelines);
    } else {
        getReportDefinition()->setSectionHeight(*this, height, false);
    }
}

// --- Guidelines

RDVerticalRulerDefinition& RDSection::makeRuler() {
    if (!ruler_) ruler_ = std::make_unique<RDVerticalRulerDefinition>(*this);
    return *ruler_;
}

RDHorizontalGuideline* RDSection::addGuideline(LONG position, bool resize) {
    return makeRuler().addGuideline(position, resize);
}

RDHorizontalGuideline* RDSection::insertGuidelineAt(LONG index) {
    RDHorizontalGuideline* guideline = makeRuler().insertGuidelineAt(index);
    getReportDefinition()->reportChanged(ReportChange::guidelines);
    return guideline;
}

RDHorizontalGuideline* RDSection::getMostUsedGuideline() const {
    RDHorizontalGuideline* found = nullptr;
    std::size_t most = 0;
    if (!ruler_) return found;
    for (const auto& guideline : ruler_->guidelines()) {
        if (guideline->connections().size() <= most) continue;
        most = guideline->connections().size();
        found = guideline.get();
    }
    return found;
}

void RDSection::pruneGuidelines(bool deleteRuler) {
    if (deleteRuler) ruler_.reset();
    if (!ruler_ || !getOptions().guidelineSetting) return;
    for (std::size_t left = ruler_->guidelines().size(); left > 0; --left) {
        RDHorizontalGuideline& guideline = *ruler_->guidelines()[left - 1];
        if (guideline.connections().empty()) ruler_->deleteGuideline(guideline);
    }
}

bool RDSection::shiftGuidelinesBelow(LONG y, LONG distance) {
    if (!ruler_) return false;
    LONG height = getHeight();
    for (const auto& guideline : ruler_->guidelines()) {
        if (guideline->position() > y) guideline->setPosition(guideline->position() + distance);
        height = std::max(height, guideline->position());
    }
    if (height != getHeight()) getReportDefinition()->setSectionHeight(*this, height, false);
    return true;
}

RDHorizontalGuideline* RDSection::addGuidelineBelow(LONG y) {
    if (makeRuler().guidelines().size() >= mostGuidelines) return nullptr;
    // Right below the position, it measures its distance from the guideline there.
    RDHorizontalGuideline* guideline = ruler_->addGuideline(y + 1, false);
    guideline->setPosition(y + std::max<LONG>(guideline->getLineSpacing(), 1));
    return guideline;
}

void RDSection::fillGap(const RDHorizontalGuideline& above, const RDHorizontalGuideline& below) {
    const LONG lineHeight = below.getLineHeight();
    LONG gap = below.position() - above.position() - below.getExtentAbove() - above.getExtentBelow();
    const RDHorizontalGuideline* previous = &above;
    for (; lineHeight > 0 && gap >= lineHeight && ruler_->guidelines().size() < mostGuidelines;
         gap -= lineHeight) {
        previous = ruler_->addGuideline(
            previous->position() + previous->getExtentBelow() + previous->getDefaultAscent(), false);
    }
}

bool RDSection::fillGuidelinesBelow(LONG y, bool resize) {
    while (y + lineTolerance < getHeight()) {
        RDHorizontalGuideline* guideline = addGuidelineBelow(y);
        if (!guideline) return false;
        guideline->setPosition(std::min(guideline->position(), getHeight()));
        if (resize) guideline->resizeToRequiredHeight();
        y = std::max(guideline->position(), y + 1);
    }
    return true;
}

bool RDSection::arrangeOnGuidelines(bool fill, bool resize) {
    ruler_ = std::make_unique<RDVerticalRulerDefinition>(*this);
    std::vector<RDReportObject*> candidates;
    for (const auto& object : objects_) {
        if (hasText(*object)) candidates.push_back(object.get());
    }
    const std::vector<RDReportObject*> texts = candidates;
    std::ranges::stable_sort(candidates, {}, [](const RDReportObject* object) {
        return topOf(*object) + object->getHeight() / 2;
    });

    const RDHorizontalGuideline* previous = nullptr;
    while (!candidates.empty()) {
        RDHorizontalGuideline* guideline = ruler_->addGuideline(baselineOf(*candidates.front()), false);
        const LONG lowest = guideline->position() + lineTolerance;
        // The first one always belongs to its own line.
        const auto line =
            std::stable_partition(candidates.begin() + 1, candidates.end(),
                                  [&](RDReportObject* object) { return baselineOf(*object) <= lowest; });
        for (auto object = line; object != candidates.begin();) {
            --object;
            (*object)->disconnectGuidelines(true);
            guideline->adjustForObject(**object, false);
        }
        candidates.erase(candidates.begin(), line);
        if (fill && previous) fillGap(*previous, *guideline);
        previous = guideline;
    }

    if (fill) {
        LONG smallestTop = std::numeric_limits<LONG>::max();
        LONG largestBottom = 0;
        for (const RDReportObject* object : texts) {
            const RECT rect = object->getBorderRect();
            smallestTop = std::min(smallestTop, rect.top);
            largestBottom = std::max(largestBottom, rect.bottom);
        }
        if (smallestTop < largestBottom) {
            for (LONG last = 0; last + lineTolerance < smallestTop;) {
                const RDHorizontalGuideline* guideline = addGuidelineBelow(last);
                if (!guideline) break;
                last = guideline->position();
            }
        }
        fillGuidelinesBelow(previous ? previous->position() : largestBottom, false);
        if (resize) {
            for (const auto& guideline : ruler_->guidelines()) guideline->resizeToRequiredHeight();
        }
    }
    getReportDefinition()->reportChanged(ReportChange::guidelines);
    return true;
}

}  // namespace varnock
