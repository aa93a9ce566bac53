// The variables that a host shares with formulas, and the fields that it binds to columns by their names.
#include <cmath>

#include "automation/areas/adding_objects.h"
#include "automation/formats/field_object_interfaces.h"
#include "automation/frame/explained_refusal.h"
#include "automation/report/hosted_report.h"
#include "automation/report/report_members.h"
#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "formula/environment/formula_interface.h"
#include "formula/variables/variable_set.h"
#include "model/objects/field_object.h"

namespace varnock {

namespace {

constexpr Outcome variableExists = Outcome::message(31425);
constexpr Outcome noSuchVariable = Outcome::message(31426);
constexpr std::size_t maxVariableTextLength = 65534;

FLFormulaVariableValue& runningVariable(const RDReportDefinition& report, TextView name, bool toChange) {
    FLFormulaInterface& formulas = existing(report.getFormulaInterface());
    FLFormulaVariableSet* values = report.document()->isProcessing() ? formulas.getVariableSet() : nullptr;
    require(values, E_ACCESSDENIED,
            u"Report variables have values only while a job runs the report: handlers of its events, such as "
            u"BeforeFormatPage, may read and set them. To pass a value to formulas before the job, use a "
            u"parameter.");
    require(name.data(), E_POINTER);
    FLFormulaVariable& variable =
        existing(formulas.variableManager().find(name, FLScope::global, nullptr), noSuchVariable);
    return toChange ? values->getOwnValue(variable) : values->getValue(variable);
}

FLValue variableValueOf(FLType::Code type, Argument given) {
    const auto moment = [&] { return given.as<DayAndTime>(E_INVALIDARG); };
    const auto amount = [&] {
        const double value = given.as<double>(E_INVALIDARG);
        require(std::isfinite(value * 100));
        return toEngineNumber(value);
    };
    switch (type) {
        case FLType::number:
            return FLValue::number(amount());
        case FLType::currency:
            return FLValue::currency(amount());
        case FLType::boolean:
            return FLValue::boolean(given.as<bool>(E_INVALIDARG));
        case FLType::date:
            return FLValue::date(moment().day);
        case FLType::time:
            return FLValue::time(moment().seconds);
        case FLType::dateTime:
            return FLValue::dateTime(moment().day, moment().seconds);
        case FLType::string:
            return FLValue::string(given.as<TextView>(E_INVALIDARG).substr(0, maxVariableTextLength));
        default:
            return {};
    }
}

CString lettersAndDigitsOf(const CString& name) {
    CString kept;
    for (const char16_t character : name) {
        if (isAlphaOrDigitChar(character)) kept += character;
    }
    return kept;
}

void bindUnboundField(RDReportDefinition& report, const CZComObjectRef& column, bool typeCounts) {
    const auto* object =
        objectCast<RDFieldObject>(report.document()->findNamedObject(lettersAndDigitsOf(column.getName())));
    const auto* formula =
        objectCast<RDFormulaFieldDefinition>(object ? object->getFieldDefinition() : nullptr);
    if (!formula || !isUnbound(*formula)) return;
    const ValueType wanted = formula->valueType();
    const bool suits =
        wanted == ValueType::number ? column.valueType() <= wanted : column.valueType() == wanted;
    if (typeCounts && !suits) return;

    CountedPtr<IFieldObject> face;
    check(existing(report.findFieldObject(*formula)).queryProxyInterface(face.out()));
    check(face->SetUnboundFieldSource(
        Bstr(u"{" + column.getTableAlias() + u'.' + column.getName() + u'}').get()));
}

// Copies the columns first, because a notified host may add and delete tables and subreports.
void bindUnboundFields(DBDatabaseDefinition& of, bool typeCounts) {
    const ObservedPtr<DBDatabaseDefinition> database(&of);
    std::vector<ColumnRefPtr> columns;
    for (const auto& table : of.getTables())
        std::ranges::copy(table->listFields(), std::back_inserter(columns));
    for (const ColumnRefPtr& column : columns) {
        if (database) bindUnboundField(database->report(), *column, typeCounts);
    }
}

}  // namespace

void ReportVariableMembers::AddReportVariable(RDReportDefinition& report,
                                              host::QVReportVariableValueType type, TextView name, LONG,
                                              Argument) {
    FLFormulaVariableManager& variables =
        existing(changeable(report).getFormulaInterface()).variableManager();
    require(name.data());
    requireMember(type);
    require(!variables.find(name, FLScope::global, nullptr), variableExists);
    const auto code = static_cast<FLType::Code>(FLType::number + static_cast<LONG>(type));
    HostedReport::of(*report.document())
        .keepVariable(existing(variables.create(name, code, FLScope::global, nullptr), E_OUTOFMEMORY));
}

Variant ReportVariableMembers::GetReportVariableValue(RDReportDefinition& report, TextView name) {
    const FLValue& value = runningVariable(report, name, false).value;
    if (value.isNumeric()) return Variant(fromEngineNumber(value.engineNumber()));
    switch (value.kind()) {
        case FLValueKind::boolean:
            return Variant(value.truth());
        case FLValueKind::date:
            return dayNumberToVariant(value.day());
        case FLValueKind::time:
            return secondsToVariant(value.seconds());
        case FLValueKind::dateTime:
            return dateTimeToVariant(value.day(), value.seconds());
        case FLValueKind::string:
            return Variant(value.text());
        default:
            return {};
    }
}

void ReportVariableMembers::SetReportVariableValue(RDReportDefinition& report, TextView name,
                                                   Argument value) {
    FLFormulaVariableValue& holder = runningVariable(report, name, true);
    holder.value = variableValueOf(holder.variable->type(), value);
}

void ReportVariableMembers::AutoSetUnboundFieldSource(RDReportDefinition& report,
                                                      host::QVBindingMatchType match,
                                                      Argument bindSubreports) {
    HostedReport& document = HostedReport::of(*report.document());
    bindUnboundFields(existing(DBDatabaseDefinition::of(changeable(report))),
                      match == host::qvBMTNameAndValue);
    if (!bindSubreports.valueOr(false, E_INVALIDARG)) return;
    std::vector<ObservedPtr<DBDatabaseDefinition>> databases;
    for (const DataDocument* subreport : document.subreportDocuments())
        databases.emplace_back(DBDatabaseDefinition::of(*subreport->reportDefinition()));
    for (const auto& database : databases) {
        if (database) AutoSetUnboundFieldSource(database->report(), match, bindSubreports);
    }
}

}  // namespace varnock
