// Moves pictures and similar objects when the words around them move.
#include <algorithm>

#include "model/areas/shown_width.h"
#include "model/objects/ole_object.h"
#include "model/styles/style_placement.h"
#include "model/styles/style_steps.h"

namespace varnock {

namespace {

// Whether the object would cover others at this place. Lines and boxes may cross anything, and edges may
// touch.
bool coversSomething(const RECT& rect, const RDReportObject& covering) {
    constexpr LONG tolerance = 80;
    return std::ranges::any_of(covering.getSection()->objects(), [&](const auto& object) {
        const RECT other = object->getRect();
        return object.get() != &covering && !object->isDrawingObject() && shareColumn(rect, other) &&
               rect.top + tolerance < other.bottom && other.top + tolerance < rect.bottom;
    });
}

// Returns a place at the right margin or, if another object is there, below all others.
RECT freePlaceFor(const RDReportObject& object) {
    constexpr LONG gap = 60;
    RECT rect = object.getRect();
    const RDSection& section = *object.getSection();
    const LONG right = shownWidthOf(section) - object.getBorderRect().right;
    rect.left += right;
    rect.right += right;
    if (right > 0 && !coversSomething(rect, object)) return rect;
    rect = object.getRect();
    LONG down = 0;
    for (const auto& other : section.objects()) {
        if (other.get() != &object && !other->isDrawingObject())
            down = std::max(down, other->getBorderRect().bottom + gap - object.getBorderRect().top);
    }
    rect.top += down;
    rect.bottom += down;
    return rect;
}

}  // namespace

FreePictures findFreePictures(const RDReportDefinition& report) {
    FreePictures found;
    for (const RDSection* section : report.sections()) {
        for (const auto& object : section->objects()) {
            if (isFixed(*object) && !coversSomething(object->getRect(), *object))
                found.emplace_back(object.get());
        }
    }
    return found;
}

void keepPicturesFree(RDReportDefinition& report, const FreePictures& pictures) {
    for (const auto& picture : pictures) {
        RDReportObject* const object = picture.get();
        if (object && coversSomething(object->getRect(), *object))
            report.setObjectRect(*object, freePlaceFor(*object), 1).ignore();
    }
}

// Moves column headings down if pictures above would extend into them.
void makeRoomForPictures(const StylePass& pass) {
    RDPageAreaPair* page = pass.report.getPageAreaPair();
    if (!page) return;
    // Ignores letterheads, which may be as high as the page and leave no room for headings below them.
    const LONG lowest = pass.report.page().getPrintableSize().cy / 2;
    for (const auto& section : page->headerArea().sections()) {
        RDHorizontalGuideline* headings = getTextGuideline(*section);
        if (!headings) continue;
        LONG bottom = 0;
        for (const auto& object : section->objects()) {
            const RDOleItem* item =
                object->isOleObject() ? static_cast<RDOleObject&>(*object).item() : nullptr;
            const LONG end = object->getBorderRect().bottom;
            if (item && item->kind() == ItemKind::picture && end < lowest) bottom = std::max(bottom, end);
        }
        if (bottom <= 0) continue;
        headings->resizeToRequiredHeight();
        const bool isClose = pass.isOneOf(QVReportFormatStyle::standard, QVReportFormatStyle::dropTable);
        const LONG lines = isClose ? 1 : 2;
        const LONG wanted = headings->getSpacing() + lines * headings->getLineHeight() + bottom;
        const LONG missing = wanted - headings->position();
        if (missing > 0) headings->setSpacing(headings->getSpacing() + missing);
    }
}

}  // namespace varnock
