/*
 * Lets hosts read and change where a report object lies, how large it is, and its border, format,
 * name and rotation. A change is checked first, then made in the model, then announced. Position
 * and size end in `moveObject`, which sets the rectangle and announces the section's height; lines
 * and boxes get there through `moveEnds`, because they are stored with an end point as well.
 * Border and format changes pass through the `change` methods of `ObjectBorder` and
 * `ObjectFormat`. Announcing may end an object or section, so code that still needs one afterwards
 * holds it in an `ObservedPtr`.
 */
#include "automation/objects/report_object_proxy.h"

#include "automation/frame/explained_refusal.h"
#include "automation/objects/text_size.h"
#include "model/changes/change_records.h"
#include "model/grids/grid_object.h"
#include "model/objects/drawing_object.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock {

// The header declares this instance `extern`, so the code for the template must be generated here,
// once for the whole program.
template class IReportObjectFace<RDReportObjectProxy, ReportObjectMembers>;

namespace {

const ProxyRegistration<RDReportObject, RDReportObjectProxy> reportObjectRegistration;

// The flag in change records (`RDObjectRectChangeData`) for changes that a host has made.
constexpr WORD changedByHost = 1;
// The index is the host's `QVRotationAngle`, the value is what the format stores: index 2 stands
// for 270. Both rotation members convert with this table, so its order must follow the enum.
constexpr WORD rotationDegrees[] = {0, 90, 270};
constexpr TextView tooShort = u"Lengths are twips, 1440 to the inch, and no object is shorter than 60.";
// The text above spells out the number, so a new minimum stops the build until the text is changed
// too.
static_assert(minObjectLength == 60);

// Whether hosts can set the object's size. A grid is always as large as its cells.
bool hasOwnSize(const RDReportObject& object) {
    return !objectCast<RDGridObject>(&object);
}

RDDrawingObject* drawingIn(RDReportObject& object) {
    return object.isDrawingObject() ? static_cast<RDDrawingObject*>(&object) : nullptr;
}

// Moves a line or box. Refuses this during a job, even in format events. If the object ends in another
// section, its end keeps its vertical position there.
void moveDrawing(RDDrawingObject& drawing, POINT distance) {
    requireDesign(sectionOf(drawing));
    const POINT start = drawing.getPosition(), end = drawing.endPoint();
    // `endSectionOf` falls back to the object's own section, so an unknown end section counts as
    // one section here.
    const bool isInOneSection = &endSectionOf(drawing) == drawing.getSection();
    // Moving a box down by 50 from y 200 to 250 takes an end at y 600 in the same section to 650.
    // An end at y 80 in another section stays at 80, and the box gets shorter.
    moveEnds(drawing, {start.x + distance.x, start.y + distance.y},
             {end.x + distance.x, end.y + (isInOneSection ? distance.y : 0)});
}

// Moves the end of a line or box. A line stays horizontal or vertical.
void stretchDrawing(RDDrawingObject& drawing, POINT end) {
    requireDesign(sectionOf(drawing));
    const POINT start = drawing.getPosition();
    // Overwrites the coordinate that a line can't change. If a horizontal line at y 200 is given a
    // height of 300, the end asked for is y 500, which becomes 200 again, and `moveEnds` finds
    // nothing to do.
    if (const auto* line = objectCast<RDLineObject>(&drawing))
        (line->isHorizontal() ? end.y = start.y : end.x = start.x);
    moveEnds(drawing, start, end);
}

// Keeps the height that a host has set for a field's line, which otherwise changes with the font. In a
// rotated field, the line's height is the object's width.
void keepGivenHeight(RDReportObject& object, bool isWidth) {
    auto* const field = objectCast<RDFieldObject>(&object);
    // The width setter passes true, the height setter false. At a rotation of 90 only a new width
    // is kept, at 0 only a new height.
    if (field && !field->isInFormatEvent() && isWidth == (object.getObjectFormat().rotation != 0))
        field->keepHeight();
}

// Whether the object is a field of one line, or a text with the size that was computed from its words. A
// rotation must exchange the object's width and height, because its text would otherwise be wrapped.
bool isAsLargeAsLines(const RDReportObject& object) {
    if (const auto* text = objectCast<const RDTextObject>(&object)) return isAsLargeAsWords(*text);
    const RDFontColour* const look = object.getFontColour();
    const bool isTurned = object.getObjectFormat().rotation != 0;
    // Expects at most one line's height across the direction of the words. With a font 240 high, a
    // field of 230 passes and one of 480 doesn't. Objects in a grid or without a font never do.
    return !object.isInGrid() && look && look->font &&
           (isTurned ? object.getWidth() : object.getHeight()) <= look->font->height();
}

}  // namespace

RDSection& sectionOf(const RDReportObject& object) {
    // An object without a section is refused here, so callers can use the reference without a
    // test.
    return existing(object.getSection());
}

void moveObject(RDReportObject& object, const RECT& rect) {
    const ObservedPtr<RDSection> section(&sectionOf(object));
    // Must be read before the rectangle is set, because that can make the section taller and the
    // announcement needs the height from before.
    const LONG oldHeight = section->getHeight();
    check(reportOf(object).setObjectRect(object, rect, changedByHost));
    if (!section) return;
    // Comes before the announcement, so that hosts are told of the final height.
    section->giveHeightBack();
    announceNewHeight(*section.get(), oldHeight);
}

RDSection& endSectionOf(const RDDrawingObject& drawing) {
    return drawing.endSection() ? *drawing.endSection() : sectionOf(drawing);
}

void moveEnds(RDDrawingObject& drawing, POINT start, POINT end) {
    const ObservedPtr<RDSection> own(&sectionOf(drawing));
    const ObservedPtr<RDSection> last(&endSectionOf(drawing));
    // If both ends stay where they are, the document isn't marked as changed and nothing is
    // announced.
    if (start == drawing.getPosition() && end == drawing.endPoint()) return;
    drawing.setEndPoint(end);
    markChanged(documentOf(drawing));
    // The rectangle can't show an end in another section, as that end counts from another top. A
    // start at y 500 and an end at y 100 give top 500 and bottom 900; the true end is kept in the
    // end point alone.
    moveObject(drawing, {start.x, start.y, end.x, start.y + std::abs(end.y - start.y)});
    // Both ends need room, each in its own section. The pointers are tested one by one, since the
    // calls before may have ended either section.
    if (own) fitSection(*own.get(), start.y);
    if (last) fitSection(*last.get(), end.y);
}

void announceNewRect(RDReportObject& object, const RECT& oldBorderRect, bool wasFormatDependent) {
    if (!object.isDrawingObject()) {
        const ObservedPtr<RDReportObject> living(&object);
        // The section must reach down to the lower edge of the border, which can lie below the
        // object itself. This may end the object, and the record below refers to it, hence
        // `living`.
        fitSection(sectionOf(object), object.getBorderFormat().getAdornedRect(object.getRect()).bottom);
        if (!living) return;
    }
    RDObjectRectChangeData record(object, sectionOf(object), oldBorderRect, changedByHost,
                                  wasFormatDependent);
    announce(object, ReportChange::objectMoved, &record);
}

void announceNewFormat(RDReportObject& object) {
    // Takes the format dependence after the change, whereas `announceNewRect` is given the one
    // from before.
    RDObjectFormatChangeData record(object, object.isFormatDependent());
    announce(object, ReportChange::objectFormat, &record);
}

void ObjectBorder::change(Owner& object, const std::function<void(RDAdornmentType&)>& apply) const {
    requireEditable(sectionOf(object));
    // Both values go into the change record and must be read before `apply`, which can alter them.
    const RECT oldRect = object.getBorderRect();
    const bool wasFormatDependent = object.isFormatDependent();
    apply(object.borderToChange());
    // Moves an object whose border would leave the section. Lines and boxes keep their ends.
    if (!object.isDrawingObject()) object.makeRoomForBorder();
    announceNewRect(object, oldRect, wasFormatDependent);
}

void ObjectFormat::change(Owner& object, const std::function<void(RDReportObjectFormat&)>& apply) const {
    requireEditable(sectionOf(object));
    apply(object.formatToChange());
    // Changes made in a format event stay silent. Border changes, in contrast, are announced even
    // then.
    if (!object.isInFormatEvent()) announceNewFormat(object);
}

void ReportObjectMembers::Name(RDReportObject& object, TextView name) {
    requireDesign(sectionOf(object));
    object.getName();
    // An empty name is refused before the model is asked to rename anything. If the model declines
    // the name, the host gets the same refusal and no announcement is made.
    require(!name.empty() && reportOf(object).renameObject(object, name), refusal::invalidName,
            rulesForNames);
    announceNewName(object);
}

host::QVObjectKind ReportObjectMembers::Kind(RDReportObject& object) {
    switch (object.kind().record) {
        case ReportObjectRecord::field:
            return host::qvFieldObject;
        case ReportObjectRecord::text:
            return host::qvTextObject;
        case ReportObjectRecord::line:
            return host::qvLineObject;
        case ReportObjectRecord::box:
            return host::qvBoxObject;
        case ReportObjectRecord::subreport:
            return host::qvSubreportObject;
        case ReportObjectRecord::ole:
            return host::qvOleObject;
        case ReportObjectRecord::chart:
            return host::qvGraphObject;
        case ReportObjectRecord::crossTab:
            return host::qvCrossTabObject;
        case ReportObjectRecord::blobField:
            return host::qvBlobFieldObject;
        case ReportObjectRecord::map:
            return host::qvMapObject;
        case ReportObjectRecord::olapGrid:
        case ReportObjectRecord::olapGrid2:
        case ReportObjectRecord::olapGrid3:
            return host::qvOlapGridObject;
        default:
            // A kind without a counterpart for hosts gives the enum's zero value, not an error.
            return {};
    }
}

void ReportObjectMembers::Left(RDReportObject& object, LONG left) {
    requireEditable(sectionOf(object));
    requireBetween(left, 0, maxLength);
    // Hosts give the position of the border, but the rectangle is that of the object, so the
    // object is moved by the difference. With the border at 80 and the object at 100, a new `Left`
    // of 200 moves the object by 120 to 220.
    const LONG distance = left - Left(object);
    if (RDDrawingObject* drawing = drawingIn(object)) return moveDrawing(*drawing, {distance, 0});
    const RECT rect = object.getRect();
    const LONG start = rect.left + distance;
    // A text can get another size at its new place, so the right and bottom edges are computed
    // from `size`, not shifted. If the text stays where it is, its size is left alone.
    const SIZE size = object.isTextObject() && distance != 0
                          ? sizeWhenMoved(static_cast<const RDTextObject&>(object), start)
                          : object.getSize();
    moveObject(object, object.withRoomForBorder({start, rect.top, start + size.cx, rect.top + size.cy}));
}

void ReportObjectMembers::Top(RDReportObject& object, LONG top) {
    requireEditable(sectionOf(object));
    // A negative position has a refusal of its own; one beyond `maxLength` gives E_INVALIDARG.
    requireBetween(top, 0, maxLength, top < 0 ? refusal::negativeValue : Outcome(E_INVALIDARG));
    const LONG distance = top - Top(object);
    if (RDDrawingObject* drawing = drawingIn(object)) return moveDrawing(*drawing, {0, distance});
    const RECT rect = object.getRect();
    moveObject(object, object.withRoomForBorder(
                           {rect.left, rect.top + distance, rect.right, rect.bottom + distance}));
}

LONG ReportObjectMembers::Width(RDReportObject& object) {
    const RDDrawingObject* const drawing = drawingIn(object);
    return drawing ? drawing->endPoint().x - drawing->getPosition().x : object.getWidth();
}

LONG ReportObjectMembers::Height(RDReportObject& object) {
    const RDDrawingObject* const drawing = drawingIn(object);
    // The end may count from the top of another section and so be the smaller number: a start at
    // 500 and an end at 100 give 400.
    return drawing ? std::abs(drawing->endPoint().y - drawing->getPosition().y) : object.getHeight();
}

void ReportObjectMembers::Width(RDReportObject& object, LONG width) {
    requireEditable(sectionOf(object));
    // Hosts get no error for a grid; the value is ignored.
    if (!hasOwnSize(object)) return;
    require(width >= minObjectLength, E_INVALIDARG, tooShort);
    if (RDDrawingObject* drawing = drawingIn(object))
        return stretchDrawing(*drawing,
                              {drawing->getPosition().x + soundLength(width), drawing->endPoint().y});
    RECT rect = object.getRect();
    rect.right = rect.left + soundLength(width);
    if (auto* text = objectCast<RDTextObject>(&object)) keepLinesWithin(*text, width);
    keepGivenHeight(object, true);
    moveObject(object, rect);
}

void ReportObjectMembers::Height(RDReportObject& object, LONG height) {
    requireEditable(sectionOf(object));
    if (!hasOwnSize(object)) return;
    // Lines and boxes may have a height of 0, as a horizontal line does.
    require(height >= (object.isDrawingObject() ? 0 : minObjectLength), E_INVALIDARG, tooShort);
    if (RDDrawingObject* drawing = drawingIn(object))
        return stretchDrawing(*drawing,
                              {drawing->endPoint().x, drawing->getPosition().y + soundLength(height)});
    // A height given by the host ends the automatic growth of a text; otherwise the text could
    // outgrow it again. Setting `CanGrow` may announce the format, so the text may be gone
    // afterwards.
    if (auto* text = objectCast<RDTextObject>(&object); text && text->growsForLines()) {
        const ObservedPtr<RDTextObject> living(text);
        text->setGrowsForLines(false);
        CanGrow(object, false);
        if (!living) return;
    }
    keepGivenHeight(object, false);
    // Read after the growth is switched off, so that the rectangle is the current one.
    RECT rect = object.getRect();
    rect.bottom = rect.top + soundLength(height);
    moveObject(object, rect);
}

void ReportObjectMembers::CssClass(RDReportObject& object, TextView name) {
    ObjectFormat{}.change(object, [&](RDReportObjectFormat& format) {
        format.cssClass = name;
        // Clears the formula for the class along with setting the name, so that no formula
        // competes with it.
        format.setConditionFormula(nullptr, Id::cssClassText);
    });
}

host::QVRotationAngle ReportObjectMembers::TextRotationAngle(RDReportObject& object) {
    const auto found = std::ranges::find(rotationDegrees, object.getObjectFormat().rotation);
    // A stored rotation that isn't in the table is shown as unrotated.
    return found == std::end(rotationDegrees) ? host::qvRotate0
                                              : static_cast<host::QVRotationAngle>(found - rotationDegrees);
}

void ReportObjectMembers::TextRotationAngle(RDReportObject& object, host::QVRotationAngle angle) {
    requireMember(angle);
    const WORD before = object.getObjectFormat().rotation;
    // Setting the present angle succeeds even when the object can't be edited, because the check
    // for that comes with the change.
    if (before == rotationDegrees[angle]) return;
    // True if exactly one of the two angles is upright: from 0 to 90 the sides are exchanged, from
    // 90 to 270 they aren't.
    const bool liesOnSide = (before == 0) != (angle == host::qvRotate0);
    // Decided before the change, because `isAsLargeAsLines` goes by the present rotation. Null
    // means that the size stays.
    const ObservedPtr<RDReportObject> turned(liesOnSide && isAsLargeAsLines(object) ? &object : nullptr);
    ObjectFormat{}.change(object, [&](RDReportObjectFormat& format) {
        format.rotation = rotationDegrees[angle];
        // Marks the text as changed, because the rotation has changed the length of its lines.
        if (auto* text = objectCast<RDTextObject>(&object)) text->contentChanged();
    });
    if (!turned) return;
    const RECT rect = turned->getRect();
    // The upper left corner stays. An object of 2000 by 240 at (100, 300) gets the right edge 340
    // and the bottom edge 2300.
    moveObject(*turned.get(), {rect.left, rect.top, rect.left + rect.height(), rect.top + rect.width()});
}

}  // namespace varnock
