// What a report selects, how it groups, and its ready-made looks.
#include "automation/areas/group_conditions.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/report/report_members.h"
#include "document/report_document/link_selection.h"
#include "fields/definitions/formula_field.h"
#include "foundation/objects/observed_ptr.h"
#include "model/objects/field_object.h"
#include "model/styles/report_style.h"
#include "records/manager/data_source_manager.h"

namespace varnock {

namespace {

constexpr Outcome basicSyntaxInSelection = Outcome::message(31429);

bool isWords(const RDReportObject& object) {
    return object.isFieldObject() || object.isTextObject();
}

bool coversWords(const RECT& rect, const RDReportObject& other) {
    const RECT found = other.getRect();
    return isWords(other) && rect.left < found.right && found.left < rect.right && rect.top < found.bottom &&
           found.top < rect.bottom;
}

// Totals and the names of groups stand under the details that they are made of. Words that are in their way
// change places with them.
void alignWithDetails(RDReportDefinition& report) {
    const RDSection& details = existing(report.getSection(AreaPairKind::details, 0, 0, true));
    for (const RDSection* section : report.sections()) {
        const auto& place = section->code();
        if (place.kind != AreaPairKind::group && (place.kind != AreaPairKind::report || place.isHeader))
            continue;
        // A copy, since moving objects changes their order.
        std::vector<RDReportObject*> objects;
        for (const auto& object : section->objects()) objects.insert(objects.begin(), object.get());
        for (RDReportObject* object : objects) {
            const RDFieldDefinition* shown =
                objectCast<RDFieldObject>(object) ? object->getFieldDefinition() : nullptr;
            const RDFieldDefinition* source = !shown ? nullptr
                                              : shown->getKind() == FieldKind::summary
                                                  ? shown->getSummarizedField()
                                                  : shown->getGroupField();
            const RDFieldObject* column = source ? details.findFieldObject(*source) : nullptr;
            if (!column || isNameBesideItsColumn(*object)) continue;
            const RECT before = object->getRect();
            RECT rect = before;
            rect.left = column->getRect().left;
            rect.right = column->getRect().right;
            // Names may be longer than the values above them, but end on the page.
            if (shown->getKind() != FieldKind::summary)
                rect.right = std::min(rect.left + before.width(), std::max(rect.right, before.right));
            for (RDReportObject* other : objects) {
                if (other == object || !coversWords(rect, *other)) continue;
                RECT aside = other->getRect();
                aside.left = before.left;
                aside.right = before.right;
                check(report.setObjectRect(*other, aside, 1));
            }
            check(report.setObjectRect(*object, rect, 1));
        }
        // Where there are more of them than columns, the others have lines of their own.
        for (auto object = objects.begin(); object != objects.end(); ++object) {
            const RECT rect = (*object)->getRect();
            const auto covers = [&](const RDReportObject* other) { return coversWords(rect, *other); };
            if (!isWords(**object) || std::none_of(objects.begin(), object, covers)) continue;
            const LONG down = section->getHeight() - (*object)->getBorderRect().top;
            check(report.setObjectRect(**object, {rect.left, rect.top + down, rect.right, rect.bottom + down},
                                       1));
        }
    }
}

// The place, from 0, of a group that a host counts from 1.
std::size_t placeOfGroup(std::int16_t number, std::size_t count, Outcome failure) {
    require(number >= 1 && static_cast<std::size_t>(number) <= count, failure,
            u"Groups count from 1; only AddGroup counts from 0.");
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
    // Whoever hears of it may delete the subreport.
    const ObservedPtr<RDFormulaFieldDefinition> living(&formula);
    definition.setFormulaText(formula, text, QVFormulaSyntax::varnock);
    if (living) keepLinkSelection(definition, which);
    if (which == SpecialFormula::recordSelection) report.dataSourceManager().markRecordSelectionChanged();
    // A text that doesn't compile stays, for the host to mend.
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
        alignWithDetails(report);
    }
    report.changed(ReportChange::documentOptions);
}

}  // namespace varnock
