#include "ui/prompting/value_rules.h"

#include <cmath>

#include "fields/values/stored_parts.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_reader.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/message_texts.h"
#include "rows/values/field_values.h"

namespace varnock {

namespace {

constexpr LONG booleanHint = 17162;
constexpr LONG currencyHint = 17163;
constexpr LONG numberHint = 17164;
constexpr LONG dateHint = 17165;
constexpr LONG timeHint = 17376;
constexpr LONG dateTimeHint = 17378;
constexpr LONG textTooLong = 18048;
constexpr LONG textTooShort = 18049;
constexpr LONG numberOutOfRange = 18053;
constexpr LONG dateOutOfRange = 18054;
constexpr LONG timeOutOfRange = 18055;
constexpr LONG dateTimeOutOfRange = 18056;
constexpr LONG digitExpected = 18057;

template <class... Arguments>
CString promptMessage(LONG id, const Arguments&... arguments) {
    CString text;
    loadFormattedMessage(text, id, arguments...);
    return text;
}

CString promptTextOf(ValueType type, const void* value) {
    CString text;
    formatValueToText(type, value, text, valueTextFlag::allDecimals);
    // Removes the blanks before the hours, which align times in a column.
    if (type != ValueType::string) text.trim();
    return text;
}

}  // namespace

PromptMoment PromptMoment::of(ValueType type, const void* value) {
    if (type == ValueType::time) return {0, readStored<LONG>(value)};
    return {readStored<LONG>(value), type == ValueType::dateTime ? readStored<LONG>(value, 1) : 0};
}

PromptMoment PromptMoment::now() {
    return {getTodayDayNumber(), getNowSeconds()};
}

ValueCopy PromptMoment::asValue(ValueType type) const {
    const LONG words[] = {day, seconds};
    return {type, type == ValueType::time ? &words[1] : words};
}

PromptValueRules::PromptValueRules(ValueType type, const ParameterOptions& options)
    : type_(type),
      isPassword_(isPasswordMask(options.editMask)),
      isLimited_(options.rangeLimitEnabled || !options.editMask.empty()),
      minimum_(options.minimum),
      maximum_(options.maximum) {
    if (type == ValueType::string && !isPassword_) mask_ = EditMask(options.editMask);
    if (!isMomentType(type)) return;
    const bool hasDay = type != ValueType::time;
    const bool hasTime = type != ValueType::date;
    // Sets `limit` to the parameter's own limit or else to `widest`. Returns whether the parameter has one.
    const auto take = [&](PromptMoment& limit, PromptMoment widest, DWORD date, DWORD time,
                          ParameterMoment both) {
        const ParameterMoment given = hasDay && hasTime ? both : ParameterMoment{date, time};
        const bool isSet =
            options.rangeLimitEnabled && (hasDay ? given.day : given.seconds) != ParameterMoment::noLimit;
        if (isSet && given.day < static_cast<DWORD>(makeDayNumber(10000, 1, 1)))
            widest.day = static_cast<LONG>(given.day);
        if (isSet && given.seconds < secondsPerDay) widest.seconds = static_cast<LONG>(given.seconds);
        limit = {hasDay ? widest.day : 0, hasTime ? widest.seconds : 0};
        return isSet;
    };
    hasEarliest_ = take(earliest_, {makeDayNumber(1753, 1, 1), 0}, options.minimumDate, options.minimumTime,
                        options.minimumDateTime);
    hasLatest_ = take(latest_, {makeDayNumber(9999, 12, 31), secondsPerDay - 1}, options.maximumDate,
                      options.maximumTime, options.maximumDateTime);
}

ValueCopy PromptValueRules::presentMoment() const {
    const PromptMoment now = PromptMoment::of(type_, PromptMoment::now().asValue(type_).get());
    return std::max(earliest_, std::min(now, latest_)).asValue(type_);
}

CString PromptValueRules::textOf(const void* value) const {
    return mask_.withLiterals(promptTextOf(type_, value));
}

CString PromptValueRules::typeHint() const {
    const auto sample = [](ValueType type) {
        const PromptMoment moment{makeDayNumber(2001, 12, 31), makeTimeSeconds(13, 45, 30)};
        return promptTextOf(type, moment.asValue(type).get());
    };
    CString trueWord, falseWord;
    switch (plainType(type_)) {
        case ValueType::number:
            return messageText(numberHint);
        case ValueType::currency:
            return messageText(currencyHint);
        case ValueType::boolean:
            getBooleanWords(trueWord, falseWord);
            return promptMessage(booleanHint, trueWord, falseWord);
        case ValueType::date:
        case ValueType::time:
            return promptMessage(type_ == ValueType::date ? dateHint : timeHint, sample(type_));
        case ValueType::dateTime:
            return promptMessage(dateTimeHint, sample(ValueType::date), sample(ValueType::time));
        default:
            return messageText(prompt_message::valueRequired);
    }
}

std::optional<PromptValueRules::Refusal> PromptValueRules::validate(TextView text, ValueCopy value) const {
    const bool isString = plainType(type_) == ValueType::string;
    if (!isString && !isNumericType(type_) && !isMomentType(type_)) return {};
    if (text.empty() && (isLimited_ || !isString)) return Refusal{messageText(prompt_message::valueRequired)};
    if (isString) return validateString(text);
    if (!value) value = parseValueForType(type_, text);
    return isNumericType(type_) ? validateNumber(text, value) : validateMoment(value);
}

std::optional<PromptValueRules::Refusal> PromptValueRules::validateNumber(TextView text,
                                                                          const ValueCopy& value) const {
    if (!value) {
        LONG badIndex = -1;
        normalizeNumberText(text, type_ == ValueType::currency, &badIndex);
        return Refusal{messageText(digitExpected), badIndex < 0 ? std::nullopt : std::optional(badIndex)};
    }
    // Allows for rounding, because values are stored times 100, which is seldom exact: 0.07 must pass a limit
    // of 0.07.
    const double least = minimum_ * 100;
    const double most = maximum_ * 100;
    const double number = fieldValueToDouble(type_, value.get());
    const double rounding = std::abs(number) * 1e-15;
    if (!isLimited_ || (number >= least - rounding && number <= most + rounding)) return {};
    return Refusal{promptMessage(numberOutOfRange, promptTextOf(ValueType::number, &least),
                                 promptTextOf(ValueType::number, &most))};
}

std::optional<PromptValueRules::Refusal> PromptValueRules::validateString(TextView text) const {
    const auto length = static_cast<std::int64_t>(text.size());
    if (!mask_.empty()) {
        if (length > mask_.length())
            return Refusal{promptMessage(textTooLong, mask_.length()), mask_.length()};
        if (const auto fault = mask_.checkMaskedText(text))
            return Refusal{messageText(fault->message), fault->position};
    }
    const auto whole = [](double limit) {
        return limit > 0 ? static_cast<LONG>(std::min(limit, 2147483647.0)) : 0;
    };
    const LONG least = whole(minimum_);
    const LONG most = whole(maximum_);
    if (!isLimited_ || (least == 0 && most == 0)) return {};
    if (length < least) return Refusal{promptMessage(textTooShort, least)};
    if (length > most) return Refusal{promptMessage(textTooLong, most)};
    return {};
}

std::optional<PromptValueRules::Refusal> PromptValueRules::validateMoment(const ValueCopy& value) const {
    const PromptMoment moment = value ? PromptMoment::of(type_, value.get()) : PromptMoment{noDay, noTime};
    if (moment.day == noDay || moment.seconds == noTime) return Refusal{typeHint()};
    if (!(hasEarliest_ && moment < earliest_) && !(hasLatest_ && moment > latest_)) return {};
    const LONG message = type_ == ValueType::date   ? dateOutOfRange
                         : type_ == ValueType::time ? timeOutOfRange
                                                    : dateTimeOutOfRange;
    return Refusal{
        promptMessage(message, textOf(earliest_.asValue(type_).get()), textOf(latest_.asValue(type_).get()))};
}

}  // namespace varnock
