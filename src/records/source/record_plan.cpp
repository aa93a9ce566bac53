#include "records/source/record_plan.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "model/areas/area_pair.h"
#include "model/report/report_definition.h"
#include "records/parameters/source_parameters.h"
#include "rows/context/report_context.h"

namespace varnock {

namespace {

const RDFormulaFieldDefinitionBase* asFormula(const RDFieldDefinition* field) {
    return field && field->isFormulaBased() ? static_cast<const RDFormulaFieldDefinitionBase*>(field)
                                            : nullptr;
}

bool hasLastingVariables(const RDFieldDefinition* field) {
    return asFormula(field) && asFormula(field)->reachesVariables();
}

bool changesVariables(const RDFieldDefinition* field) {
    return asFormula(field) && asFormula(field)->facts().usesNonLocalVariables;
}

}  // namespace

void Conditions::add(RDFormulaFieldDefinition* formula) {
    if (!formula) return;
    const bool awaitsCode = !formula->hasCode() && !formula->text().empty();
    if (formula->code() || awaitsCode) formulas_.emplace_back(formula, FieldClaim::observe);
}

bool Conditions::dependsOnFormulas() const {
    return std::ranges::any_of(formulas_, [](const FieldReference& reference) {
        const auto* formula = static_cast<const RDFormulaFieldDefinition*>(reference.get());
        for (std::size_t index = 0; formula && index < formula->getUsedFieldCount(); ++index) {
            if (asFormula(formula->getUsedField(index))) return true;
        }
        return hasLastingVariables(formula);
    });
}

void Conditions::collectFields(FieldCollector& fields) const {
    for (const FieldReference& formula : formulas_) {
        if (formula) formula->collectFields(fields);
    }
}

ErrorNumber Conditions::evaluate(DSRecordCursor& cursor, bool& holds) const {
    holds = true;
    for (const FieldReference& reference : formulas_) {
        auto* formula = static_cast<RDFormulaFieldDefinition*>(reference.get());
        if (!formula || formula->text().empty()) continue;
        if (ErrorNumber error = formula->evaluate(&cursor)) return error;
        holds = formula->result().kind() == FLValueKind::boolean && formula->result().truth();
        if (!holds) break;
    }
    return errors::none;
}

RecordPlan::RecordPlan(const DSReportContext& context, const RecordLayout& layout,
                       const DSDataSourceParameters& parameters) {
    const WORD detailsLevel = context.getDetailsLevel();
    recordSelection.add(context.getRecordSelectionFormula());
    if (RDFormulaFieldDefinition* viewTime = context.getViewTimeSelectionFormula()) {
        (viewTime->isEvaluatedWhilePrinting() ? fetchSelection : recordSelection).add(viewTime);
    }
    groupSelection.add(context.getGroupSelectionFormula());
    for (const auto& alert : parameters.selectedAlerts()) {
        (alert->isDetailLevel() ? alertSelection : groupSelection).add(alert->conditionFormula());
    }

    for (const RDGroupAreaPair* group : context.groups()) {
        const RDGroupOptions& options = group->groupOptions();
        if (!options.isSpecifiedOrderDiscardingOthers() || !options.orderFormula()) continue;
        if (const FieldSlot* slot = layout.find(*options.orderFormula())) discardingOrders.push_back(slot);
    }

    // Lists no alerts if the source selects by alerts, because these have already been triggered.
    alertsByLevel.resize(detailsLevel + 1u);
    for (const auto& alert : context.report().alerts().all()) {
        if (parameters.hasSelection() || !alert->isEnabled() || !alert->conditionFormula()) continue;
        if (alert->isDetailLevel() ? context.includesDetails() : alert->level() < detailsLevel) {
            alertsByLevel[std::min(alert->level(), detailsLevel)].push_back(alert);
        }
    }

    planFormulas(layout);
    for (const RecordArea area : {RecordArea::constantDatabase, RecordArea::printTime}) {
        for (const FieldSlot& slot : layout.slots(area)) {
            const auto kind =
                slot.field ? static_cast<std::size_t>(slot.field->getSpecialVarType()) : specialSlots.size();
            if (kind < specialSlots.size()) specialSlots[kind] = &slot;
        }
    }
}

// Decides which formulas run for all records, not only for selected ones: those that a selection uses and, if
// a selection uses variables, all formulas that use variables.
void RecordPlan::planFormulas(const RecordLayout& layout) {
    const std::span<const FieldSlot> formulas = layout.slots(RecordArea::formula);
    const auto fieldOf = [](const FieldSlot& slot) { return slot.field.get(); };
    FieldCollector asked;
    recordSelection.collectFields(asked);
    alertSelection.collectFields(asked);
    for (const FieldSlot* order : discardingOrders) order->field->collectFields(asked);
    keepsVariables = std::ranges::any_of(asked.fields(), changesVariables) ||
                     std::ranges::any_of(formulas, changesVariables, fieldOf);
    selectsByVariables = std::ranges::any_of(asked.fields(), hasLastingVariables);
    if (selectsByVariables) {
        for (const FieldSlot& slot : formulas) {
            if (hasLastingVariables(slot.field.get())) slot.field->collectFields(asked);
        }
    }
    for (const FieldSlot& slot : formulas) {
        if (!slot.field) continue;
        const bool isAsked = std::ranges::find(asked.fields(), slot.field.get()) != asked.fields().end();
        (isAsked ? formulasToSelectBy : otherFormulas).push_back(&slot);
    }
}

}  // namespace varnock
