#include "fields/definitions/parameter_field.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "fields/definitions/field_records.h"
#include "fields/definitions/parameter_picklist.h"
#include "fields/manager/field_manager_interface.h"
#include "fields/report/field_database.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/text_compare.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDPromptingVarFieldDefinition, RDFieldDefinition)

namespace {

// The number of the next parameter. Files store these numbers to match values with their parameters.
std::atomic<DWORD> nextParameterNumber{0};

constexpr LONG passwordMaskMessage = 18051;

}  // namespace

bool isPasswordMask(TextView mask) {
    CString inUsersLanguage;
    loadMessageText(passwordMaskMessage, inUsersLanguage);
    return mask == u"*" || compareStringsNoCase(mask, u"Password") == 0 ||
           (!mask.empty() && compareStringsNoCase(mask, inUsersLanguage) == 0);
}

RDPromptingVarFieldDefinition::RDPromptingVarFieldDefinition(RDFieldManagerBase* owner)
    : RDFieldDefinition(owner), parameterNumber_(static_cast<WORD>(nextParameterNumber++)) {}

RDPromptingVarFieldDefinition::RDPromptingVarFieldDefinition(RDFieldManagerBase* owner,
                                                             const ParameterSettings& settings)
    : RDPromptingVarFieldDefinition(owner) {
    assignFreeParameterNumber();
    setName(settings.name);
    sourceParameterName_ = settings.name;
    redefine(settings);
}

RDPromptingVarFieldDefinition::RDPromptingVarFieldDefinition(RDFieldManagerBase* owner,
                                                             const DatabaseParameter& parameter)
    : RDPromptingVarFieldDefinition(owner) {
    assignFreeParameterNumber();
    setValueType(parameter.valueType());
    setName(parameter.name());
    sourceParameterName_ = parameter.name();
    options_.promptText = parameter.promptText();
    options_.parameterType = QVParameterFieldType::storedProcedure;
    options_.allowNull = parameter.allowsNull();
    options_.allowMultipleValues = parameter.allowsMultipleValues();
    options_.rangeValues = parameter.allowsRangeValues();
    options_.discreteValues = !options_.rangeValues;
    if (options_.allowMultipleValues) {
        options_.discreteValues = parameter.allowsDiscreteValues();
        options_.discreteAndRangeValues = options_.discreteValues && options_.rangeValues;
    }
    options_.placeInGroup = parameter.isPlacedInGroup();
    options_.groupNumber = parameter.groupNumber();
    options_.exclusiveGroup = parameter.isExclusiveGroup();
}

void RDPromptingVarFieldDefinition::takeParameterNumber(WORD number) {
    parameterNumber_ = number;
    DWORD next = nextParameterNumber;
    while (next <= number && !nextParameterNumber.compare_exchange_weak(next, number + 1u)) {
    }
}

// Takes the next number that no parameter of the report has, because numbers start again after 65,536
// parameters.
void RDPromptingVarFieldDefinition::assignFreeParameterNumber() {
    const auto* manager = objectCast<RDFieldManagerInterface>(owner());
    if (!manager) return;
    for (std::size_t others = manager->getFields(FieldKind::parameter).size();
         others > 0 && manager->getParameterFieldByNumber(parameterNumber_); --others)
        parameterNumber_ = static_cast<WORD>(nextParameterNumber++);
}

bool RDPromptingVarFieldDefinition::isSecret() const {
    return isPasswordMask(options_.editMask);
}

void RDPromptingVarFieldDefinition::redefine(const ParameterSettings& settings) {
    setValueType(settings.valueType);
    const ParameterOptions old = std::exchange(options_, settings);
    setBrowseFieldName(settings.browseFieldName);
    defaultValues_ = settings.defaultValues;
    // Notifies the formulas that use the parameter, because they were compiled for the old options.
    if (old.allowMultipleValues != options_.allowMultipleValues ||
        old.discreteValues != options_.discreteValues || old.rangeValues != options_.rangeValues) {
        notifyDependants(hint::parameterOptionsChanged);
    }
}

void RDPromptingVarFieldDefinition::setValueType(ValueType type) {
    const ValueType old = valueType();
    if (type == old) return;
    clearDefaultValues();
    setBrowseFieldName({});
    setLimits(limitsFor(type));
    storeValueType(type);
    storeValueLength(type == ValueType::string ? maxStringLength : storedLength(type));
    if (type != ValueType::string) setEditMask({});
    if (type == ValueType::boolean) {
        setAllowMultipleValues(false);
        setDiscreteOrRangeKind(true, false, false);
    } else if (old == ValueType::boolean) {
        setPlaceInGroup(false);
        setGroupNumber(0);
        setExclusiveGroup(true);
    }
    notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(old));
    notifyDependants(hint::fieldNameOrTypeChanged);
}

ParameterLimits RDPromptingVarFieldDefinition::limitsFor(ValueType type) const {
    const bool isAlike = type == valueType() || (isNumericType(type) && isNumericType(valueType()));
    return isAlike ? static_cast<const ParameterLimits&>(options_) : ParameterLimits();
}

void RDPromptingVarFieldDefinition::setBrowseFieldName(const CString& name) {
    const auto* manager = name.empty() ? nullptr : objectCast<RDFieldManagerInterface>(owner());
    browsedColumn_.set(manager ? manager->findDatabaseFieldByName(name) : nullptr);
    options_.browseFieldName = name;
}

void RDPromptingVarFieldDefinition::setAllowMultipleValues(bool allow) {
    if (std::exchange(options_.allowMultipleValues, allow) != allow)
        notifyDependants(hint::parameterOptionsChanged);
}

void RDPromptingVarFieldDefinition::setDiscreteOrRangeKind(bool discrete, bool range, bool both) {
    if (both) {
        discrete = false;
        range = true;
    }
    const bool isChanged = discrete != options_.discreteValues || range != options_.rangeValues ||
                           both != options_.discreteAndRangeValues;
    options_.discreteValues = discrete;
    options_.rangeValues = range;
    options_.discreteAndRangeValues = both;
    if (isChanged) notifyDependants(hint::parameterOptionsChanged);
}

bool RDPromptingVarFieldDefinition::setEditMask(const CString& mask) {
    if (!mask.empty()) {
        if (valueType() != ValueType::string) return false;
        options_.rangeLimitEnabled = false;
        options_.minimum = options_.maximum = 0;
        options_.showDescriptionOnly = false;
    }
    options_.editMask = mask;
    if (isPasswordMask(mask)) {
        suggestValueOfRun({});
        // Sorts the default values, because their order would reveal which password was chosen.
        if (std::exchange(isInOrderOfRuns_, false)) {
            sortPicklist(defaultValues_, valueType(),
                         {.method = QVParameterPicklistSortMethod::alphanumericAscending});
        }
        setAllowMultipleValues(false);
        setDiscreteOrRangeKind(true, false, false);
    }
    return true;
}

void RDPromptingVarFieldDefinition::setPicklistSort(QVParameterPicklistSortMethod method, bool onDescription,
                                                    bool refresh) {
    const bool isChanged =
        method != options_.picklistSortMethod || onDescription != options_.sortOnDescription;
    options_.picklistSortMethod = method;
    options_.sortOnDescription = onDescription;
    if (refresh && isChanged) sortPicklist(defaultValues_, valueType(), picklistOrder(true));
}

PicklistOrder RDPromptingVarFieldDefinition::picklistOrder(bool latestFirst) const {
    const ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    const bool ignoresCase = report && report->getStringComparisonMode() == StringComparison::ignoreCase;
    return {options_.picklistSortMethod, options_.sortOnDescription, ignoresCase, latestFirst};
}

std::vector<ParameterValue> RDPromptingVarFieldDefinition::picklist() const {
    std::vector<ParameterValue> values = defaultValues_;
    // Keeps the order of equal texts, so that values that are already sorted stay as they are.
    if (options_.picklistSortMethod != QVParameterPicklistSortMethod::none)
        sortPicklist(values, valueType(), picklistOrder(false));
    return values;
}

bool RDPromptingVarFieldDefinition::moveToFront(const ValueCopy& value) {
    const auto known = std::ranges::find(defaultValues_, value, &ParameterValue::value);
    if (known == defaultValues_.end()) return false;
    std::rotate(defaultValues_.begin(), known, known + 1);
    return true;
}

void RDPromptingVarFieldDefinition::setDefaultValue(const ValueCopy& value) {
    suggestValueOfRun({});
    if (moveToFront(value)) return;
    if (defaultValues_.size() == 1 && defaultValues_.front().description.empty()) defaultValues_.clear();
    defaultValues_.insert(defaultValues_.begin(), {value, {}});
}

void RDPromptingVarFieldDefinition::suggestValueOfRun(const ValueCopy& value) {
    std::erase_if(defaultValues_, [](const ParameterValue& one) { return one.isOfRun; });
    if (!value) return;
    if (moveToFront(value)) {
        isInOrderOfRuns_ = true;
    } else {
        defaultValues_.insert(defaultValues_.begin(), {value, {}, true});
    }
}

void RDPromptingVarFieldDefinition::addDefaultValue(const void* value, const CString& description) {
    // Ignores null, which can't be a default value.
    if (!value) return;
    defaultValues_.push_back({ValueCopy(valueType(), value), description});
}

bool RDPromptingVarFieldDefinition::setNthDefaultValue(std::size_t index, const void* value) {
    if (!value) return deleteDefaultValue(index);
    if (index >= defaultValues_.size()) return false;
    defaultValues_[index].value = ValueCopy(valueType(), value);
    defaultValues_[index].isOfRun = false;
    return true;
}

bool RDPromptingVarFieldDefinition::deleteDefaultValue(std::size_t index) {
    if (index >= defaultValues_.size()) return false;
    defaultValues_.erase(defaultValues_.begin() + static_cast<std::ptrdiff_t>(index));
    return true;
}

bool RDPromptingVarFieldDefinition::setValueDescription(std::size_t index, const CString& text) {
    if (index >= defaultValues_.size()) return false;
    defaultValues_[index].description = text;
    defaultValues_[index].isOfRun = false;
    return true;
}

}  // namespace varnock
