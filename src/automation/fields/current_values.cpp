#include "automation/fields/current_values.h"

#include "automation/fields/field_values.h"
#include "automation/fields/parameter_values.h"
#include "automation/frame/changes.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/parents.h"
#include "document/report_document/running_document.h"
#include "export/request/export_request.h"
#include "fields/definitions/parameter_field.h"
#include "model/objects/subreport_links.h"
#include "records/parameters/shared_object_pool.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

constexpr Outcome alreadyAmongValues = Outcome::message(31439);

// Returns the values for the next run of the parameter's report, or null if there are none yet.
DSDataSourceParameters* findRunValues(const RDPromptingVarFieldDefinition& parameter) {
    RDReportDocument& document = documentOf(parameter);
    auto* const root = objectCast<RunningDocument>(&document.rootReport());
    DSReportParameters* run = nullptr;
    if (root) check(root->exportRequest().getParameters(false, run));
    return run ? run->findParameterSet(&document) : nullptr;
}

DSPromptingVarValue* findCurrentValues(const RDPromptingVarFieldDefinition& parameter) {
    const DSDataSourceParameters* const set = findRunValues(parameter);
    return set ? set->findNeededValue(parameter) : nullptr;
}

std::size_t discreteCount(const DSPromptingVarValue* values) {
    return values && !values->holdsRanges() ? values->getValueCount() : 0;
}

// Returns all sets of values that runs of the parameter's report may use.
std::vector<DSPromptingVarValue*> findAllValues(const RDPromptingVarFieldDefinition& parameter) {
    const auto& document = static_cast<DataDocument&>(documentOf(parameter));
    std::vector<DSPromptingVarValue*> found;
    // Searches the main report's run and, for a subreport that was printed alone, the subreport's own run.
    for (const DataDocument* owner : {&std::as_const(document.rootData()), &document}) {
        const auto* run = document.getSharedObjectPool().findParametersRef(*owner, true, true);
        const auto* set = run ? run->parameters().findParameterSet(&document) : nullptr;
        auto* const values = set ? set->findValue(parameter.parameterNumber()) : nullptr;
        if (values) found.push_back(values);
    }
    return found;
}

// When values of a main report's parameter are replaced or deleted, withdraws them from subreport parameters
// with the same name and values, which were most likely meant to select the same records. Keeps values that
// the host has set in the subreport since the last run.
class ValueGivenUp {
public:
    explicit ValueGivenUp(const RDPromptingVarFieldDefinition& parameter)
        : parameter_(parameter), type_(parameter.valueType()) {
        const std::vector<DSPromptingVarValue*> own = findAllValues(parameter);
        // Copies the old values for a comparison only if a subreport's parameter has the same number of
        // values. Otherwise, adding thousands of values one by one would be slow.
        const auto mayBeSame = [&](const DSPromptingVarValue* values) {
            return values->getValueCount() == own.front()->getValueCount();
        };
        if (!own.empty() && std::ranges::any_of(valuesOfNamesakes(), mayBeSame)) former_ = present();
    }

    void tellSubreports() const {
        if (former_.empty()) return;
        const std::vector<ValueCopy> now = present();
        if (std::ranges::mismatch(former_, now).in1 == former_.end()) return;
        for (DSPromptingVarValue* values : valuesOfNamesakes()) {
            if (values->isOfFormerRun() && copiesOf(*values) == former_) values->withdraw();
        }
    }

private:
    std::vector<DSPromptingVarValue*> valuesOfNamesakes() const {
        std::vector<DSPromptingVarValue*> found;
        for (const DataDocument* subreport :
             static_cast<DataDocument&>(documentOf(parameter_)).subreportDocuments()) {
            const RDPromptingVarFieldDefinition* const namesake =
                subreport->reportDefinition()->getFieldManager()->findParameterFieldByName(
                    parameter_.storedName());
            if (namesake && namesake->valueType() == type_)
                std::ranges::copy(findAllValues(*namesake), std::back_inserter(found));
        }
        return found;
    }
    static std::vector<ValueCopy> copiesOf(const DSPromptingVarValue& values) {
        std::vector<ValueCopy> copies;
        for (std::size_t i = 0; i < values.getValueCount(); ++i)
            copies.emplace_back(values.valueType(), values.getValueDataAt(i));
        return copies;
    }
    std::vector<ValueCopy> present() const {
        const std::vector<DSPromptingVarValue*> found = findAllValues(parameter_);
        return found.empty() ? std::vector<ValueCopy>() : copiesOf(*found.front());
    }

    const RDPromptingVarFieldDefinition& parameter_;
    const ValueType type_;
    std::vector<ValueCopy> former_;
};

// Stores a value for the next run. If nothing uses the parameter yet, keeps the value until something does,
// and suggests it to users as the default unless it is a password.
template <class Store>
void storeCurrent(RDPromptingVarFieldDefinition& parameter, const ValueCopy& value, Store&& store) {
    const ValueGivenUp former(parameter);
    DSPromptingVarValue* const values = findCurrentValues(parameter);
    if (values) {
        store(*values);
    } else if (DSDataSourceParameters* const run = findRunValues(parameter)) {
        store(run->valueOf(parameter));
    }
    parameter.suggestValueOfRun(values || parameter.isSecret() ? ValueCopy() : value);
    former.tellSubreports();
    announce(documentOf(parameter), ReportChange::parameter);
}

void requireRoomIn(const DSPromptingVarValue& values) {
    require(std::max(discreteCount(&values), values.getRangeCount()) < INT16_MAX, E_INVALIDARG,
            u"A parameter has 32,767 values at most. Put longer lists into a table, and link it.");
}

bool areSoundBounds(LONG bounds) {
    const auto both = [=](LONG a, LONG b) { return (bounds & a) && (bounds & b); };
    return bounds >= 0 && bounds <= 15 && !both(host::qvRangeNoLowerBound, host::qvRangeIncludeLowerBound) &&
           !both(host::qvRangeNoUpperBound, host::qvRangeIncludeUpperBound) &&
           !both(host::qvRangeNoUpperBound, host::qvRangeNoLowerBound);
}

}  // namespace

host::QVDiscreteOrRangeKind discreteOrRangeKindOf(const RDPromptingVarFieldDefinition& parameter) {
    if (parameter.options().discreteAndRangeValues) return host::qvDiscreteAndRangeValue;
    return parameter.options().discreteValues ? host::qvDiscreteValue : host::qvRangeValue;
}

bool CurrentValueMembers::IsCurrentValueSet(Parameter& parameter) {
    const DSPromptingVarValue* const values = findCurrentValues(parameter);
    return values && values->getValueDataAt(0);
}

bool CurrentValueMembers::NeedsCurrentValue(Parameter& parameter) {
    const RDReportDefinition* const main = reportOf(parameter).getMainReport();
    const RDPromptingVarLinkObject* const links =
        main ? main->subreports().findLinks(&documentOf(parameter)) : nullptr;
    const bool isLinked = links && links->findLink(parameter.parameterNumber());
    const DSPromptingVarValue* const values = findCurrentValues(parameter);
    const bool isNull = values && values->isEmptyButSet();
    return parameter.useCount() > 0 && !isLinked && !isNull && !IsCurrentValueSet(parameter);
}

void CurrentValueMembers::ClearCurrentValueAndRange(Parameter& parameter) {
    changeableReportOf(parameter);
    const ValueGivenUp former(parameter);
    for (DSPromptingVarValue* values : findAllValues(parameter)) values->clearValues();
    former.tellSubreports();
    parameter.suggestValueOfRun({});
}

Variant CurrentValueMembers::CurrentValue(Parameter& parameter) {
    const DSPromptingVarValue* const values = findCurrentValues(parameter);
    return valueToVariant(parameter.valueType(), values ? values->getDiscreteValueData(0) : nullptr);
}

void CurrentValueMembers::SetCurrentValue(Parameter& parameter, Argument given, Argument givenType) {
    changeableReportOf(parameter);
    const ValueType type = parameterTypeOf(parameter, givenType);
    const ValueCopy value = parameterValueOf(type, given);
    checkLimits(parameter, type, value);
    if (type != parameter.valueType()) {
        const ValueGivenUp former(parameter);
        parameter.setValueType(type);
        former.tellSubreports();
    }
    storeCurrent(parameter, value, [&](DSPromptingVarValue& values) { values.setSingleValue(value.get()); });
}

std::size_t CurrentValueMembers::NumberOfCurrentValues(Parameter& parameter) {
    return discreteCount(findCurrentValues(parameter));
}

Variant CurrentValueMembers::GetNthCurrentValue(Parameter& parameter, std::int16_t index) {
    const DSPromptingVarValue* const values = findCurrentValues(parameter);
    const std::size_t position = placeOf(index, discreteCount(values));
    return valueToVariant(parameter.valueType(), values->getDiscreteValueData(position));
}

void CurrentValueMembers::AddCurrentValue(Parameter& parameter, Argument given) {
    constexpr Outcome takesRangesOnly = Outcome::message(31422);
    changeableReportOf(parameter);
    require(discreteOrRangeKindOf(parameter) != host::qvRangeValue, takesRangesOnly);
    const ValueType type = parameterTypeOf(parameter, Argument(Variant()));
    const ValueCopy value = parameterValueOf(type, given);
    checkLimits(parameter, type, value);
    storeCurrent(parameter, value, [&](DSPromptingVarValue& values) {
        requireRoomIn(values);
        require(
            values.holdsRanges() || !value || !values.hasRange({value.get(), value.get(), rangeFlag::closed}),
            alreadyAmongValues);
        if (!value && parameter.options().parameterType == QVParameterFieldType::storedProcedure) {
            values.setSingleValue(nullptr);
        } else {
            values.addValue(value.get());
        }
    });
}

std::size_t CurrentValueMembers::NumberOfCurrentRanges(Parameter& parameter) {
    const DSPromptingVarValue* const values = findCurrentValues(parameter);
    return values ? values->getRangeCount() : 0;
}

void CurrentValueMembers::GetNthCurrentRange(Parameter& parameter, std::int16_t index, Out<VARIANT> start,
                                             Out<VARIANT> end, Out<host::QVRangeInfo> bounds) {
    const DSPromptingVarValue& values = existing(findCurrentValues(parameter), DISP_E_BADINDEX);
    const DSPromptingVarValue::Range range = values.getRangeAt(placeOf(index, values.getRangeCount()));
    start.set(valueToVariant(parameter.valueType(), range.lower));
    end.set(valueToVariant(parameter.valueType(), range.upper));
    bounds.set(range.flags);
}

void CurrentValueMembers::AddCurrentRange(Parameter& parameter, Argument givenStart, Argument givenEnd,
                                          host::QVRangeInfo bounds) {
    constexpr Outcome takesNoRanges = Outcome::message(31419);
    changeableReportOf(parameter);
    require(discreteOrRangeKindOf(parameter) != host::qvDiscreteValue, takesNoRanges);
    const bool areNumbers = givenStart.find<double>() && givenEnd.find<double>();
    const bool isOpen = bounds & (host::qvRangeNoLowerBound | host::qvRangeNoUpperBound);
    require(isOpen || areNumbers || givenStart.value().vt == givenEnd.value().vt, DISP_E_TYPEMISMATCH);
    require(areSoundBounds(bounds));
    const ValueType type = parameterTypeOf(parameter, Argument(Variant()));
    // Gives the open side of a range the value of the other side.
    const ValueCopy start =
        parameterValueOf(type, bounds & host::qvRangeNoLowerBound ? givenEnd : givenStart);
    const ValueCopy end = parameterValueOf(type, bounds & host::qvRangeNoUpperBound ? givenStart : givenEnd);
    require(start || !isOpen, E_INVALIDARG,
            u"A range that is open at one end needs a value at the other end.");
    checkLimits(parameter, start, end);
    storeCurrent(parameter, start, [&](DSPromptingVarValue& values) {
        requireRoomIn(values);
        require(!values.hasRange({start.get(), end.get(), static_cast<BYTE>(bounds)}), alreadyAmongValues);
        check(values.addRange(start.get(), end.get(), static_cast<BYTE>(bounds)));
    });
}

}  // namespace varnock
