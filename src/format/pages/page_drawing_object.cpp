#include "format/pages/page_drawing_object.h"

#include <algorithm>

#include "fields/definitions/formula_field_base.h"
#include "format/records/format_registry.h"
#include "model/objects/drawing_object.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

constexpr WORD pageLineTag = 67;
constexpr WORD pageBoxTag = 68;

bool hasAllEdges(const PFPageDrawingObject& drawing) {
    return !drawing.object->isBoxObject() ||
           (static_cast<const RDBoxObject*>(drawing.object)->isClosedAtPageBreak() &&
            !drawing.format->openAtPageBreak);
}

}  // namespace

ErrorNumber PFPageDrawingObject::create(RDDrawingObject& object, RecordCursor* cursor,
                                        std::span<const PFPageDrawingObject> begun,
                                        PFPageDrawingObject& made) {
    made.object = &object;
    made.start = object.getPosition();
    made.end = object.endPoint();
    const auto before = std::ranges::find(begun, &object, &PFPageDrawingObject::object);
    if (before != begun.end()) {
        made.format = before->format;
        made.border = before->border;
        return errors::none;
    }
    if (ErrorNumber error = object.getObjectFormat().evaluateConditions(cursor, {}, made.format))
        return error;
    return object.getBorderFormat().evaluate(cursor, {}, made.border);
}

bool PFPageDrawingObject::hasFormatsOfFormulas() const {
    return format != &object->getObjectFormat() || border != &object->getBorderFormat();
}

void PFPageDrawingObject::draw(CZDrawContext& context, POINT origin) const {
    if (!format->visible) return;
    const RECT rect{origin.x + start.x, origin.y + start.y, origin.x + end.x, origin.y + end.y};
    const bool hasTop = isTopClosed || hasAllEdges(*this);
    const bool hasBottom = (isBottomClosed || hasAllEdges(*this)) && !hasNoBottom;
    if (hasTop && hasBottom) return border->draw(rect, context);
    RDAdornmentTypeInstance opened(*border);
    if (!hasTop) opened.topLineStyle = QVLineStyle::none;
    if (!hasBottom) opened.bottomLineStyle = QVLineStyle::none;
    opened.draw(rect, context);
}

void PFPageDrawingObject::recordFormatUse(FormatRegistry& registry) const {
    if (format->visible) registry.registerObject(*object, *format, *border);
}

ErrorNumber PFPageDrawingObject::writePageRecord(FormatRegistry& registry) const {
    if (!format->visible) return errors::none;
    PageRecord record(registry, object->isBoxObject() ? pageBoxTag : pageLineTag, LengthWidth::one);
    record.point(start).point(end).packed15(registry.findReportObjectIndex(*object));
    record.packed15(registry.findObjectFormatIndex(*format)).packed15(registry.findBorderIndex(*border));
    if (object->isBoxObject()) {
        record.int8((isTopClosed || hasAllEdges(*this) ? 1 : 0) |
                    (isBottomClosed || hasAllEdges(*this) ? 2 : 0));
    }
    return record.end();
}

}  // namespace varnock
