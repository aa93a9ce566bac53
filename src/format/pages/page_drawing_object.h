// Lines and boxes on a page. They belong to the page and not to a section, because they may extend over many
// sections.
#pragma once

#include <span>

#include "fields/formats/object_format.h"
#include "model/borders/border.h"

namespace varnock {

class FormatRegistry;
class RDDrawingObject;
class RDSection;
class RecordCursor;

// A line or a box, depending on its report object.
struct PFPageDrawingObject {
    // Makes the drawing as designed, with points relative to its start and end sections. Copies the formats
    // if the drawing is in `begun`, otherwise evaluates them. Without a cursor, no formulas run.
    static ErrorNumber create(RDDrawingObject& object, RecordCursor* cursor,
                              std::span<const PFPageDrawingObject> begun, PFPageDrawingObject& made);
    bool hasFormatsOfFormulas() const;

    RDDrawingObject* object = nullptr;
    CountedPtr<const RDReportObjectFormatInstance> format;
    CountedPtr<const RDAdornmentTypeInstance> border;
    // On a finished page, in twips from the corner of its content.
    POINT start;
    POINT end;
    // Only for boxes: an edge is open where a page or column break divides the box.
    bool isTopClosed = true;
    bool isBottomClosed = true;
    // Whether another line covers the bottom edge.
    bool hasNoBottom = false;

    void draw(CZDrawContext& context, POINT origin) const;
    void recordFormatUse(FormatRegistry& registry) const;
    ErrorNumber writePageRecord(FormatRegistry& registry) const;
};

}  // namespace varnock
