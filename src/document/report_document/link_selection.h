// The conditions that a subreport's links put into its selection, and how links are carried over to another
// report that takes its place.
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;
class RDPromptingVarLinkObject;
class RDReportDefinition;
class RDSubreportPromptingVarLinkObject;
enum class SpecialFormula : WORD;

// Which selection has the condition of a link that compares the field.
SpecialFormula selectionByLinkTo(const RDFieldDefinition& field);

// The other report's field of that kind, name and type; none when it has none.
RDFieldDefinition* findMatchingField(const RDFieldDefinition& field, RDReportDefinition& other);

// Makes links from the same main fields into the new report, which gets the parameters that it lacks and the
// links' conditions. The old links stay as they are. `matchedField`: one of the new ones compares a field.
ErrorNumber relinkImportedSubreport(const RDPromptingVarLinkObject& oldLinks, RDReportDefinition& subreport,
                                    std::unique_ptr<RDSubreportPromptingVarLinkObject>& links,
                                    bool& matchedField);

// Adds "(field = parameter)" for each link that compares a field to the record or the group selection.
ErrorNumber buildLinkSelection(RDReportDefinition& subreport, const RDPromptingVarLinkObject& links);
// Adds "field=parameter" for one link. The text stays when it doesn't compile.
ErrorNumber addLinkSelection(RDReportDefinition& subreport, const RDFieldDefinition& field,
                             const RDFieldDefinition& parameter);
// A subreport's new selection keeps what its links have added to the former one, unless it says itself what
// their parameters choose. Otherwise each record of the main report would have the rows of all.
void keepLinkSelection(RDReportDefinition& subreport, SpecialFormula which);
// Removes what `buildLinkSelection` or `addLinkSelection` has added, where "and" joins it to the rest.
void removeLinkSelection(RDReportDefinition& subreport, const RDFieldDefinition& field,
                         const RDFieldDefinition& parameter);

}  // namespace varnock
