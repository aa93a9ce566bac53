/*
 * Takes snapshots of field definitions and later compares them with the live definitions, to tell
 * whether values that were already read or computed still apply. Constructors and the `take`
 * functions copy the settings that matter, and `isChanged` checks them against the field to which
 * the item still refers. Changes in other fields reach summaries and running totals through the
 * list of changed fields. Selections are compared as a whole list of formulas, and each comparison
 * also stores the new state, so its result can be obtained only once.
 */
#include "records/items/field_items.h"

#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "model/report/report_definition.h"
#include "rows/values/field_values.h"

namespace varnock {

bool dependsOnChanges(const RDFieldDefinition* field, const ChangedFields& changed) {
    // An empty list is answered at once, without walking through the field's dependencies.
    return field && !changed.empty() && field->dependsOnAnyOf(changed);
}

// --- Any field

AnalysisFieldItem::AnalysisFieldItem(RDFieldDefinition* of, FieldClaim claim) : field(of, claim) {
    takeShape();
}

void AnalysisFieldItem::takeShape() {
    // Without a field the shape is empty, which also discards the shape stored before.
    shape = field ? ValueShape{field->valueType(), field->valueLength()} : ValueShape();
}

bool AnalysisFieldItem::isInUse() const noexcept {
    return field && field->useCount() > 0;
}

bool AnalysisFieldItem::hasOtherShape() const {
    // False for a deleted field, so callers that treat deletion as a change must test `field`
    // themselves.
    return field && shape != ValueShape{field->valueType(), field->valueLength()};
}

// --- Columns

namespace {

CString expressionTextOf(const RDFieldDefinition* field) {
    const auto* expression = objectCast<RDSQLExpressionFieldDefinition>(field);
    // Plain database fields give an empty text, so the comparison in `isChanged` has no effect on
    // them.
    return expression ? expression->sqlText() : CString();
}

}  // namespace

AnalysisDatabaseFieldItem::AnalysisDatabaseFieldItem(RDFieldDefinition* of)
    : AnalysisFieldItem(of, FieldClaim::hold),
      beforeReading(of && of->isEvaluatedBeforeReading()),
      expressionText(expressionTextOf(of)) {}

bool AnalysisDatabaseFieldItem::isConstant() const {
    // Memos and blobs are excluded even if they are evaluated before reading.
    return beforeReading && field && !isMemoOrBlobType(field->valueType());
}

bool AnalysisDatabaseFieldItem::isChanged() const {
    // A missing field counts as unchanged here, unlike for formulas and running totals.
    return field && (hasOtherShape() || beforeReading != field->isEvaluatedBeforeReading() ||
                     expressionText != expressionTextOf(field.get()));
}

// --- Formulas

AnalysisFormulaFieldItem::AnalysisFormulaFieldItem(RDFormulaFieldDefinitionBase* of, EvaluationTime time)
    : AnalysisFieldItem(of), evaluationTime(time) {
    refresh();
}

RDFormulaFieldDefinitionBase* AnalysisFormulaFieldItem::formula() const noexcept {
    // The cast isn't checked. The constructor accepts only formulas, and loading checks the
    // field's kind before it takes the text.
    return static_cast<RDFormulaFieldDefinitionBase*>(field.get());
}

void AnalysisFormulaFieldItem::takeText() {
    // Drops the code first, so that `isChanged` compares the text until `refresh` stores new code.
    code_.reset();
    takeShape();
    // Without a field, the text, syntax and side effects of the last snapshot are kept.
    if (!field) return;
    text_ = formula()->text();
    syntax_ = formula()->syntax();
    // Both kinds of variables count, since other formulas can read either.
    hadSideEffects_ = formula()->facts().usesNonLocalVariables || formula()->facts().usesSharedVariables;
}

void AnalysisFormulaFieldItem::refresh() {
    takeText();
    // Must follow `takeText`, which clears the code.
    if (field) code_ = formula()->code();
}

bool AnalysisFormulaFieldItem::isChanged() const {
    if (!field || hasOtherShape()) return true;
    // With stored code, the code alone decides, and a different text isn't looked at. Without it,
    // the text and the syntax must both match.
    if (code_) return formula()->isCodeDifferent(code_.get());
    return formula()->text() != text_ || formula()->syntax() != syntax_;
}

// --- Summaries and running totals

void SummaryOperationItem::take(const RDFieldDefinition& field) {
    // The cast isn't checked, so the caller must pass a summary or a running total.
    const auto& summary = static_cast<const RDSummaryFieldDefinitionBase&>(field);
    summarizedField.set(summary.getSummarizedField());
    secondaryField.set(summary.getSecondaryField());
    operation = summary.operation();
    operationParameter = summary.operationParameter();
    hierarchicalType = summary.hierarchicalSummaryType();
    isPercentage = summary.isPercentage();
    percentageOfLevel = summary.percentageOfLevel();
    crossTabPercentageKind = summary.crossTabPercentageKind();
}

bool SummaryOperationItem::isChanged(const RDFieldDefinition& field, const ChangedFields& changed) const {
    const auto& summary = static_cast<const RDSummaryFieldDefinitionBase&>(field);
    // `computation()` covers the summarized and secondary fields, the operation and its parameter.
    // The level matters only for percentages: a change from 1 to 2 is ignored if `isPercentage` is
    // false and the cross-tab kind is 0. The last test catches edits to fields on which the
    // summary depends, even if its own settings are the same.
    return summary.computation() != computation() || summary.hierarchicalSummaryType() != hierarchicalType ||
           summary.isPercentage() != isPercentage ||
           summary.crossTabPercentageKind() != crossTabPercentageKind ||
           ((isPercentage || crossTabPercentageKind != 0) &&
            summary.percentageOfLevel() != percentageOfLevel) ||
           dependsOnChanges(&summary, changed);
}

namespace {

std::int16_t groupIndexOf(const RDSummaryFieldDefinition& summary) {
    const auto* pair = static_cast<const RDAreaPair*>(summary.areaPair());
    const RDReportDefinition* report = pair ? pair->reportDefinition() : nullptr;
    // A summary without an area pair, or whose pair belongs to no report, gets `noGroup`.
    return report ? static_cast<std::int16_t>(report->findAreaPair(*pair))
                  : AnalysisSummaryFieldItem::noGroup;
}

}  // namespace

AnalysisSummaryFieldItem::AnalysisSummaryFieldItem(RDSummaryFieldDefinition* of) : AnalysisFieldItem(of) {
    // An item made for loading has no summary yet and keeps its defaults.
    if (!of) return;
    groupIndex = groupIndexOf(*of);
    crossTab = of->crossTab();
    computes.take(*of);
}

bool AnalysisSummaryFieldItem::isChanged(const RDSummaryFieldDefinition& summary,
                                         const ChangedFields& changed) const {
    // The group is compared by its position, so a summary whose area pair moves from index 1 to 2
    // counts as changed. Cross-tabs are compared by identity.
    return groupIndexOf(summary) != groupIndex || summary.crossTab() != crossTab.get() || hasOtherShape() ||
           computes.isChanged(summary, changed);
}

bool AnalysisSummaryFieldItem::hasValuesOf(const AnalysisSummaryFieldItem& other) const {
    // Two items that have both lost their summarized field could otherwise look equal, because
    // both references would be null. The group, the cross-tab and the percentage settings aren't
    // compared here.
    return computes.summarizedField && computes.computation() == other.computes.computation() &&
           shape == other.shape;
}

AnalysisRunningTotalFieldItem::Condition::Condition(const RDRunningTotalCondition* condition) {
    // No condition gives the same state as a condition of kind `none`.
    if (!condition) return;
    kind = condition->kind();
    field.set(kind == QVRunningTotalCondition::formula ? condition->formula() : condition->field());
    // The level is set to 0 for other kinds, so that a leftover level in the report can't make two
    // equal conditions differ.
    groupLevel = kind == QVRunningTotalCondition::changeOfGroup ? condition->groupLevel() : 0;
}

bool AnalysisRunningTotalFieldItem::Condition::isEqual(const Condition& other) const {
    // Fields are compared by identity, so editing a condition's formula in place makes no
    // difference here.
    return kind == other.kind && field.get() == other.field.get() && groupLevel == other.groupLevel;
}

AnalysisRunningTotalFieldItem::AnalysisRunningTotalFieldItem(RDRunningTotalFieldDefinition& of)
    : AnalysisFieldItem(&of), evaluateCondition(of.evaluateCondition()), resetCondition(of.resetCondition()) {
    computes.take(of);
}

bool AnalysisRunningTotalFieldItem::isChanged(const ChangedFields& changed) const {
    const auto* total = static_cast<const RDRunningTotalFieldDefinition*>(field.get());
    // A deleted running total counts as changed. This test must come first, because the others use
    // `total`.
    return !total || hasOtherShape() || computes.isChanged(*total, changed) ||
           !evaluateCondition.isEqual(Condition(total->evaluateCondition())) ||
           !resetCondition.isEqual(Condition(total->resetCondition()));
}

// --- Selections

namespace {

// Returns the selection formula, followed by the formulas that it uses. Returns nothing if the selection is
// empty.
std::vector<RDFormulaFieldDefinitionBase*> formulasOfSelection(RDFormulaFieldDefinitionBase* selection) {
    std::vector<RDFormulaFieldDefinitionBase*> formulas;
    // An empty text is treated like a missing selection, so switching between the two isn't a
    // change.
    if (!selection || selection->text().empty()) return formulas;
    FieldCollector used;
    selection->collectFields(used);
    for (RDFieldDefinition* field : used.fields()) {
        // The collector's order is kept, because `compare` takes the first entry for the selection
        // itself.
        if (field->isFormulaBased()) formulas.push_back(static_cast<RDFormulaFieldDefinitionBase*>(field));
    }
    return formulas;
}

}  // namespace

void AnalysisSelectionItem::take(RDFormulaFieldDefinitionBase* formula, bool ignoresCase) {
    formulas_.clear();
    // Constructing each item stores the formula's current text and code.
    for (RDFormulaFieldDefinitionBase* used : formulasOfSelection(formula)) formulas_.emplace_back(used);
    ignoresCase_ = ignoresCase;
}

bool AnalysisSelectionItem::compare(RDFormulaFieldDefinitionBase* formula, bool ignoresCase) {
    const std::vector<RDFormulaFieldDefinitionBase*> now = formulasOfSelection(formula);
    // Compares only the first formula if the selection wasn't compiled when it was stored, because the
    // formulas that it uses weren't known then.
    const bool wasCompiled = formulas_.empty() || formulas_.front().hasCode();
    const auto isSame = [](const AnalysisFormulaFieldItem& item, const RDFormulaFieldDefinitionBase* used) {
        // The formula must be the same object and also be unchanged since its snapshot.
        return item.formula() == used && !item.isChanged();
    };
    // The lists must agree in length and order: a stored S, A against a current S, B is a change
    // even if S is the same. If S had no code, only S is compared, and a selection that has since
    // been removed counts as changed.
    bool isChanged = wasCompiled ? !std::ranges::equal(formulas_, now, isSame)
                                 : now.empty() || !isSame(formulas_.front(), now.front());
    // A new case setting matters only if one of the current formulas compares strings.
    if (ignoresCase != ignoresCase_ &&
        std::ranges::any_of(now, &RDFieldDefinition::dependsOnStringComparison))
        isChanged = true;
    // Must come after the comparison, because it replaces the stored formulas. A second call with
    // nothing edited in between then starts from the current state.
    take(formula, ignoresCase);
    return isChanged;
}

}  // namespace varnock
