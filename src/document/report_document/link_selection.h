// The conditions that a subreport's links add to its selection, and the transfer of links to a report that
// replaces the subreport.
#pragma once

#include <memory>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;
class RDPromptingVarLinkObject;
class RDReportDefinition;
class RDSubreportPromptingVarLinkObject;
enum class SpecialFormula : WORD;

// Returns which selection, that of records or that of groups, contains the condition of a link that compares
// `field`.
SpecialFormula selectionByLinkTo(const RDFieldDefinition& field);

// Returns the other report's field of the same kind, name and type, or null if there is none.
RDFieldDefinition* findMatchingField(const RDFieldDefinition& field, RDReportDefinition& other);

// Creates the links of a subreport that was imported again, from the same fields of the main report as in
// `oldLinks`. Adds missing parameters and the links' conditions to `subreport`. Sets `matchedField` if a link
// compares a field of the subreport.
ErrorNumber relinkImportedSubreport(const RDPromptingVarLinkObject& oldLinks, RDReportDefinition& subreport,
                                    std::unique_ptr<RDSubreportPromptingVarLinkObject>& links,
                                    bool& matchedField);

// Adds "(field = parameter)" to the record or group selection for each link that compares a field.
ErrorNumber buildLinkSelection(RDReportDefinition& subreport, const RDPromptingVarLinkObject& links);
// Adds "field=parameter" for one link. Keeps the new text even if it doesn't compile.
ErrorNumber addLinkSelection(RDReportDefinition& subreport, const RDFieldDefinition& field,
                             const RDFieldDefinition& parameter);
// Adds the conditions of the subreport's links to a new selection formula, except for links whose parameters
// the formula already uses. A link without a condition would have no effect.
void keepLinkSelection(RDReportDefinition& subreport, SpecialFormula which);
// Removes the condition that `buildLinkSelection` or `addLinkSelection` has added, if "and" joins it to the
// rest.
void removeLinkSelection(RDReportDefinition& subreport, const RDFieldDefinition& field,
                         const RDFieldDefinition& parameter);

}  // namespace varnock
