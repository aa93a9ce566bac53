// Looks for faults that would make a run of the report meaningless, before its records are read.
#include "fields/definitions/field_collector.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/summary_field.h"
#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/sort_field.h"
#include "model/objects/subreport_links.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_alert.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// The checks return the first fault they find, so a report with several faults shows them one at a
// time.
constexpr ErrorNumber pageAreasTooLarge{29826};
constexpr ErrorNumber groupNotRecurring{29827};
constexpr ErrorNumber summaryNotRecurring{29830};
constexpr ErrorNumber summaryNotNumeric{29846};
constexpr ErrorNumber formulaWithVariables{29847};
constexpr ErrorNumber totalOfPrintTime{29848};
constexpr ErrorNumber summaryOutsideGroups{29850};
constexpr ErrorNumber conditionMismatched{31430};

// Whether the field's evaluation time is known. A formula has none until it is compiled.
bool hasKnownTime(const RDFieldDefinition& field) {
    // Callers ask this before they ask when a field is evaluated. A formula without code therefore
    // passes their tests instead of being refused on a guess.
    return !field.isFormulaBased() || static_cast<const RDFormulaFieldDefinitionBase&>(field).hasCode();
}

ErrorNumber fail(ErrorNumber error, const RDFieldDefinition& field) {
    return setError(error, 0, field.getName());
}

bool isPageNumber(const RDFieldDefinition& field) {
    using enum QVSpecialVarType;
    const QVSpecialVarType type = field.getSpecialVarType();
    return type == pageNumber || type == totalPageCount || type == pageNofM;
}

// Whether the field needs page numbers. Cross-tabs and charts can't use these, even if they are totalled
// while printing.
bool dependsOnPageNumbers(RDFieldDefinition* field) {
    // Searches all that the field collects, so a page number inside a formula counts too. A null
    // field leaves the collector empty and gives false, which lets callers pass optional formulas.
    FieldCollector used;
    if (field) field->collectFields(used);
    return std::ranges::any_of(used.fields(),
                               [](const RDFieldDefinition* part) { return isPageNumber(*part); });
}

ErrorNumber checkSummary(const RDSummaryFieldDefinition& summary) {
    const ReportAreaPair* place = summary.areaPair();
    // A summary without an area pair is treated as one in a group, so it passes the test of its
    // place.
    const AreaPairKind kind = place ? place->areaPairKind() : AreaPairKind::group;
    // The place is tested before the use count, so a summary in any other kind of area fails even
    // if nothing uses it.
    if (kind != AreaPairKind::group && kind != AreaPairKind::report)
        return fail(summaryOutsideGroups, summary);
    const RDFieldDefinition* field = summary.getSummarizedField();
    // Accepts the summaries of cross-tabs and charts, which can be computed while printing.
    if (summary.useCount() == 0 || !field || summary.crossTab() || summary.valueGrid()) return errors::none;
    const RDFieldDefinition* second = summary.getSecondaryField();
    // The summary is late if either of its fields gets its value while printing. The second field
    // counts only if it is a formula, whereas the summarized field counts whatever its kind.
    const bool isLate =
        (hasKnownTime(*field) && field->isEvaluatedWhilePrinting()) ||
        (second && second->isFormulaBased() && hasKnownTime(*second) && second->isEvaluatedWhilePrinting());
    return isLate ? setError(summaryNotRecurring, 0,
                             summary.getFormulaForm() +
                                 u" needs values that are known only while pages are made. To add them up, "
                                 u"use a variable in a formula.")
                  : errors::none;
}

// Whether the field has a value as soon as a record is read, unlike page numbers and running totals.
bool isKnownWhenRecordsCome(const RDFieldDefinition& field) {
    return !isPageNumber(field) && field.getKind() != FieldKind::runningTotal;
}

ErrorNumber checkRunningTotal(RDRunningTotalFieldDefinition& total) {
    // An unused running total can't spoil the run, so its conditions may be incomplete.
    if (total.useCount() == 0) return errors::none;
    const RDRunningTotalCondition* const conditions[] = {total.evaluateCondition(), total.resetCondition()};
    // Only a condition on the change of a field needs a field; other kinds pass without one. The
    // evaluation condition comes first in the array, so if both have lost their field, the message
    // names that one.
    for (const RDRunningTotalCondition* condition : conditions) {
        if (!condition || condition->kind() != QVRunningTotalCondition::changeOfField || condition->field())
            continue;
        return setError(conditionMismatched, 0,
                        total.getFormulaForm() + u" has lost the field of its " +
                            (condition == total.resetCondition() ? u"reset" : u"evaluation") +
                            u" condition. Choose another condition, or none.");
    }
    // A condition's formula is always accepted. Its field is accepted only if it is neither a page
    // number nor a running total; those two must pass the other tests in the loop below.
    const auto isConditionField = [&](const RDFieldDefinition* field) {
        return std::ranges::any_of(conditions, [&](const RDRunningTotalCondition* condition) {
            return condition && ((condition->field() == field && isKnownWhenRecordsCome(*field)) ||
                                 condition->formula() == field);
        });
    };
    FieldCollector used;
    // Collects what the total depends on, to find values that come too late to be added up record
    // by record.
    total.collectFields(used);
    for (const RDFieldDefinition* field : used.fields()) {
        // The total itself, summaries and custom functions are exempt, even if they are evaluated
        // while printing. For example, a formula evaluated while printing fails if the total adds
        // it up, but passes if it is the formula of the reset condition.
        const bool isAllowed = field == &total || isConditionField(field) ||
                               !field->isEvaluatedWhilePrinting() || field->getKind() == FieldKind::summary ||
                               field->getKind() == FieldKind::customFunction;
        if (!isAllowed) return fail(totalOfPrintTime, *field);
    }
    return errors::none;
}

// Fails if a group shows only the top or bottom N by a total that no longer exists. The total may have been
// deleted with its column.
ErrorNumber checkLimit(const RDReportDefinition& report, const RDGroupAreaPair& group) {
    // A group without a limit passes even if its total is gone, because only the limit needs the
    // total to choose groups.
    if (!group.groupOptions().hasLimit() || report.sortByTotalOf(group)) return errors::none;
    return setError(errors::notSupported, errors::none,
                    group.getDisplayName() +
                        u" shows only the first groups by a total that no longer exists. Choose another "
                        u"total and TopOrBottomNGroupSortOrder, or qvAllGroupsUnsorted.");
}

ErrorNumber checkGridGroup(const RDGroupOptions& group) {
    // A name formula that is present but switched off isn't checked.
    RDFieldDefinition* const names = group.useGroupNameFormula() ? group.groupNameFormula() : nullptr;
    for (RDFieldDefinition* field :
         std::initializer_list<RDFieldDefinition*>{group.conditionField(), group.orderFormula(), names}) {
        // Refuses only page numbers, not everything evaluated while printing. Null entries, such
        // as a missing order formula, pass.
        if (dependsOnPageNumbers(field)) return fail(groupNotRecurring, *field);
    }
    return errors::none;
}

// Covers the groups on each axis of the cross-tabs and the detail groups of the analysis objects.
// These aren't area pairs of the report, so the loop over `groups()` in `checkReport` doesn't
// reach them.
ErrorNumber checkGridGroups(const GridRegistry& grids) {
    for (RDGridObject* grid : grids.crossTabs()) {
        const RDCrossTabObject& crossTab = *asCrossTab(grid);
        for (const GridAxis axis : gridAxes) {
            for (WORD i = 0; i < crossTab.getGroupCount(axis); ++i) {
                if (ErrorNumber error = checkGridGroup(crossTab.getGroupOptions(axis, i))) return error;
            }
        }
    }
    for (RDAnalysisObject* object : grids.analysisObjects()) {
        for (const RDGroupOptions* group : object->detailGroupOptions()) {
            if (ErrorNumber error = checkGridGroup(*group)) return error;
        }
    }
    return errors::none;
}

ErrorNumber checkAnalysis(const RDReportObject& object) {
    // Tests `isGridObject` first, because the cast is valid only for grids. OLAP grids and objects
    // that are neither grids nor analysis objects pass unchecked.
    const bool isCrossTab = object.isGridObject() && !static_cast<const RDGridObject&>(object).isOlapGrid();
    if (!object.isAnalysisObject() && !isCrossTab) return errors::none;
    if (object.isAnalysisObject()) {
        const auto& analysis = static_cast<const RDAnalysisObject&>(object);
        for (const RDFieldDefinition* summary : analysis.drawnSummaries()) {
            const ValueType type = summary->valueType();
            const bool isDate = type == ValueType::date || type == ValueType::dateTime;
            // A drawn value must be a number. A date or date with time is accepted only if the
            // object shows dates, so the same summary can pass in one chart and fail in another.
            if (!isNumericType(type) && !(isDate && analysis.showsDates()))
                return fail(summaryNotNumeric, *summary);
        }
    }
    FieldCollector used;
    object.collectFields(used);
    for (const RDFieldDefinition* field : used.fields()) {
        // Applies to cross-tabs as well as analysis objects, and to each field they collect, not
        // only to drawn values. Variables that are local to a formula don't matter here.
        if (field->usesNonLocalVariablesWhilePrinting()) return fail(formulaWithVariables, *field);
    }
    return errors::none;
}

}  // namespace

ErrorNumber RDReportDefinition::checkReport() const {
    if (const RDPageAreaPair* page = getPageAreaPair()) {
        RECT margins{};
        page_.getMargins(margins);
        // Computes in 64 bits, so that large margins or heights can't overflow. A printable height
        // of 15000 with margins of 500 at top and bottom leaves 14000.
        const std::int64_t room = std::int64_t{page_.getPrintableSize().cy} - margins.top - margins.bottom;
        // Equality fails too, because it leaves nothing for the areas between: with room for
        // 14000, a header of 8000 and a footer of 6000 are refused. The maximum heights are used,
        // as the areas may grow to them.
        if (std::int64_t{page->headerArea().getMaxHeight()} + page->footerArea().getMaxHeight() >= room) {
            return setError(pageAreasTooLarge);
        }
    }
    // Summaries and running totals are checked through the field manager, which also finds those
    // that no object shows. The checks themselves decide whether unused ones matter.
    for (const RDFieldDefinition* field : fieldManager_->getFields(FieldKind::summary)) {
        if (ErrorNumber error = checkSummary(static_cast<const RDSummaryFieldDefinition&>(*field)))
            return error;
    }
    for (RDFieldDefinition* field : fieldManager_->getFields(FieldKind::runningTotal)) {
        if (ErrorNumber error = checkRunningTotal(static_cast<RDRunningTotalFieldDefinition&>(*field)))
            return error;
    }
    for (const RDGroupAreaPair* group : groups()) {
        if (ErrorNumber error = group->groupOptions().checkSpecifiedOrder()) return error;
        if (ErrorNumber error = checkLimit(*this, *group)) return error;
        const RDFieldDefinition* field = group->groupField();
        // Stricter than the test of the order formula below: the group field must be evaluated
        // while reading, whereas the order formula is refused only if it is evaluated while
        // printing.
        if (field && hasKnownTime(*field) && !field->isEvaluatedWhileReading())
            return fail(groupNotRecurring, *field);
        // Refuses a formula that sorts records into specified groups if it is evaluated while printing,
        // because records are sorted before that.
        const RDFieldDefinition* order = group->groupOptions().orderFormula();
        if (order && hasKnownTime(*order) && order->isEvaluatedWhilePrinting())
            return fail(groupNotRecurring, *order);
    }
    if (ErrorNumber error = checkGridGroups(grids_)) return error;
    // Objects come last. The walk returns the first error, which becomes the result of the whole
    // check.
    return walkObjects([](const RDReportObject& object) { return checkAnalysis(object); });
}

// Gathers the fields needed by groups, sorting, grids, used formulas, selections, alerts and
// subreport links, then looks for `field` among them. With `forRecordSort` false, the record sort
// keys don't count, though the field may still be found through another part. Fields that are
// merely placed in a section aren't collected for that reason.
bool RDReportDefinition::reliesOnField(const RDFieldDefinition& field, bool forRecordSort) const {
    FieldCollector needed;
    // Generic, because fields, grids and analysis objects are collected through pointers of
    // different types. It accepts null, so sort keys without a field and conditions without a
    // formula need no test.
    const auto collect = [&](auto* part) {
        if (part) part->collectFields(needed);
    };
    for (const RDGroupAreaPair* group : groups()) group->groupOptions().collectFields(needed, true);
    for (const auto& key : recordSort_.all()) {
        if (forRecordSort) collect(key->getField());
    }
    for (const auto& key : groupSort_.all()) collect(key->getField());
    for (const RDGridObject* grid : grids_.crossTabs()) collect(grid);
    for (const RDAnalysisObject* object : grids_.analysisObjects()) collect(object);
    for (const RDFieldDefinition* total : fieldManager_->getFields(FieldKind::runningTotal)) {
        // An unused total doesn't keep the fields of its conditions needed. The same holds for
        // unused formulas below.
        if (total->useCount() == 0) continue;
        const auto& running = static_cast<const RDRunningTotalFieldDefinition&>(*total);
        for (const RDRunningTotalCondition* condition :
             {running.evaluateCondition(), running.resetCondition()}) {
            if (!condition) continue;
            collect(condition->field());
            collect(condition->formula());
        }
    }
    // The formula's use count decides, not where it is used, so a formula used anywhere makes its
    // fields count as needed.
    for (RDFieldDefinition* formula : fieldManager_->getFields(FieldKind::formula)) {
        if (formula->useCount() > 0) collect(formula);
    }
    using enum SpecialFormula;
    for (const SpecialFormula which : {recordSelection, groupSelection, additionalSelection})
        collect(getSpecialFormula(which));
    // Disabled alerts are included as well.
    for (const auto& alert : alerts_.all()) alert->collectFields(needed);
    const auto collectLinks = [&](const RDPromptingVarLinkObject* links) {
        if (!links) return;
        for (const auto& link : links->links()) {
            collect(link->mainField());
            collect(link->subreportField());
        }
    };
    for (const RDSubreportObject* subreport : subreports_.all()) collectLinks(subreport->links());
    // In a subreport, the links that fill its parameters belong to the main report, so they are
    // looked up there by document. If none are found, `collectLinks` gets null and adds nothing.
    if (getMainReport()) collectLinks(getMainReport()->subreports().findLinks(document_));
    // Compares addresses, so only this very field object counts, not another one of the same name.
    return std::ranges::find(needed.fields(), &field) != needed.fields().end();
}

// Tells whether a field that affects the sort order can also affect which records are selected. If
// the selection uses variables, its result for one record may depend on those before it: a
// selection that counts up to 10 keeps other records when the order changes.
bool RDReportDefinition::countsInOrderOf(const RDFieldDefinition& field) const {
    FieldCollector order;
    for (const auto& key : recordSort_.all()) {
        // Collects the parts of each sort key too, so a field that is used only inside a sorting
        // formula counts.
        if (key->getField()) key->getField()->collectFields(order);
    }
    RDFormulaFieldDefinition* const selection = getSpecialFormula(SpecialFormula::recordSelection);
    // Without a selection formula, or with one that doesn't depend on variables, the order can't
    // matter and the result is false.
    return selection && dependsOnVariables(*selection) &&
           std::ranges::find(order.fields(), &field) != order.fields().end();
}

bool RDReportDefinition::usesTotalPageCountOrAlerts() const {
    const RDFieldDefinition* pages = fieldManager_->findSpecialVarField(QVSpecialVarType::totalPageCount);
    // Enabled alerts count only in a subreport. In the main report they don't make the result true
    // by themselves, but those of its subreports do through the recursion below. A page count
    // field that exists without being used is ignored.
    if ((pages && pages->useCount() > 0) || (getMainReport() && alerts_.anyEnabled())) return true;
    // Asks each subreport in the same way. A report without subreports gives false here, which
    // ends the recursion.
    return std::ranges::any_of(subreports_.definitions(), &RDReportDefinition::usesTotalPageCountOrAlerts);
}

}  // namespace varnock
