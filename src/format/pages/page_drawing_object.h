// Lines and boxes. They may run through many sections, so the page places them, not a section.
#pragma once

#include <span>

#include "fields/formats/object_format.h"
#include "model/borders/border.h"

namespace varnock {

class FormatRegistry;
class RDDrawingObject;
class RDSection;
class RecordCursor;

// A line or a box, as its report object says.
struct PFPageDrawingObject {
    // As it is designed: the points are those in its start and its end section. One that began before has its
    // formats from there. Without a cursor no formula runs.
    static ErrorNumber create(RDDrawingObject& object, RecordCursor* cursor,
                              std::span<const PFPageDrawingObject> begun, PFPageDrawingObject& made);
    bool hasFormatsOfFormulas() const;

    RDDrawingObject* object = nullptr;
    CountedPtr<const RDReportObjectFormatInstance> format;
    CountedPtr<const RDAdornmentTypeInstance> border;
    // On a finished page, in twips from the corner of its content.
    POINT start;
    POINT end;
    // Of boxes. An edge is open where a page or column divides the box.
    bool isTopClosed = true;
    bool isBottomClosed = true;
    // Another line covers the bottom edge.
    bool hasNoBottom = false;

    void draw(CZDrawContext& context, POINT origin) const;
    void recordFormatUse(FormatRegistry& registry) const;
    ErrorNumber writePageRecord(FormatRegistry& registry) const;
};

}  // namespace varnock
