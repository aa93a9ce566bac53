/*
 * Collects the formulas of groups and summaries through one recursive step, which lists a formula
 * only after those nested in it, so evaluating the list from front to back meets dependencies
 * first.
 */
#include "totals/tree/printed_formulas.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "model/groups/group_options.h"
#include "totals/summaries/summary_info.h"

namespace varnock {

void PrintedFormulas::addField(RDFieldDefinition* field) {
    const bool isPrinted =
        field && field->getKind() == FieldKind::formula && field->isEvaluatedWhilePrinting();
    // Marking the field as met before the recursion keeps a shared formula from being listed
    // twice, and stops formulas that refer to each other from recursing forever.
    if (!isPrinted || !met_.insert(field).second) return;
    FieldCollector used(FieldCollector::Choice::printTimeFormulas);
    field->collectFields(used);
    for (RDFieldDefinition* inner : used.fields()) addField(inner);
    formulas_.push_back(static_cast<RDFormulaFieldDefinition*>(field));
}

void PrintedFormulas::addGroup(const RDGroupOptions& options) {
    addField(options.conditionField());
    if (options.hasSpecialGroupOrder()) addField(options.orderFormula());
    if (options.useGroupNameFormula()) addField(options.groupNameFormula());
}

void PrintedFormulas::addSummaries(const DSSummaryInfoList& summaries) {
    for (const DSSummaryInfo& summary : summaries) {
        addField(summary.summarizedField());
        addField(summary.secondField());
    }
}

}  // namespace varnock
