// How hosts name areas and sections: "RH", "PH", "GH2", "D", "GF2", "RF" and "PF" are areas, and letters
// behind them count their sections, as in "GH2b".
#pragma once

#include "automation/frame/arguments.h"

namespace varnock {

class RDArea;
class RDSection;

// Each answers none for a text that names nothing.
RDArea* findAreaByCode(const RDReportDefinition& report, TextView code);
// By its name, where letter case counts, else by its short name.
RDSection* findSectionByText(const RDReportDefinition& report, TextView text);
// By its name in any letter case, its letters, or its short name.
RDSection* findSectionByText(const RDArea& area, TextView text);

// Its object, its position from 1, or a text.
RDSection& resolveSectionArgument(const RDReportDefinition& report, const Argument& section);

}  // namespace varnock
