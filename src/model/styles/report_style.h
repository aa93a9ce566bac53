// The ready-made styles of a report. Applying one changes the whole layout: headings, group names and totals
// get their fonts, borders and places, and earlier lines and boxes are deleted.
#pragma once

#include "platform/base/types.h"
#include "platform/text/string.h"

namespace varnock {

class RDReportDefinition;
class RDReportObject;
class RDSection;

enum class QVReportFormatStyle : LONG {
    standard = 0,
    leadingBreak = 1,
    trailingBreak = 2,
    table = 3,
    dropTable = 4,
    executiveLeadingBreak = 5,
    executiveTrailingBreak = 6,
    shading = 7,
    redBlueBorder = 8,
    maroonTealBox = 9
};

// Applies the style in `reportFormatStyle`. Leaves out objects that can't be made. Labels and reports in
// several columns are only arranged on guidelines.
void applyReportStyle(RDReportDefinition& report);

// Makes the title's field as wide as the new title, if it was as wide as the title `before`. Keeps any other
// width, which somebody has set.
void followTitle(RDReportDefinition& report, const CString& before);

// Returns the largest right edge of all objects, with their borders.
LONG getWidestSectionContent(const RDReportDefinition& report);
bool sectionHasSummaryField(const RDSection& section);

}  // namespace varnock
