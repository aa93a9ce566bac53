/*
 * Copies the settings of a prompting parameter to a component object and back, with
 * ParameterProperties as the common form. Limits of dates, times and date-times travel as doubles:
 * a day number, a number of seconds, or days with the time as a fraction, and -1 for no limit.
 * withLimits() picks the pair of members for the value type, and the overloads of toNumber() and
 * fromNumber() follow from the type of those members.
 */
#include "fields/definitions/parameter_exchange.h"

#include <cmath>

#include "fields/definitions/parameter_field.h"
#include "foundation/dates/day_numbers.h"

namespace varnock {

namespace {

constexpr double noLimit = -1;

double toNumber(ParameterMoment moment) {
    // The day alone decides whether there is a limit; the seconds are ignored if it is noLimit.
    if (moment.day == ParameterMoment::noLimit) return noLimit;
    return combineDayAndTime(static_cast<LONG>(moment.day), static_cast<LONG>(moment.seconds));
}

double toNumber(DWORD limit) {
    return limit == ParameterMoment::noLimit ? noLimit : limit;
}

bool isLimit(double number) {
    // Refuses negative numbers, which include -1, and anything from noLimit upwards, so the later
    // casts to DWORD stay in range. NaN fails both comparisons and also counts as no limit.
    return number >= 0 && number < ParameterMoment::noLimit;
}

void fromNumber(double number, DWORD& limit) {
    limit = isLimit(number) ? static_cast<DWORD>(number) : ParameterMoment::noLimit;
}

void fromNumber(double number, ParameterMoment& limit) {
    limit = {};
    if (!isLimit(number)) return;
    // Rounds to whole seconds, because a fraction of a day is seldom exact.
    const double seconds = std::round(number * secondsPerDay);
    // For 10.5 the 907200 seconds split into day 10 and 43200 seconds. Splitting after the
    // rounding lets it carry: 10.999999 becomes day 11 and 0 seconds, not day 10 with a full day
    // of seconds.
    limit.day = static_cast<DWORD>(seconds / secondsPerDay);
    limit.seconds = static_cast<DWORD>(std::fmod(seconds, secondsPerDay));
}

// For dates and times, calls `use` with the smallest and the largest value that the parameter accepts.
template <class Options, class Use>
void withLimits(ValueType type, Options& options, Use&& use) {
    // At most one line applies; for other types `use` isn't called and the limits stay as they
    // are. Options is const on export and modifiable on import.
    if (type == ValueType::date) use(options.minimumDate, options.maximumDate);
    if (type == ValueType::time) use(options.minimumTime, options.maximumTime);
    if (type == ValueType::dateTime) use(options.minimumDateTime, options.maximumDateTime);
}

ErrorNumber componentError(ErrorNumber error) {
    // Success and notSupported pass through unchanged, so callers can still tell an unsupported
    // object from one that failed.
    return error && error != errors::notSupported ? errors::oleFailed : error;
}

}  // namespace

ErrorNumber RDPromptingVarFieldDefinition::exportToParameterObject(ParameterObject& object) const {
    ParameterProperties properties;
    properties.name = storedName();
    properties.valueType = valueType();
    properties.shortName = getShortName();
    properties.browseFieldName = options_.browseFieldName;
    properties.values = defaultValues_;
    properties.allowMultipleValues = options_.allowMultipleValues;
    properties.parameterType = options_.parameterType;
    properties.allowNull = options_.allowNull;
    withLimits(valueType(), options_, [&](const auto& minimum, const auto& maximum) {
        properties.minimum = toNumber(minimum);
        properties.maximum = toNumber(maximum);
    });
    properties.editMask = options_.editMask;
    properties.picklistSortMethod = options_.picklistSortMethod;
    properties.sortOnDescription = options_.sortOnDescription;
    // The flag for both kinds is tested first, because it takes precedence over discreteValues.
    // With neither set, the shape is range.
    properties.shape = options_.discreteAndRangeValues ? QVDiscreteOrRangeKind::discreteAndRange
                       : options_.discreteValues       ? QVDiscreteOrRangeKind::discrete
                                                       : QVDiscreteOrRangeKind::range;
    return componentError(object.write(properties));
}

ErrorNumber RDPromptingVarFieldDefinition::importFromParameterObject(ParameterObject& object) {
    ParameterProperties properties;
    // Nothing has been assigned yet, so a failed read leaves the parameter as it was.
    if (ErrorNumber error = object.read(properties)) return componentError(error);
    setName(properties.name);
    // Must come before withLimits() below, which chooses the limits by the parameter's new type.
    setValueType(properties.valueType);
    setShortName(properties.shortName);
    setBrowseFieldName(properties.browseFieldName);
    defaultValues_ = std::move(properties.values);
    setAllowMultipleValues(properties.allowMultipleValues);
    // Any type other than report is taken as storedProcedure, so no other value gets into the
    // options.
    options_.parameterType = properties.parameterType == QVParameterFieldType::report
                                 ? QVParameterFieldType::report
                                 : QVParameterFieldType::storedProcedure;
    options_.allowNull = properties.allowNull;
    withLimits(valueType(), options_, [&](auto& minimum, auto& maximum) {
        fromNumber(properties.minimum, minimum);
        fromNumber(properties.maximum, maximum);
    });
    options_.editMask = properties.editMask;
    setPicklistSort(properties.picklistSortMethod, properties.sortOnDescription, false);
    // Turns the shape back into three flags: discrete gives true, false, false; range gives false,
    // true, false; discreteAndRange gives true for all three.
    setDiscreteOrRangeKind(properties.shape != QVDiscreteOrRangeKind::range,
                           properties.shape != QVDiscreteOrRangeKind::discrete,
                           properties.shape == QVDiscreteOrRangeKind::discreteAndRange);
    return errors::none;
}

}  // namespace varnock
