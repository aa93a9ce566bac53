// Parameters, as hosts define them.
#include "automation/fields/current_values.h"
#include "automation/fields/field_proxy.h"
#include "automation/fields/parameter_field_faces.h"
#include "automation/fields/parameter_values.h"
#include "automation/frame/explained_refusal.h"
#include "fields/definitions/parameter_field.h"

namespace varnock {

namespace {

using ParameterField = RDPromptingVarFieldDefinition;

// Refuses parameters of queries and stored procedures, which the database defines.
void requireReportParameter(const ParameterField& parameter) {
    constexpr Outcome notReportParameter = Outcome::message(31417);
    require(parameter.options().parameterType == QVParameterFieldType::report, notReportParameter);
}

template <class Change>
void changeParameter(ParameterField& parameter, ReportChange told, Change&& change) {
    RDReportDocument& document = *changeableReportOf(parameter).document();
    change();
    announce(document, told);
}

struct ParameterFlag {
    bool operator()(ParameterField& parameter) const { return parameter.options().*flag; }
    void operator()(ParameterField& parameter, bool on) const {
        changeableReportOf(parameter);
        if (on != (*this)(parameter)) changeParameter(parameter, told, [&] { (parameter.*set)(on); });
    }

    bool ParameterOptions::*flag;
    void (ParameterField::*set)(bool);
    ReportChange told = ReportChange::parameter;
};

struct ParameterLimit {
    Variant operator()(ParameterField& parameter) const { return limitToVariant(parameter, which); }
    void operator()(ParameterField& parameter, Argument value) const {
        changeParameter(parameter, ReportChange::parameter, [&] { setLimit(parameter, which, value); });
    }

    Limit which;
};

struct ParameterMembers : FieldMembers, CurrentValueMembers {
    using Options = ParameterOptions;

    static constexpr StoredFieldName ParameterFieldName{};
    static QVParameterFieldType ParameterType(Parameter& parameter) {
        return parameter.options().parameterType;
    }
    static CString ReportName(Parameter& parameter) {
        const RDReportDocument& document = documentOf(parameter);
        return document.isSubreport() ? document.reportName : CString();
    }

    static CString Prompt(Parameter& parameter) { return parameter.options().promptText; }
    static void Prompt(Parameter& parameter, TextView text) {
        requireReportParameter(parameter);
        parameter.setPromptText(text);
        announce(documentOf(parameter), ReportChange::parameter);
    }

    // --- Allowed values
    static constexpr ParameterFlag EnableNullValue{&Options::allowNull, &Parameter::setAllowNull};
    static constexpr ParameterFlag EnableMultipleValues{&Options::allowMultipleValues,
                                                        &Parameter::setAllowMultipleValues};
    static constexpr ParameterFlag DisallowEditing{&Options::disallowEditing, &Parameter::setDisallowEditing};
    static bool EnableRangeLimit(Parameter& parameter) { return parameter.options().rangeLimitEnabled; }
    static void EnableRangeLimit(Parameter& parameter, bool on) {
        changeableReportOf(parameter);
        requireReportParameter(parameter);
        if (on == EnableRangeLimit(parameter)) return;
        ParameterLimits limits = parameter.options();
        limits.rangeLimitEnabled = on;
        changeParameter(parameter, ReportChange::parameter, [&] { parameter.setLimits(limits); });
    }
    static constexpr ParameterLimit MinimumValue{Limit::minimum};
    static constexpr ParameterLimit MaximumValue{Limit::maximum};

    static CString EditMask(Parameter& parameter) { return parameter.options().editMask; }
    static void EditMask(Parameter& parameter, TextView mask) {
        changeableReportOf(parameter);
        if (mask == EditMask(parameter).view()) return;
        require(!isPasswordMask(mask) || parameter.options().parameterType == QVParameterFieldType::report,
                E_INVALIDARG, u"The parameters of commands and procedures can't be hidden.");
        changeParameter(parameter, ReportChange::parameter, [&] { parameter.setEditMask(mask); });
    }

    static auto DiscreteOrRangeKind(Parameter& parameter) { return discreteOrRangeKindOf(parameter); }
    static void DiscreteOrRangeKind(Parameter& parameter, host::QVDiscreteOrRangeKind kind) {
        changeableReportOf(parameter);
        requireMember(kind);
        if (kind == discreteOrRangeKindOf(parameter)) return;
        require(kind == host::qvDiscreteValue || parameter.valueType() != varnock::ValueType::boolean,
                E_INVALIDARG,
                u"There are no ranges of booleans. For both values, set EnableMultipleValues to true.");
        ClearCurrentValueAndRange(parameter);
        changeParameter(parameter, ReportChange::parameter, [&] {
            parameter.setDiscreteOrRangeKind(kind == host::qvDiscreteValue, kind != host::qvDiscreteValue,
                                             kind == host::qvDiscreteAndRangeValue);
        });
    }

    // --- Groups of booleans
    static constexpr ParameterFlag PlaceInGroup{&Options::placeInGroup, &Parameter::setPlaceInGroup};
    static constexpr ParameterFlag EnableExclusiveGroup{&Options::exclusiveGroup,
                                                        &Parameter::setExclusiveGroup};
    static WORD GroupNumber(Parameter& parameter) { return parameter.options().groupNumber; }
    static void GroupNumber(Parameter& parameter, std::int16_t number) {
        changeableReportOf(parameter);
        parameter.setGroupNumber(narrowed<WORD>(number));
        markChanged(documentOf(parameter));
    }

    // --- Default values
    static std::size_t NumberOfDefaultValues(Parameter& parameter) {
        return parameter.defaultValues().size();
    }
    static bool IsDefaultValueSet(Parameter& parameter) { return !parameter.defaultValues().empty(); }
    static Variant DefaultValue(Parameter& parameter) {
        return IsDefaultValueSet(parameter) ? GetNthDefaultValue(parameter, 1) : Variant();
    }
    static Variant GetNthDefaultValue(Parameter& parameter, std::int16_t index) {
        return valueToVariant(parameter.valueType(),
                              parameter.defaultValues()[defaultPlace(parameter, index)].value.get());
    }
    static void SetDefaultValue(Parameter& parameter, Argument value, Argument type) {
        changeParameter(parameter, ReportChange::parameter, [&] {
            const ValueCopy taken = takeDefault(parameter, value, type);
            require(!taken || NumberOfDefaultValues(parameter) < INT16_MAX);
            if (taken)
                parameter.setDefaultValue(taken);
            else
                parameter.deleteDefaultValue(0);
        });
    }
    static void SetNthDefaultValue(Parameter& parameter, LONG index, Argument value) {
        changeParameter(parameter, ReportChange::parameter, [&] {
            const std::size_t position = placeOf(index, NumberOfDefaultValues(parameter) + 1);
            require(position < INT16_MAX);
            const ValueCopy taken = takeDefault(parameter, value, Argument(Variant()));
            if (!parameter.setNthDefaultValue(position, taken.get()))
                parameter.addDefaultValue(taken.get(), {});
        });
    }
    static void AddDefaultValue(Parameter& parameter, Argument value) {
        SetNthDefaultValue(parameter, static_cast<LONG>(NumberOfDefaultValues(parameter)) + 1, value);
    }
    static void DeleteNthDefaultValue(Parameter& parameter, std::int16_t index) {
        changeParameter(parameter, ReportChange::parameter,
                        [&] { parameter.deleteDefaultValue(defaultPlace(parameter, index)); });
    }

    // --- How users choose default values
    static constexpr ParameterFlag EnableShowDescriptionOnly{
        &Options::showDescriptionOnly, &Parameter::setShowDescriptionOnly, ReportChange::parameterPicklist};
    static CString NthValueDescription(Parameter& parameter, std::int16_t index) {
        return parameter.defaultValues()[defaultPlace(parameter, index)].description;
    }
    static void NthValueDescription(Parameter& parameter, std::int16_t index, TextView text) {
        changeParameter(parameter, ReportChange::parameterPicklist,
                        [&] { parameter.setValueDescription(defaultPlace(parameter, index), text); });
    }

    static QVParameterPicklistSortMethod PicklistSortMethod(Parameter& parameter) {
        return parameter.options().picklistSortMethod;
    }
    static void PicklistSortMethod(Parameter& parameter, host::QVParameterPicklistSortMethod method) {
        changeableReportOf(parameter);
        requireMember(method);
        sortPicklistBy(parameter, static_cast<QVParameterPicklistSortMethod>(method),
                       EnableSortBasedOnDesc(parameter));
    }
    static bool EnableSortBasedOnDesc(Parameter& parameter) { return parameter.options().sortOnDescription; }
    static void EnableSortBasedOnDesc(Parameter& parameter, bool on) {
        changeableReportOf(parameter);
        sortPicklistBy(parameter, PicklistSortMethod(parameter), on);
    }

private:
    static std::size_t defaultPlace(Parameter& parameter, LONG index) {
        return placeOf(index, NumberOfDefaultValues(parameter));
    }

    // Converts and checks the value first: setting another type deletes all default values, so nothing may
    // fail after it.
    static ValueCopy takeDefault(Parameter& parameter, const Argument& given, const Argument& givenType) {
        const varnock::ValueType type = parameterTypeOf(parameter, givenType);
        ValueCopy value = parameterValueOf(type, given);
        checkLimits(parameter, type, value);
        parameter.setValueType(type);
        return value;
    }

    static void sortPicklistBy(Parameter& parameter, QVParameterPicklistSortMethod method,
                               bool byDescription) {
        if (method == PicklistSortMethod(parameter) && byDescription == EnableSortBasedOnDesc(parameter))
            return;
        changeParameter(parameter, ReportChange::parameterPicklist,
                        [&] { parameter.setPicklistSort(method, byDescription, true); });
    }
};

using RDPromptingVarFieldDefinitionProxy =
    Proxy<ParameterField, IParameterFieldDefinitionFace, ParameterMembers, RDFieldDefinitionProxy>;
const ProxyRegistration<ParameterField, RDPromptingVarFieldDefinitionProxy> parameterRegistration;

}  // namespace

}  // namespace varnock
