// Finds areas and sections by the short names that hosts use. Areas are "RH", "PH", "GH2", "D", "GF2", "RF"
// and "PF"; letters after them count their sections, as in "GH2b".
#pragma once

#include "automation/frame/arguments.h"

namespace varnock {

class RDArea;
class RDSection;

// Finds an area by its short name, such as "GH2". Like `findSectionByText`, returns null if the text names
// nothing.
RDArea* findAreaByCode(const RDReportDefinition& report, TextView code);
// Finds a section by its name, whose case must match, or else by its short name.
RDSection* findSectionByText(const RDReportDefinition& report, TextView text);
// Finds a section of the area by its name in any case, by its letters, such as "b" for the second section, or
// by its short name.
RDSection* findSectionByText(const RDArea& area, TextView text);

// Finds a section by its object, its position from 1, or a text.
RDSection& resolveSectionArgument(const RDReportDefinition& report, const Argument& section);

}  // namespace varnock
