/*
 * Implements the typed constant that a highlighting rule compares with. A value pairs a type with
 * an engine value, and all integer types are folded into one when it is constructed or converted.
 * For display and formula text, numbers, dates, times and booleans are first laid out in their
 * stored form and handed to the shared formatters. Saving picks a record tag by type, and loading
 * uses that tag to create a value of the right type. Both then go through the same field routine,
 * so the two layouts can't drift apart.
 */
#include "fields/highlighting/highlighting_values.h"

#include <cmath>
#include <limits>

#include "fields/values/formula_literals.h"
#include "fields/values/value_formatter.h"
#include "formula/evaluator/comparison.h"
#include "formula/evaluator/stored_values.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_CLASS_RECORD(HighlightingValue, CZSortableObject)

namespace {

constexpr WORD stopTag = TslvStream::defaultStopTag;
// Marks the part common to the records of all value types; `fields` puts it before the type's own
// data.
constexpr RecordKind commonRecord{.tag = 343, .width = LengthWidth::four};

// Links a record tag to the type that `load` gives a new value. Integer types have no entry of
// their own: they are saved under the tag of `number`, and a flag inside the record tells them
// apart. A type without an entry can't be saved.
struct StoredForm {
    WORD tag;
    ValueType type;
};
constexpr StoredForm storedForms[] = {
    {344, ValueType::string},   {345, ValueType::currency}, {346, ValueType::number}, {347, ValueType::date},
    {348, ValueType::dateTime}, {349, ValueType::time},     {350, ValueType::boolean}};

// Returns `number` for all integer types, because their values are stored in the same way.
ValueType kindOf(ValueType type) {
    return isIntegerType(type) ? ValueType::number : type;
}

// Folds every integer type into `int32s`, the only integer type that a value keeps in `type_`.
ValueType sharedType(ValueType type) {
    return isIntegerType(type) ? ValueType::int32s : type;
}

// Engine numbers are scaled by 100, so 1250 stands for 12.5 and gives 12, and -199 gives -1. The
// result is clamped to the range of LONG before the cast, because casting a double outside that
// range is undefined; NaN gives 0.
LONG wholePart(double engineNumber) {
    constexpr double least = std::numeric_limits<LONG>::min();
    constexpr double greatest = std::numeric_limits<LONG>::max();
    const double whole = std::trunc(engineNumber / 100);
    return std::isnan(whole) ? 0 : static_cast<LONG>(std::clamp(whole, least, greatest));
}

FLValue defaultOf(ValueType type) {
    switch (type) {
        case ValueType::currency:
            return FLValue::currency(0);
        case ValueType::boolean:
            return FLValue::boolean(false);
        case ValueType::date:
            return FLValue::date(noDay);
        case ValueType::time:
            return FLValue::time(0);
        case ValueType::dateTime:
            return FLValue::dateTime(noDay, 0);
        case ValueType::string:
            return FLValue::string({});
        default:
            return FLValue::number(0);
    }
}

// Calls `use` with the value in its stored layout.
template <class Use>
auto withStored(ValueType type, const FLValue& value, Use&& use) {
    // The pointer passed to `use` refers to these locals or to the text of `value`, so `use` must
    // not keep it after returning.
    const double number = value.isNumeric() ? value.engineNumber() : 0;
    const LONG whole = wholePart(number);
    const WORD truth = value.kind() == FLValueKind::boolean && value.truth() ? 1 : 0;
    const bool isMoment = isMomentType(type);
    // Day first, then seconds: the layout of a date and time. A time alone starts at the second
    // element.
    const LONG moment[] = {isMoment ? value.day() : noDay, isMoment ? value.seconds() : noTime};
    switch (type) {
        case ValueType::string:
            return use(type, value.text().c_str());
        case ValueType::int32s:
            return use(type, &whole);
        case ValueType::boolean:
            return use(type, &truth);
        case ValueType::date:
        case ValueType::dateTime:
            return use(type, moment);
        case ValueType::time:
            return use(type, moment + 1);
        default:
            return use(type, &number);
    }
}

}  // namespace

HighlightingValue::HighlightingValue(ValueType type) : type_(sharedType(type)), value_(defaultOf(type_)) {}

CString HighlightingValue::getDisplayText() const {
    if (type_ == ValueType::string) return value_.text();
    return withStored(type_, value_, [](ValueType type, const void* value) {
        CString text;
        formatValueToText(type, value, text, valueTextFlag::allDecimals);
        return text;
    });
}

CString HighlightingValue::getFormulaText() const {
    if (type_ == ValueType::string) {
        CString text = value_.text();
        // Quotes are doubled before the loop, because the loop adds quotes of its own that must
        // stay single. For example, a"b, CR, LF, c becomes "a""b"+chr(13)+chr(10)+"c".
        text.replace(u"\"", u"\"\"");
        // Writes line breaks outside the quotes, as calls of chr().
        CString result = u"\"";
        for (LONG at = 0; at < text.length(); ++at) {
            if (text[at] == u'\r' && at + 1 < text.length() && text[at + 1] == u'\n') {
                result += u"\"+chr(13)+chr(10)+\"";
                // Skips the line feed, which has already been written together with the carriage
                // return.
                ++at;
            } else if (text[at] == u'\r') {
                result += u"\"+chr(13)+\"";
            } else if (text[at] == u'\n') {
                result += u"\"+chr(10)+\"";
            } else {
                result += text[at];
            }
        }
        return result += u'"';
    }
    // Writes currency as a plain number, because formulas can compare the two.
    const ValueType type = type_ == ValueType::currency ? ValueType::number : type_;
    // Changing only the type is enough for currency, because `withStored` passes the same double
    // for both types.
    return withStored(type, value_, [](ValueType stored, const void* value) {
        CString text;
        formatValueAsFormulaLiteral(stored, value, LiteralForm::first, text);
        return text;
    });
}

bool HighlightingValue::canConvertTo(ValueType type) const noexcept {
    if (sharedType(type) == type_) return true;
    if (isNumeric()) return isNumericType(type);
    // A time converts to neither of these, as it has no day.
    return (type_ == ValueType::date && type == ValueType::dateTime) ||
           (type_ == ValueType::dateTime && type == ValueType::date);
}

bool HighlightingValue::convertTo(ValueType type) {
    if (!canConvertTo(type)) return false;
    if (sharedType(type) == type_) return true;
    if (isNumeric()) {
        const double number = value_.engineNumber();
        // The fraction is kept even if the new type is an integer; `withStored` cuts it off only
        // when text is made. So 12.5 shows as 12 after conversion to an integer type, and as 12.5
        // again after conversion back to `number`.
        value_ = type == ValueType::currency ? FLValue::currency(number) : FLValue::number(number);
    } else {
        // A date becomes midnight of that day. Converting a date and time to a date drops the
        // seconds, so converting back doesn't restore them.
        value_ = type == ValueType::date ? FLValue::date(value_.day()) : FLValue::dateTime(value_.day(), 0);
    }
    type_ = sharedType(type);
    return true;
}

bool HighlightingValue::isEqual(const CZObject& other) const {
    if (this == &other) return true;
    const auto* value = objectCast<const HighlightingValue>(&other);
    bool result = false;
    // An integer and a number can be equal, as `kindOf` treats them alike, but currency never
    // equals a number here. `compareValues` reports by its return value whether it could compare,
    // and puts the answer in `result`, so both must be true.
    return value && kindOf(type_) == kindOf(value->type_) &&
           compareValues(value_, FLComparison::equal, value->value_, result, isCaseSensitive_) && result;
}

bool HighlightingValue::isLessThan(const CZSortableObject& other) const {
    const auto* value = objectCast<const HighlightingValue>(&other);
    bool result = false;
    // Unlike `isEqual`, this doesn't require the same kind; values that can't be compared count as
    // not less.
    return value && compareValues(value_, FLComparison::less, value->value_, result, isCaseSensitive_) &&
           result;
}

ErrorNumber HighlightingValue::save(TslvStream& stream) const {
    const auto form = std::ranges::find(storedForms, kindOf(type_), &StoredForm::type);
    if (form == std::end(storedForms)) return setError(errors::notSupported);
    const RecordKind kind{.tag = form->tag, .width = LengthWidth::four};
    // The cast is needed because `fields` serves loading too and assigns to the members.
    return saveRecord(stream, kind,
                      [this](RecordFields& record) { const_cast<HighlightingValue*>(this)->fields(record); });
}

// Skips records with other tags until it finds a value. `out` stays null unless a value has been
// read completely.
ErrorNumber HighlightingValue::load(TslvStream& stream, std::unique_ptr<HighlightingValue>& out) {
    out.reset();
    for (;;) {
        WORD tag = 0;
        if (ErrorNumber error = stream.peekNextTag(tag)) return error;
        // The tag is only peeked at, so the stop record is left in the stream for the caller.
        if (tag == stopTag) return setError(errors::recordNotFound);
        const auto form = std::ranges::find(storedForms, tag, &StoredForm::tag);
        if (form != std::end(storedForms)) {
            auto value = std::make_unique<HighlightingValue>(form->type);
            const RecordKind kind{.tag = tag, .width = LengthWidth::four};
            if (ErrorNumber error =
                    loadRecord(stream, kind, [&](RecordFields& record) { value->fields(record); })) {
                return error;
            }
            out = std::move(value);
            return errors::none;
        }
        WORD version = 0;
        if (ErrorNumber error = stream.readRecordHeader(tag, version)) return error;
        if (ErrorNumber error = stream.closeRecord()) return error;
    }
}

void HighlightingValue::fields(RecordFields& record) {
    record.mark(commonRecord);
    // A time is stored without its day and a date without its seconds; a date and time has both,
    // day first. These conditions define the record layout, so changing them makes saved records
    // unreadable.
    const auto moments = [&] {
        LONG day = value_.day();
        LONG seconds = value_.seconds();
        if (type_ != ValueType::time) record.int32(day);
        if (type_ != ValueType::date) record.int32(seconds);
        value_ = type_ == ValueType::date   ? FLValue::date(day)
                 : type_ == ValueType::time ? FLValue::time(seconds)
                                            : FLValue::dateTime(day, seconds);
    };
    switch (type_) {
        case ValueType::string:
            return record.string(value_.text());
        case ValueType::boolean: {
            WORD truth = value_.truth() ? 1 : 0;
            record.int16(truth);
            value_ = FLValue::boolean(truth != 0);
            return;
        }
        case ValueType::date:
        case ValueType::time:
        case ValueType::dateTime:
            return moments();
        default: {
            WORD isWhole = type_ == ValueType::int32s ? 1 : 0;
            double number = value_.engineNumber();
            // Currency has its own tag and needs no flag. For the other numbers the flag comes
            // before the number and says whether the type is an integer.
            if (type_ != ValueType::currency) record.int16(isWhole);
            // Stored in the engine's scale: 12.5 is written as 1250.
            record.float64(number);
            record.check(std::isfinite(number));
            if (type_ == ValueType::currency) {
                value_ = FLValue::currency(number);
            } else {
                // `load` creates the value as `number`, since the tag doesn't distinguish
                // integers, so the flag sets the final type here.
                type_ = isWhole ? ValueType::int32s : ValueType::number;
                value_ = FLValue::number(number);
            }
        }
    }
}

std::unique_ptr<HighlightingValue> createHighlightingValue(ValueType type, const void* value,
                                                           bool isCaseSensitive) {
    // Relies on the order of ValueType: of the types after `string`, only `dateTime` is accepted.
    if (type > ValueType::string && type != ValueType::dateTime) return nullptr;
    if (!value) return std::make_unique<HighlightingValue>(type);
    FLValue read;
    // Reads with the original type, because the layout of the data depends on it; the integer
    // types are folded only afterwards. Data that can't be read gives null, whereas a null `value`
    // gives the default of the type.
    if (readStoredValue(type, value, read)) return nullptr;
    return std::make_unique<HighlightingValue>(sharedType(type), std::move(read), isCaseSensitive);
}

}  // namespace varnock
