#include "automation/fields/field_uses.h"
#include "automation/fields/field_values.h"
#include "automation/fields/parameter_values.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/messages.h"
#include "automation/parameters/parameter_objects.h"
#include "automation/parameters/parameters_faces.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/objects/observed_ptr.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

struct ParameterFieldsMembers : CollectionMembers {
    static const auto& all(const RDReportDefinition& report) {
        return report.getFieldManager()->getFields(FieldKind::parameter);
    }
    static RDFieldDefinition& named(const RDReportDefinition& report, TextView name) {
        RDFieldDefinition* const parameter = report.getFieldManager()->findParameterFieldByName(name);
        if (!parameter) refuseUnknownName(name);
        return *parameter;
    }

    static std::size_t Count(RDReportDefinition& report) { return all(report).size(); }
    static RDFieldDefinition& Item(RDReportDefinition& report, LONG index) {
        return *all(report)[placeOf(index, Count(report))];
    }
    static RDReportDocument* Parent(RDReportDefinition& report) { return report.document(); }

    static RDFieldDefinition& GetItemByName(RDReportDefinition& report, TextView name, Argument subreport) {
        if (const auto wanted = subreport.find<TextView>()) {
            for (CZDoc* child : report.document()->subdocuments()) {
                const auto& document = static_cast<RDReportDocument&>(*child);
                if (compareStringsNoCase(document.reportName, *wanted) != 0) continue;
                return named(existing(document.reportDefinition()), name);
            }
        }
        return named(report, name);
    }

    static RDFieldDefinition& Add(RDReportDefinition& report, TextView name, host::QVFieldValueType type) {
        RDFieldManager& fields = *changeable(report).getFieldManager();
        requireNewName(name, fields.findParameterFieldByName(name) != nullptr);
        ParameterSettings settings;
        settings.name = name;
        settings.valueType = automationToFieldValueType(type);
        if (isIntegerType(settings.valueType)) settings.valueType = ValueType::number;
        if (settings.valueType == ValueType::none) settings.valueType = ValueType::string;
        require(isParameterType(settings.valueType), refusal::invalidValueType,
                u"Parameters have numbers, currencies, booleans, dates, times, date-times or strings.");
        RDPromptingVarFieldDefinition* made = nullptr;
        check(fields.createParameterField(settings, made));
        // Observes the new parameter, because a notified host may delete it.
        const ObservedPtr<RDFieldDefinition> parameter(made);
        report.changed(ReportChange::parameterAdded);
        return existing(parameter.get());
    }

    static void Delete(RDReportDefinition& report, Argument index) {
        changeable(report);
        const std::optional<LONG> position = index.find<LONG>();
        RDFieldDefinition& parameter =
            position ? Item(report, *position) : named(report, index.as<TextView>(refusal::invalidName));
        requireUnused(parameter);
        report.getFieldManager()->deleteField(parameter);
        report.changed(ReportChange::parameterDeleted);
    }
};

using CMParameterFieldDefinitions =
    Collection<OfReport, IParameterFieldDefinitionsFace, ParameterFieldsMembers>;

}  // namespace

CountedPtr<CZCollection> createParameterFields(RDReportDocument& document) {
    return makeObject<CMParameterFieldDefinitions>(document);
}

}  // namespace varnock
