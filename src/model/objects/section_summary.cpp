/*
 * Swaps the area pair in a copy of a summary's settings and asks the field's owner for a summary
 * with the result.
 */
#include "model/objects/section_summary.h"

#include "fields/definitions/summary_field.h"
#include "model/areas/area_pair.h"
#include "model/areas/section.h"

namespace varnock {

ErrorNumber findSummaryForSection(RDFieldDefinition* field, const RDSection& section,
                                  RDFieldDefinition*& found) {
    found = field;
    const auto* summary = objectCast<RDSummaryFieldDefinition>(field);
    RDAreaPair* pair = section.getAreaPair();
    // A summary already in the section's pair stays as it is, as does any field in a section
    // without a pair.
    if (!summary || !summary->areaPair() || !pair || summary->areaPair() == pair) return errors::none;
    RDFieldDefinition* match = nullptr;
    SummarySettings settings = summary->settings();
    settings.areaPair = pair;
    if (ErrorNumber error = field->owner()->getOrCreateSummaryField(settings, match)) return error;
    found = match;
    return errors::none;
}

}  // namespace varnock
