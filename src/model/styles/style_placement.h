// Functions for guidelines and new objects, which all steps of a style use.
#pragma once

#include <vector>

#include "model/areas/ruler.h"
#include "model/report/report_definition.h"

namespace varnock {

class RDTextObject;

// The distance from a column to the lines beside it, and to the ends of lines across the page.
inline constexpr LONG gapToLine = 60;
// The distance by which the name of a group is indented from the name of the next outer group.
inline constexpr LONG indentOfGroup = 240;

bool showsSummaryField(const RDReportObject& object);
// Whether the object isn't aligned by a baseline, like pictures, charts, subreports and grids. False for
// lines and boxes.
bool isFixed(const RDReportObject& object);
// Return whether two rectangles that don't overlap are above each other (`shareColumn`) or beside each other
// (`shareLine`).
constexpr bool shareColumn(const RECT& one, const RECT& other) {
    return one.left < other.right && other.left < one.right;
}
constexpr bool shareLine(const RECT& one, const RECT& other) {
    return one.top < other.bottom && other.top < one.bottom;
}
// Return null for an area without sections.
RDSection* firstSection(const RDArea& area);
RDSection* lastSection(const RDArea& area);
// Returns the last section that nothing can hide or, if all can be hidden, the last one.
RDSection* lastShownSection(const RDArea& area);

// Returns the section's guidelines. If there are none, first arranges the objects on new ones.
RDVerticalRulerDefinition& guidelinesOf(RDSection& section);
// Adds guidelines above the others until there are `count`.
void ensureGuidelines(RDSection& section, std::size_t count);
// Makes sure that the section has at least two guidelines, and that no object is on the first one.
void ensureEmptyFirstLine(RDSection& section);
// Returns a copy of the list, so the caller may move the objects to other guidelines.
std::vector<RDReportObject*> attachedObjects(const RDGuideline& guideline);
// Whether there are only texts on the guideline, and at least one.
bool holdsOnlyTexts(const RDHorizontalGuideline& guideline);
// Returns the guideline of the column headings, which is the one with the most texts, or the lowest of
// several with equally many. If the headings have several lines, returns the first. Returns null if the
// section has no texts on guidelines.
RDHorizontalGuideline* getTextGuideline(const RDSection& section);
// Returns the topmost guideline with a summary field.
RDHorizontalGuideline* findSummaryGuideline(const RDSection& section);
// Moves the object from its former guidelines to this one.
void attachToGuideline(RDReportObject& object, RDHorizontalGuideline& guideline);

// Lets the object grow so that words without room wrap, unless there is an object below it.
void letWordsGrow(RDReportObject& object);

// Create an object with the default look on the guideline, beginning at `x`. Return null if there is no
// default font or format for it.
RDFieldObject* makeFieldObject(RDFieldDefinition& field, RDSection& section, RDHorizontalGuideline& guideline,
                               LONG x);
RDTextObject* makeTextObject(const CString& text, RDSection& section, RDHorizontalGuideline& guideline,
                             LONG x);

}  // namespace varnock
