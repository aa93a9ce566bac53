// What all steps of a style do with guidelines and new objects.
#pragma once

#include <vector>

#include "model/areas/ruler.h"
#include "model/report/report_definition.h"

namespace varnock {

class RDTextObject;

// From a column to the lines beside it, and to the ends of those across the page.
inline constexpr LONG gapToLine = 60;
// Of an inner group's name, for each group around it.
inline constexpr LONG indentOfGroup = 240;

bool showsSummaryField(const RDReportObject& object);
// Pictures, charts, subreports and grids have no guideline: words move, and these stay.
bool isFixed(const RDReportObject& object);
// Whether one is above or below the other, or beside it, if they don't cover each other.
constexpr bool shareColumn(const RECT& one, const RECT& other) {
    return one.left < other.right && other.left < one.right;
}
constexpr bool shareLine(const RECT& one, const RECT& other) {
    return one.top < other.bottom && other.top < one.bottom;
}
// None for an area without sections.
RDSection* firstSection(const RDArea& area);
RDSection* lastSection(const RDArea& area);
// The last one that nothing hides or, if all may be hidden, the last.
RDSection* lastShownSection(const RDArea& area);

// The section's guidelines; objects are put on new ones first where there are none.
RDVerticalRulerDefinition& guidelinesOf(RDSection& section);
// New ones come above the others.
void ensureGuidelines(RDSection& section, std::size_t count);
// Of two at least; all objects move down for it.
void ensureEmptyFirstLine(RDSection& section);
// The objects may be moved to other guidelines meanwhile.
std::vector<RDReportObject*> attachedObjects(const RDGuideline& guideline);
// False without any.
bool holdsOnlyTexts(const RDHorizontalGuideline& guideline);
// The one with the most texts; of equal ones the lower one, but the first of several
// lines of headings. None without texts.
RDHorizontalGuideline* getTextGuideline(const RDSection& section);
// The highest one with a summary field.
RDHorizontalGuideline* findSummaryGuideline(const RDSection& section);
// In place of the object's former guideline.
void attachToGuideline(RDReportObject& object, RDHorizontalGuideline& guideline);

// Words without room then go on in another line, unless something stands there.
void letWordsGrow(RDReportObject& object);

// New objects look as the defaults say and stand on the guideline, from x on. None when something is missing
// for one.
RDFieldObject* makeFieldObject(RDFieldDefinition& field, RDSection& section, RDHorizontalGuideline& guideline,
                               LONG x);
RDTextObject* makeTextObject(const CString& text, RDSection& section, RDHorizontalGuideline& guideline,
                             LONG x);

}  // namespace varnock
