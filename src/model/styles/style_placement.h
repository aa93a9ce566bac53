// Functions for guidelines and new objects, which all steps of a style use.
#pragma once

#include <vector>

#include "model/areas/ruler.h"
#include "model/report/report_definition.h"

namespace varnock {

class RDTextObject;

// The distance from a column to the lines beside it, and to the ends of lines across the page.
inline constexpr LONG gapToLine = 60;
// The indent of an inner group's name for each group around it.
inline constexpr LONG indentOfGroup = 240;

bool showsSummaryField(const RDReportObject& object);
// Whether the object has no guideline, like pictures, charts, subreports and grids. Such objects stay where
// they are when words move.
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
// Makes sure that the first of at least two lines is empty, if necessary by moving all objects down.
void ensureEmptyFirstLine(RDSection& section);
// Returns a copy of the list, so the caller may move the objects to other guidelines.
std::vector<RDReportObject*> attachedObjects(const RDGuideline& guideline);
// Whether there are only texts on the guideline, and at least one.
bool holdsOnlyTexts(const RDHorizontalGuideline& guideline);
// Returns the line of the column headings: the guideline with the most texts, or the lowest of several with
// equally many. If there are several lines of headings, returns the first. None without texts.
RDHorizontalGuideline* getTextGuideline(const RDSection& section);
// Returns the highest guideline with a summary field.
RDHorizontalGuideline* findSummaryGuideline(const RDSection& section);
// Moves the object from its former guidelines to this one.
void attachToGuideline(RDReportObject& object, RDHorizontalGuideline& guideline);

// Lets the object grow so that words without room wrap, unless there is an object below it.
void letWordsGrow(RDReportObject& object);

// Create an object with the default look on the guideline, beginning at `x`. Return null if something needed
// for it is missing.
RDFieldObject* makeFieldObject(RDFieldDefinition& field, RDSection& section, RDHorizontalGuideline& guideline,
                               LONG x);
RDTextObject* makeTextObject(const CString& text, RDSection& section, RDHorizontalGuideline& guideline,
                             LONG x);

}  // namespace varnock
