// The selections, groups and ready-made looks of a report.
#include "automation/areas/group_conditions.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/report/report_members.h"
#include "document/report_document/link_selection.h"
#include "fields/definitions/formula_field.h"
#include "foundation/objects/observed_ptr.h"
#include "model/styles/report_style.h"
#include "records/manager/data_source_manager.h"

namespace varnock {

namespace {

constexpr Outcome basicSyntaxInSelection = Outcome::message(31429);

// Converts the number of a group, which hosts count from 1, to an index from 0.
std::size_t placeOfGroup(std::int16_t number, std::size_t count, Outcome failure) {
    require(number >= 1 && static_cast<std::size_t>(number) <= count, failure,
            u"Groups are numbered from 1; only AddGroup counts from 0.");
    return static_cast<std::size_t>(number - 1);
}

}  // namespace

CString SelectionText::operator()(HostedReport& report) const {
    report.setLastGetFormulaSyntax(QVFormulaSyntax::varnock);
    return existing(report.subject()->getSpecialFormula(which)).text();
}

void SelectionText::operator()(HostedReport& report, TextView text) const {
    RDReportDefinition& definition = changeable(*report.subject());
    RDFormulaFieldDefinition& formula = existing(definition.getSpecialFormula(which));
    if (formula.text() == text) return;
    require(report.getFormulaSyntax() == QVFormulaSyntax::varnock, basicSyntaxInSelection);
    // Observes the formula, because a notified host may delete the subreport.
    const ObservedPtr<RDFormulaFieldDefinition> living(&formula);
    definition.setFormulaText(formula, text, QVFormulaSyntax::varnock);
    if (living) keepLinkSelection(definition, which);
    if (which == SpecialFormula::recordSelection) report.dataSourceManager().markRecordSelectionChanged();
    // Keeps a text that doesn't compile, so that the host can correct it.
    if (living) check(formula.compile());
}

void ReportGroupMembers::AddGroup(HostedReport& report, std::int16_t number, IDispatch* field,
                                  host::QVGroupCondition condition, host::QVSortDirection direction) {
    RDReportDefinition& definition = changeable(*report.subject());
    require(direction >= host::qvAscendingOrder && direction <= host::qvOriginalOrder,
            refusal::invalidSortDirection);
    const FieldReference given = requireField(definition, field);
    RDFieldDefinition& grouped = *given.get();
    require(grouped.canBeGroupField(), E_INVALIDARG, rulesForKeys);
    const RDGroupOptions options(&grouped, groupConditionFor(grouped, condition),
                                 static_cast<QVSortDirection>(direction));
    std::vector<RDGroupAreaPair*> order = definition.groups();
    const LONG count = definition.getGroupCount();
    require(count < GroupPath::deepest, refusal::invalidGroupNumber, u"A report has 25 groups at most.");
    require(number >= -1 && number <= count, refusal::invalidGroupNumber,
            u"AddGroup counts from 0; -1 adds the innermost group.");

    {
        const RDReportDocument::Operation operation(report);
        RDGroupAreaPair& group = definition.addGroup(grouped);
        order.insert(number == -1 ? order.end() : order.begin() + number, &group);
        definition.reorderGroups(order);
        group.setGroupOptions(options);
    }
    definition.changed(ReportChange::areas);
}

void ReportGroupMembers::DeleteGroup(HostedReport& report, std::int16_t number) {
    RDReportDefinition& definition = changeable(*report.subject());
    const std::vector<RDGroupAreaPair*> groups = definition.groups();
    RDGroupAreaPair& group = *groups[placeOfGroup(number, groups.size(), E_INVALIDARG)];
    definition.deleteGroup(group);
    report.dataSourceManager().resetFromGroupLevel(static_cast<WORD>(number));
}

void ReportGroupMembers::SwapGroups(HostedReport& report, std::int16_t first, std::int16_t second) {
    RDReportDefinition& definition = changeable(*report.subject());
    std::vector<RDGroupAreaPair*> order = definition.groups();
    std::swap(order[placeOfGroup(first, order.size(), refusal::invalidGroupNumber)],
              order[placeOfGroup(second, order.size(), refusal::invalidGroupNumber)]);
    definition.reorderGroups(order);
    report.dataSourceManager().resetFromGroupLevel(static_cast<WORD>(std::min(first, second)));
}

void ReportGroupMembers::ReportFormatStyle(RDReportDefinition& report, host::QVReportFormatStyle style) {
    changeable(report);
    requireMember(style);
    dropPages(*report.document());
    {
        const RDReportDocument::Operation operation(*report.document());
        report.reportFormatStyle = style;
        applyReportStyle(report);
    }
    report.changed(ReportChange::documentOptions);
}

}  // namespace varnock
