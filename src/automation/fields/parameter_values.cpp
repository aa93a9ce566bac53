#include "automation/fields/parameter_values.h"

#include <cmath>
#include <cstring>

#include "automation/fields/field_values.h"
#include "automation/frame/explained_refusal.h"
#include "automation/frame/results.h"
#include "database/engine/value_conversions.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/dates/day_numbers.h"
#include "platform/base/date_fields.h"

namespace varnock {

namespace {

constexpr Outcome valueBeyondLimits = Outcome::message(31434);
constexpr Outcome startBehindEnd = Outcome::message(31435);

bool hasNumberLimits(ValueType type) {
    return type == ValueType::number || type == ValueType::currency || type == ValueType::string;
}

// Reads a date, a time or both. A part that the type lacks is 0.
ParameterMoment momentIn(ValueType type, const void* value) {
    DWORD words[2] = {};
    std::memcpy(type == ValueType::time ? &words[1] : words, value, storedLength(type));
    return {words[0], words[1]};
}

double secondsOf(ParameterMoment moment) {
    return moment.day * double{secondsPerDay} + moment.seconds;
}

// Returns the number that is compared with the limits, such as the length of a text.
double measureOf(ValueType type, const void* value) {
    if (type == ValueType::string)
        return static_cast<double>(TextView(static_cast<const char16_t*>(value)).size());
    if (!hasNumberLimits(type)) return secondsOf(momentIn(type, value));
    double number = 0;
    std::memcpy(&number, value, sizeof number);
    return fromEngineNumber(number);
}

ParameterMoment momentLimit(const ParameterLimits& limits, ValueType type, Limit which) {
    const bool isMinimum = which == Limit::minimum;
    if (type == ValueType::date) return {isMinimum ? limits.minimumDate : limits.maximumDate, 0};
    if (type == ValueType::time) return {0, isMinimum ? limits.minimumTime : limits.maximumTime};
    return isMinimum ? limits.minimumDateTime : limits.maximumDateTime;
}

// Returns a limit as a number that can be compared with `measureOf`; infinite if a date or time has no limit.
double limitOf(const ParameterLimits& limits, ValueType type, Limit which) {
    if (hasNumberLimits(type)) return which == Limit::minimum ? limits.minimum : limits.maximum;
    const ParameterMoment moment = momentLimit(limits, type, which);
    if (moment.day != ParameterMoment::noLimit && moment.seconds != ParameterMoment::noLimit)
        return secondsOf(moment);
    return which == Limit::minimum ? -HUGE_VAL : HUGE_VAL;
}

void requireLimitsInOrder(const RDPromptingVarFieldDefinition& parameter, Limit which, double measure) {
    const bool isMinimum = which == Limit::minimum;
    const double other =
        limitOf(parameter.options(), parameter.valueType(), isMinimum ? Limit::maximum : Limit::minimum);
    if (isMinimum ? measure <= other : measure >= other) return;
    if (other == 0 && hasNumberLimits(parameter.valueType()))
        refuse(startBehindEnd, isMinimum ? u"Set MaximumValue first: it is 0 until then."
                                         : u"Set MinimumValue first: it is 0 until then.");
    refuse(startBehindEnd);
}

[[noreturn]] void refuseLimitOfOtherType(ValueType type) {
    refuse(DISP_E_TYPEMISMATCH, type == ValueType::string
                                    ? u"Texts are limited by their length: give a number."
                                : type == ValueType::boolean ? u"Booleans have no limits."
                                : hasNumberLimits(type)      ? u"The limits must be numbers."
                                                        : u"The limits must be dates or times (VT_DATE).");
}

void takeNumber(ParameterLimits& limits, const RDPromptingVarFieldDefinition& parameter, Limit which,
                double number) {
    constexpr double maxTextLength = 255;
    if (!hasNumberLimits(parameter.valueType())) refuseLimitOfOtherType(parameter.valueType());
    if (parameter.valueType() == ValueType::string) requireBetween(number, 0, maxTextLength);
    require(std::isfinite(number));
    requireLimitsInOrder(parameter, which, number);
    (which == Limit::minimum ? limits.minimum : limits.maximum) = number;
}

void takeMoment(ParameterLimits& limits, const RDPromptingVarFieldDefinition& parameter, Limit which,
                const Argument& value) {
    constexpr Outcome invalidDate = Outcome::message(30443);
    const ValueType type = parameter.valueType();
    if (value.value().vt != VT_DATE || hasNumberLimits(type)) refuseLimitOfOtherType(type);
    require(isAutomationDate(value.value().date), invalidDate);
    const ParameterMoment moment = momentIn(type, parameterValueOf(type, value).get());
    requireLimitsInOrder(parameter, which, secondsOf(moment));
    const bool isMinimum = which == Limit::minimum;
    if (type == ValueType::date) {
        (isMinimum ? limits.minimumDate : limits.maximumDate) = moment.day;
    } else if (type == ValueType::time) {
        (isMinimum ? limits.minimumTime : limits.maximumTime) = moment.seconds;
    } else {
        (isMinimum ? limits.minimumDateTime : limits.maximumDateTime) = moment;
    }
}

template <class T>
T givenAs(const Argument& value, TextView wanted) {
    const std::optional<T> found = value.find<T>();
    if (!found)
        refuse(DISP_E_TYPEMISMATCH,
               u"The parameter takes " + CString(wanted) + u"; values of other types aren't converted.");
    return *found;
}

// Whether the value is within the limit, even if limits are turned off. For a text, compares its length.
bool isWithin(Limit which, const ParameterLimits& limits, ValueType type, const void* value) {
    if (!value || type == ValueType::boolean) return true;
    const double measure = measureOf(type, value), limit = limitOf(limits, type, which);
    return which == Limit::minimum ? measure >= limit : measure <= limit;
}

}  // namespace

bool isParameterType(ValueType type) {
    return (type >= ValueType::number && type <= ValueType::string) || type == ValueType::dateTime;
}

ValueType parameterTypeOf(const RDPromptingVarFieldDefinition& parameter, const Argument& named) {
    const ValueType type =
        named.isGiven() ? automationToFieldValueType(named.as<LONG>()) : parameter.valueType();
    require(isParameterType(type), DISP_E_TYPEMISMATCH);
    return type;
}

ValueCopy parameterValueOf(ValueType type, const Argument& value) {
    if (!value.isGiven()) return {};
    if (type == ValueType::string) return {type, CString(givenAs<TextView>(value, u"a text")).c_str()};
    if (type == ValueType::boolean) {
        const WORD flag = givenAs<bool>(value, u"a boolean");
        return {type, &flag};
    }
    if (hasNumberLimits(type)) {
        const double number = toEngineNumber(givenAs<double>(value, u"a number"));
        require(std::isfinite(number));
        return {type, &number};
    }
    const auto given = givenAs<DayAndTime>(value, u"a date or time (VT_DATE)");
    const bool hasDate = given.day != 0;
    if (type == ValueType::time && hasDate)
        refuse(DISP_E_TYPEMISMATCH, u"The parameter takes a time without a date.");
    if (type != ValueType::time && !hasDate)
        refuse(DISP_E_TYPEMISMATCH,
               u"The parameter needs a date; 30 December 1899 means that there is none.");
    if (type == ValueType::date && given.seconds != 0)
        refuse(DISP_E_TYPEMISMATCH, u"The parameter takes a date without a time.");
    const LONG words[] = {given.day, given.seconds};
    return {type, type == ValueType::time ? &words[1] : words};
}

void checkLimits(const RDPromptingVarFieldDefinition& parameter, ValueType type, const ValueCopy& value) {
    const ParameterLimits limits = parameter.limitsFor(type);
    require(!limits.rangeLimitEnabled || (isWithin(Limit::minimum, limits, type, value.get()) &&
                                          isWithin(Limit::maximum, limits, type, value.get())),
            valueBeyondLimits);
}

void checkLimits(const RDPromptingVarFieldDefinition& parameter, const ValueCopy& start,
                 const ValueCopy& end) {
    const ValueType type = parameter.valueType();
    checkLimits(parameter, type, start);
    if (!parameter.options().rangeLimitEnabled || !start || !end || type == ValueType::boolean) return;
    const auto text = [](const ValueCopy& value) {
        return TextView(static_cast<const char16_t*>(value.get()));
    };
    require(type == ValueType::string ? text(start) <= text(end)
                                      : measureOf(type, start.get()) <= measureOf(type, end.get()),
            startBehindEnd);
    require(isWithin(Limit::maximum, parameter.options(), type, end.get()), valueBeyondLimits);
}

Variant limitToVariant(const RDPromptingVarFieldDefinition& parameter, Limit which) {
    const ValueType type = parameter.valueType();
    if (hasNumberLimits(type)) return Variant(limitOf(parameter.options(), type, which));
    if (type == ValueType::boolean) {
        // Returns 1 as the maximum of a Boolean parameter, because hosts expect it instead of VARIANT_TRUE.
        Variant flag(false);
        flag.boolean = which == Limit::maximum;
        return flag;
    }
    const ParameterMoment moment = momentLimit(parameter.options(), type, which);
    const DWORD words[] = {moment.day, moment.seconds};
    return valueToVariant(type, type == ValueType::time ? &words[1] : words);
}

void setLimit(RDPromptingVarFieldDefinition& parameter, Limit which, const Argument& value) {
    ParameterLimits limits = parameter.options();
    if (const std::optional<double> number = value.find<double>()) {
        takeNumber(limits, parameter, which, *number);
    } else {
        takeMoment(limits, parameter, which, value);
    }
    limits.rangeLimitEnabled |= parameter.options().parameterType == QVParameterFieldType::report;
    parameter.setLimits(limits);
    const ValueType type = parameter.valueType();
    if (type == ValueType::date || type == ValueType::time) return;
    for (std::size_t i = parameter.defaultValues().size(); i-- > 0;) {
        if (!isWithin(which, limits, type, parameter.defaultValues()[i].value.get()))
            parameter.deleteDefaultValue(i);
    }
}

}  // namespace varnock
