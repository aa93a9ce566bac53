#include "automation/fields/field_collections.h"

#include "automation/fields/field_collections_faces.h"
#include "automation/fields/field_uses.h"
#include "automation/fields/summary_request.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "platform/locale/compare_strings.h"

namespace varnock {

namespace {

// Whether hosts can list the field. Excludes the formulas of selections, formats and the like, and summaries
// of cross-tabs and charts.
bool isListedForHosts(const RDFieldDefinition* field) {
    if (const auto* formula = objectCast<RDFormulaFieldDefinition>(field))
        return formula->formulaKind() == FormulaKind::ordinary;
    const auto* const summary = objectCast<RDSummaryFieldDefinition>(field);
    return !summary || (!summary->crossTab() && !summary->valueGrid());
}

void deleteUnusedField(RDFieldDefinition& field) {
    requireUnused(field);
    dropPages(documentOf(field));
    field.owner()->deleteField(field);
}

template <FieldKind kind>
struct FieldListMembers : ReportCollectionMembers {
    static std::vector<RDFieldDefinition*> listed(const RDReportDefinition& report) {
        std::vector<RDFieldDefinition*> fields;
        std::ranges::copy_if(report.getFieldManager()->getFields(kind), std::back_inserter(fields),
                             isListedForHosts);
        return fields;
    }
    static std::size_t Count(RDReportDefinition& report) { return listed(report).size(); }
    static RDFieldDefinition& Item(RDReportDefinition& report, LONG index) {
        const std::vector<RDFieldDefinition*> fields = listed(report);
        return *fields[placeOf(index, fields.size())];
    }
};

// Fields whose names hosts choose, such as formulas. `GetItemByName` compares names with `nameFlags`.
template <FieldKind kind, DWORD nameFlags, ReportChange added, ReportChange deleted>
struct NamedFieldsMembers : FieldListMembers<kind> {
    using List = FieldListMembers<kind>;

    static RDFieldDefinition& GetItemByName(RDReportDefinition& report, TextView name) {
        for (RDFieldDefinition* field : List::listed(report)) {
            if (compareStringLocale(nameFlags, field->storedName(), name) == stringsAreEqual) return *field;
        }
        refuseUnknownName(name, nameFlags == 0);
    }

    static void Delete(RDReportDefinition& report, Argument index) {
        RDReportDocument& document = *changeable(report).document();
        const std::optional<LONG> position = index.find<LONG>();
        RDFieldDefinition* const field = position ? &List::Item(report, *position)
                                                  : report.getFieldManager()->findFieldByName(
                                                        kind, index.as<TextView>(refusal::invalidName));
        if (!field || !isListedForHosts(field)) refuseUnknownName(index.as<TextView>());
        deleteUnusedField(*field);
        announce(document, deleted);
    }

protected:
    static RDFieldManager& managerFor(RDReportDefinition& report, TextView newName, bool hasText) {
        RDFieldManager& fields = *changeable(report).getFieldManager();
        requireNewName(newName, fields.findFieldByName(kind, newName) != nullptr);
        require(hasText, E_INVALIDARG, u"The new field needs a text, such as 1. You can change it later.");
        return fields;
    }
    static CountedPtr<CZProxy> announceAdded(RDFieldDefinition& field) {
        CountedPtr<CZProxy> proxy = heldProxyOf(field);
        announce(documentOf(field), added);
        return proxy;
    }
};

struct FormulaFieldsMembers
    : NamedFieldsMembers<FieldKind::formula, 0, ReportChange::formulaAdded, ReportChange::formulaDeleted> {
    static CountedPtr<CZProxy> Add(RDReportDefinition& report, TextView name, TextView text) {
        RDFormulaFieldDefinition* formula = nullptr;
        check(managerFor(report, name, !text.empty()).createFormulaField(name, formula));
        formula->setFormulaText(text, report.document()->getFormulaSyntax());
        return announceAdded(*formula);
    }
};

struct SQLExpressionsMembers
    : NamedFieldsMembers<FieldKind::sqlExpression, ignoreCase, ReportChange::sqlExpressionAdded,
                         ReportChange::sqlExpressionDeleted> {
    static CountedPtr<CZProxy> Add(RDReportDefinition& report, TextView name, TextView text) {
        RDSQLExpressionFieldDefinition* field = nullptr;
        check(managerFor(report, name, !text.empty()).getOrCreateSQLExpressionField(name, field));
        field->setSQLText(text);
        return announceAdded(*field);
    }
};

struct RunningTotalsMembers
    : NamedFieldsMembers<FieldKind::runningTotal, ignoreCase, ReportChange::runningTotalAdded,
                         ReportChange::runningTotalDeleted> {
    static CountedPtr<CZProxy> Add(RDReportDefinition& report, TextView name) {
        RDFieldManager& fields = managerFor(report, name, true);
        RDFieldDefinition* total = nullptr;
        check(fields.getOrCreateRunningTotalField({.name = name,
                                                   .resetCondition = new RDRunningTotalCondition,
                                                   .evaluateCondition = new RDRunningTotalCondition},
                                                  total));
        return announceAdded(*total);
    }
};

struct SummariesMembers : FieldListMembers<FieldKind::summary> {
    // Files may contain summaries that nothing uses. Keeps such a summary, because it would otherwise be
    // deleted as soon as the host releases it.
    static RDFieldDefinition& Item(RDReportDefinition& report, LONG index) {
        auto& summary = static_cast<RDSummaryFieldDefinition&>(FieldListMembers::Item(report, index));
        if (!summary.isClaimed()) summary.keep();
        return summary;
    }

    static RDFieldDefinition& Add(RDReportDefinition& report, LONG level, Argument field,
                                  host::QVSummaryType type, Argument secondFieldOrFactor) {
        changeable(report);
        require(level >= 0 && level <= report.getGroupCount());
        RDSummaryFieldDefinition& summary =
            findOrCreateSummary(*report.getAreaPairForLevel(level), field, type, secondFieldOrFactor);
        summary.keep();
        markChanged(*report.document());
        return summary;
    }

    static void Delete(RDReportDefinition& report, Argument index) {
        RDReportDocument& document = *changeable(report).document();
        if (const std::optional<LONG> position = index.find<LONG>()) {
            deleteUnusedField(FieldListMembers::Item(report, *position));
        } else {
            require(index.find<TextView>().has_value(), refusal::invalidName);
            // Lists the summaries first, because looking up a name creates the summary that it describes.
            const std::vector<RDFieldDefinition*> items = listed(report);
            const FieldReference field = requireField(report, index, refusal::invalidName);
            require(std::ranges::count(items, field.get()) > 0, refusal::invalidName);
            deleteUnusedField(*field.get());
        }
        markChanged(document);
    }
};

struct GroupNamesMembers : ReportCollectionMembers {
    static LONG Count(RDReportDefinition& report) { return report.getGroupCount(); }
    static RDFieldDefinition& Item(RDReportDefinition& report, LONG index) {
        const std::vector<RDGroupAreaPair*> groups = report.groups();
        return existing(groups[placeOf(index, groups.size())]->groupOptions().groupNameField(), E_FAIL);
    }
};

using CMFormulaFieldDefinitions = Collection<OfReport, IFormulaFieldDefinitionsFace, FormulaFieldsMembers>;
using CMGroupNameFieldDefinitions = Collection<OfReport, IGroupNameFieldDefinitionsFace, GroupNamesMembers>;
using CMSummaryFieldDefinitions = Collection<OfReport, ISummaryFieldDefinitionsFace, SummariesMembers>;
using CMRunningTotalFieldDefinitions =
    Collection<OfReport, IRunningTotalFieldDefinitionsFace, RunningTotalsMembers>;
using CMSQLExpressionFieldDefinitions =
    Collection<OfReport, ISQLExpressionFieldDefinitionsFace, SQLExpressionsMembers>;

}  // namespace

CountedPtr<CZCollection> createFormulaFields(RDReportDocument& document) {
    return makeObject<CMFormulaFieldDefinitions>(document);
}

CountedPtr<CZCollection> createGroupNameFields(RDReportDocument& document) {
    return makeObject<CMGroupNameFieldDefinitions>(document);
}

CountedPtr<CZCollection> createSummaryFields(RDReportDocument& document) {
    return makeObject<CMSummaryFieldDefinitions>(document);
}

CountedPtr<CZCollection> createRunningTotalFields(RDReportDocument& document) {
    return makeObject<CMRunningTotalFieldDefinitions>(document);
}

CountedPtr<CZCollection> createSQLExpressionFields(RDReportDocument& document) {
    return makeObject<CMSQLExpressionFieldDefinitions>(document);
}

}  // namespace varnock
