// The ready-made looks of a report. Taking one lays the report out anew: headings, group names and totals get
// their fonts, borders and places, and lines and boxes that were there before go.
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

// Takes the style in `reportFormatStyle`. What can't be made is left out; reports of labels and columns are
// only put on guidelines.
void applyReportStyle(RDReportDefinition& report);

// The title's field is as wide as its words, and so becomes as wide as those of a new title, unless somebody
// has given it another width.
void followTitle(RDReportDefinition& report, const CString& before);

// The largest right edge of all objects, with their borders.
LONG getWidestSectionContent(const RDReportDefinition& report);
bool sectionHasSummaryField(const RDSection& section);

}  // namespace varnock
