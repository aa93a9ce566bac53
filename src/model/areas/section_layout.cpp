// Computes the height of a section, and arranges its objects on guidelines.
#include <algorithm>

#include "model/areas/ruler.h"
#include "model/objects/drawing_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// The minimum that `fitHeightToContent` applies, so even a section without objects keeps this
// height.
constexpr LONG lowestSection = 220;
// Texts whose baselines are no farther apart are on the same line.
constexpr LONG lineTolerance = 80;
// The limit of files, which count guidelines in 16 bits.
constexpr std::size_t maxGuidelines = 0xFFFF;

LONG topOf(const RDReportObject& object) {
    return object.getPosition().y;
}

// `baselineOffset` counts from the object's top: with the top at 300 and an offset of 180, the
// baseline is at 480.
LONG baselineOf(const RDReportObject& object) {
    return topOf(object) + baselineOffset(object);
}

// Whether to locate the object by its baseline instead of its top. With `attachedOnly`, only if the baseline
// is on a guideline.
bool standsOnLine(const RDReportObject& object, bool attachedOnly) {
    return hasBaseline(object) && (!attachedOnly || object.getBaselineGuideline());
}

// One text while `putTextsOnGuidelines` groups it into a line. `middle` and `baseline` are taken
// before anything moves, so the sorted orders stay valid while the objects are adjusted.
struct PlacedText {
    RDReportObject* object;
    LONG middle;
    LONG baseline;
    // Set once the text has a guideline, so that it doesn't start a second line of its own.
    bool isOnLine = false;
};

}  // namespace

// --- Height

LONG RDSection::bottomOf(const RDReportObject& object) const {
    if (!object.isDrawingObject()) return object.getBorderRect().bottom;
    const auto& drawing = static_cast<const RDDrawingObject&>(object);
    LONG bottom = topOf(object);
    // An end point in another section doesn't count; such an object reaches only to its top here.
    if (drawing.endSection() == this) bottom = std::max(bottom, drawing.endPoint().y);
    // A box also needs room for its line: ending at 900 with a line width of 20, it reaches 920.
    return object.isBoxObject() ? bottom + drawing.getLineWidth() : bottom;
}

LONG RDSection::contentBottom() const {
    LONG bottom = 0;
    for (const auto& object : objects_) bottom = std::max(bottom, bottomOf(*object));
    return bottom;
}

// Unlike `contentBottom`, this counts guidelines too, and drawing objects by their end points
// without the line width. Unless `allGuidelines` is set, a guideline counts only if something is
// connected to it. An empty section without a ruler gives 0, not `lowestSection`.
LONG RDSection::getRequiredHeight(bool allGuidelines) const {
    LONG height = 0;
    for (const auto& object : objects_) {
        height =
            std::max(height, object->isDrawingObject() ? topOf(*object) : object->getBorderRect().bottom);
    }
    // These are taken from their own list, because an object that ends here can be in the
    // `objects_` of another section.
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

// Keeps a plain pointer without owning the object. `getRequiredHeight` follows it, so the object
// must be removed from this list before it is destroyed.
void RDSection::addEndingDrawingObject(RDDrawingObject& object) {
    endingDrawingObjects_.push_back(&object);
}

void RDSection::removeEndingDrawingObject(RDDrawingObject& object) {
    // Searches from the end, because the newest objects are usually removed first.
    const auto found = std::find(endingDrawingObjects_.rbegin(), endingDrawingObjects_.rend(), &object);
    // `base()` of a reverse iterator refers to the element after the one found, hence the step by
    // `next` first. If an object was added twice, only its latest entry goes.
    if (found != endingDrawingObjects_.rend()) endingDrawingObjects_.erase(std::next(found).base());
}

// Moves the objects whose reference lies strictly below `y`. The reference is the top or, with
// `useBaseline`, the baseline for objects that have one. With `attachedOnly`, objects whose
// baseline isn't on a guideline stay where they are. For `movedObject`, the caller gives the
// distance from top to baseline in `movedBaseline`, which replaces the object's current one.
void RDSection::shiftObjectsBelow(LONG y, LONG distance, bool useBaseline, bool attachedOnly,
                                  const RDReportObject* movedObject, LONG movedBaseline) {
    for (const auto& object : objects_) {
        const LONG top = topOf(*object);
        LONG reference = top;
        if (standsOnLine(*object, attachedOnly)) {
            if (useBaseline)
                reference = object.get() == movedObject ? top + movedBaseline : baselineOf(*object);
        } else if (attachedOnly) {
            continue;
        }
        if (reference > y) moveDown(*object, distance);
    }
    // Only enlarges the section. After a shift upwards the height stays, and `fitHeightToContent`
    // can reduce it.
    const LONG bottom = contentBottom();
    if (bottom > getHeight()) getReportDefinition()->setSectionHeight(*this, bottom, false);
}

// Moves the object down. Also moves the end of a line or box, unless the end is in another section.
void RDSection::moveDown(RDReportObject& object, LONG distance) {
    object.setTop(topOf(object) + distance);
    if (!object.isDrawingObject()) return;
    auto& drawing = static_cast<RDDrawingObject&>(object);
    const POINT end = drawing.endPoint();
    if (drawing.endSection() == this) drawing.setEndPoint({end.x, end.y + distance});
}

// Sets the height to the bottom of the content, then deals with the guidelines below it:
// `keepGuidelines` raises the height to include them, otherwise they are deleted, even if objects
// are connected. Either output list may be null.
void RDSection::fitHeightToContent(bool keepGuidelines, std::vector<WORD>* removedIndexes,
                                   std::vector<LONG>* removedPositions) {
    LONG height = contentBottom();
    // Goes from the last guideline to the first, so that a deletion doesn't change the indexes
    // still to be visited.
    for (std::size_t left = ruler_ ? ruler_->guidelines().size() : 0; left > 0; --left) {
        RDHorizontalGuideline& guideline = *ruler_->guidelines()[left - 1];
        const LONG position = guideline.position();
        if (position <= height) continue;
        if (keepGuidelines) {
            height = position;
            continue;
        }
        // Inserting at the front gives ascending indexes as they were before any deletion. With
        // content down to 500 and guidelines at 300, 600 and 900, the lists become 1, 2 and 600,
        // 900.
        if (removedIndexes) removedIndexes->insert(removedIndexes->begin(), static_cast<WORD>(left - 1));
        if (removedPositions) removedPositions->insert(removedPositions->begin(), position);
        ruler_->deleteGuideline(guideline);
    }
    height = std::max(height, lowestSection);
    // Asks for the last guideline only now, after the deletions, and leaves room for what extends
    // below it.
    if (const RDHorizontalGuideline* last = ruler_ ? ruler_->getLast() : nullptr) {
        height = std::max(height, last->position() + last->getExtentBelow());
    }
    if (height == getHeight()) {
        // Guidelines may have been deleted although the height is the same, so the report is told
        // in this case too.
        getReportDefinition()->changed(ReportChange::guidelines);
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
    getReportDefinition()->changed(ReportChange::guidelines);
    return guideline;
}

// Returns null if no guideline has connections. Of several with equally many, the first one wins.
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

// With `deleteRuler` the whole ruler goes, whatever the options say. Otherwise unconnected
// guidelines are deleted only if `guidelineSetting` is on.
void RDSection::pruneGuidelines(bool deleteRuler) {
    if (deleteRuler) ruler_.reset();
    if (!ruler_ || !getOptions().guidelineSetting) return;
    // Backwards, because each deletion moves the later guidelines up by one index.
    for (std::size_t left = ruler_->guidelines().size(); left > 0; --left) {
        RDHorizontalGuideline& guideline = *ruler_->guidelines()[left - 1];
        if (guideline.connections().empty()) ruler_->deleteGuideline(guideline);
    }
}

// Moves only the guidelines; `shiftObjectsBelow` does the same for objects. The section grows if a
// guideline ends up below it but doesn't shrink. Returns false only if there is no ruler.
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

// Returns null when the ruler is full, so callers must check before using the result.
RDHorizontalGuideline* RDSection::addGuidelineBelow(LONG y, const RDHorizontalGuideline* previous) {
    if (makeRuler().guidelines().size() >= maxGuidelines) return nullptr;
    RDHorizontalGuideline* guideline = ruler_->createGuideline();
    const LONG spacing = guideline->getExtentAbove() + (previous ? previous->getExtentBelow() : 0);
    // At least 1 below `y`, even if both extents are 0. The loops that call this rely on it to get
    // ahead.
    guideline->setPosition(y + std::max<LONG>(spacing, 1));
    return guideline;
}

// Puts as many extra guidelines between two lines as whole lines fit. With the lines at 1000 and
// 2000, 200 needed above the lower one, 60 below the upper one and a line height of 260, the gap
// is 740 and takes two.
void RDSection::fillGap(const RDHorizontalGuideline& above, const RDHorizontalGuideline& below) {
    const LONG lineHeight = below.getLineHeight();
    LONG gap = below.position() - above.position() - below.getExtentAbove() - above.getExtentBelow();
    const RDHorizontalGuideline* previous = &above;
    // A line height of 0 would never use up the gap, so it adds nothing.
    for (; lineHeight > 0 && gap >= lineHeight && ruler_->guidelines().size() < maxGuidelines;
         gap -= lineHeight) {
        previous = ruler_->addGuideline(
            previous->position() + previous->getExtentBelow() + previous->getDefaultAscent(), false);
    }
}

// Adds guidelines from `y` down to the section's bottom, and stops when no more than
// `lineTolerance` is left: at height 1000, a `y` of 920 adds none. Returns false if the ruler
// became full first.
bool RDSection::fillGuidelinesBelow(LONG y, bool resize) {
    const RDHorizontalGuideline* previous = makeRuler().findPrevious(y + 1);
    while (y + lineTolerance < getHeight()) {
        RDHorizontalGuideline* guideline = addGuidelineBelow(y, previous);
        if (!guideline) return false;
        guideline->setPosition(std::min(guideline->position(), getHeight()));
        if (resize) guideline->resizeToRequiredHeight();
        // Limiting the position to the height, or resizing, can leave the guideline at or above
        // `y`. Moving on by at least 1 ensures that the loop ends.
        y = std::max(guideline->position(), y + 1);
        previous = guideline;
    }
    return true;
}

// Sets the spacing of all guidelines to what their objects need. Moves every object only once, unlike
// `resizeToRequiredHeight` for each guideline.
void RDSection::resizeAllGuidelines() {
    // Needs an existing ruler. Sorts copies of the pointers, so the ruler's own list isn't
    // reordered here.
    std::vector<RDHorizontalGuideline*> lines;
    for (const auto& guideline : ruler_->guidelines()) lines.push_back(guideline.get());
    if (lines.empty()) return;
    std::ranges::stable_sort(lines, {}, &RDGuideline::position);

    struct Move {
        LONG from;
        LONG distance;
    };
    // Holds the old position and shift of each group of guidelines, in ascending order of `from`,
    // which the binary search below requires. With 200 needed above and 60 below each, guidelines
    // at 300 and 1000 go to 200 and 460, giving shifts of -100 and -540.
    std::vector<Move> moves;
    std::int64_t position = 0;
    LONG extentBelow = 0;
    for (auto line = lines.begin(); line != lines.end();) {
        const LONG from = (*line)->position();
        const auto next =
            std::find_if(line, lines.end(), [from](const auto* one) { return one->position() != from; });
        // Guidelines at the same position stay together, so their largest extents decide.
        LONG above = 0;
        LONG below = 0;
        for (const auto* one : std::ranges::subrange(line, next)) {
            above = std::max(above, one->getExtentAbove());
            below = std::max(below, one->getExtentBelow());
        }
        // Guidelines that would be lower than `maxLength` are placed 1 twip apart, to keep their order.
        const std::int64_t wanted = std::min<std::int64_t>(position + above + extentBelow, maxLength);
        position = std::max(wanted, position + 1);
        moves.push_back({from, static_cast<LONG>(position - from)});
        for (; line != next; ++line) (*line)->setPosition(static_cast<LONG>(position));
        extentBelow = below;
    }

    const bool attachedOnly = getOptions().guidelineSetting;
    for (const auto& object : objects_) {
        const bool byBaseline = standsOnLine(*object, attachedOnly);
        if (!byBaseline && attachedOnly) continue;
        const LONG reference = byBaseline ? baselineOf(*object) : topOf(*object);
        // Finds the last guideline at or above the object's old place. In the example, a reference
        // of 700 moves by -100 and one of 1000 by -540; one of 250 is above all guidelines and
        // stays.
        const auto next = std::ranges::upper_bound(moves, reference, {}, &Move::from);
        if (next != moves.begin()) moveDown(*object, std::prev(next)->distance);
    }
    // The section shrinks by as much as the last guideline moved up, but not past its content. A
    // move down adds nothing here, because `contentBottom` covers the objects that moved.
    const LONG height = getHeight() + std::min<LONG>(moves.back().distance, 0);
    getReportDefinition()->setSectionHeight(*this, std::max(height, contentBottom()), false);
}

// Groups the texts into lines and gives each line a guideline. Returns the last one made, or null
// if the section has no texts.
const RDHorizontalGuideline* RDSection::putTextsOnGuidelines(bool fill) {
    std::vector<PlacedText> texts;
    for (const auto& object : objects_) {
        if (!hasBaseline(*object)) continue;
        texts.push_back({object.get(), topOf(*object) + object->getHeight() / 2, baselineOf(*object)});
    }
    std::ranges::stable_sort(texts, {}, &PlacedText::middle);
    // Points into `texts`, which must not grow or be reordered from here on.
    std::vector<PlacedText*> byBaseline;
    for (PlacedText& text : texts) byBaseline.push_back(&text);
    std::ranges::stable_sort(byBaseline, {}, &PlacedText::baseline);

    const RDHorizontalGuideline* previous = nullptr;
    auto next = byBaseline.begin();
    for (const PlacedText& first : texts) {
        if (first.isOnLine) continue;
        RDHorizontalGuideline* guideline = ruler_->addGuideline(first.baseline, false);
        // `next` only moves forward, so a line takes all texts not yet placed down to this limit.
        // With baselines at 1000, 1060 and 1100 and the first text at 1000, the limit is 1080: two
        // texts share the line and the third starts another.
        const std::int64_t lowest = std::int64_t{first.baseline} + lineTolerance;
        const auto line = next;
        while (next != byBaseline.end() && (*next)->baseline <= lowest) ++next;
        // Sorts the texts from the lowest to the highest. Comparing the pointers is enough, because `texts`
        // is sorted from the top down.
        std::sort(line, next, std::greater<>());
        for (PlacedText* text : std::ranges::subrange(line, next)) {
            text->object->disconnectGuidelines(true);
            guideline->adjustForObject(*text->object, false);
            text->isOnLine = true;
        }
        // Fills the gap only after the line's texts are attached.
        if (fill && previous) fillGap(*previous, *guideline);
        previous = guideline;
    }
    return previous;
}

// Starts again with a new, empty ruler. With `fill`, guidelines are also added between the lines
// of text, above them and down to the section's bottom; `resize` has an effect only together with
// `fill`.
bool RDSection::arrangeOnGuidelines(bool fill, bool resize) {
    ruler_ = std::make_unique<RDVerticalRulerDefinition>(*this);
    const RDHorizontalGuideline* lowest = putTextsOnGuidelines(fill);
    if (fill) {
        LONG smallestTop = std::numeric_limits<LONG>::max();
        LONG largestBottom = 0;
        for (const auto& object : objects_) {
            if (!hasBaseline(*object)) continue;
            const RECT rect = object->getBorderRect();
            smallestTop = std::min(smallestTop, rect.top);
            largestBottom = std::max(largestBottom, rect.bottom);
        }
        // False if there are no texts, since the starting values are then unchanged.
        if (smallestTop < largestBottom) {
            const RDHorizontalGuideline* previous = nullptr;
            for (LONG last = 0; last + lineTolerance < smallestTop; last = previous->position()) {
                previous = addGuidelineBelow(last, previous);
                // Leaving here skips the loop's step, which would use the null pointer.
                if (!previous) break;
            }
        }
        // Without texts this starts at 0 and fills the whole section. It doesn't resize line by
        // line, since `resizeAllGuidelines` then handles all of them in one pass.
        fillGuidelinesBelow(lowest ? lowest->position() : largestBottom, false);
        if (resize) resizeAllGuidelines();
    }
    getReportDefinition()->changed(ReportChange::guidelines);
    return true;
}

}  // namespace varnock
