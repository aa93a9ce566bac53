// Functions whose result depends on the record, the report or the field that is being formatted.
#include "fields/definitions/formula_field_base.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/values/data_value.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/evaluator.h"
#include "formula/evaluator/stored_values.h"

namespace varnock {

namespace {

bool inRepeatedGroupHeader(FLFunctionCall& call) {
    const DSRecordCursor* records = call.evaluator().environment().recordSource();
    return call.result(FLValue::boolean(records && records->isInRepeatedGroupHeader()));
}

bool onFirstRecord(FLFunctionCall& call) {
    const DSRecordCursor* records = call.evaluator().environment().recordSource();
    // Without a record source the answer is false, as there is no first record. With a single
    // record both this function and onLastRecord are true.
    return call.result(FLValue::boolean(records && !records->hasPreviousRecord()));
}

bool onLastRecord(FLFunctionCall& call) {
    const DSRecordCursor* records = call.evaluator().environment().recordSource();
    return call.result(FLValue::boolean(records && !records->hasNextRecord()));
}

bool drillDownGroupLevel(FLFunctionCall& call) {
    const DSRecordCursor* records = call.evaluator().environment().recordSource();
    return call.quantityResult(records ? records->getDrillDownGroupLevel() : 0);
}

// Returns the report's print date, or today's date if there is none.
ErrorNumber printDay(FLFormulaInterface& environment, LONG& day) {
    // Today stays the answer if there are no records, if the print date field can't be found, or
    // if its value is null or unreadable.
    day = environment.getToday();
    RDFieldDefinition* field = nullptr;
    const void* stored = nullptr;
    DSRecordCursor* records = environment.recordSource();
    if (!records || environment.getSpecialVarField(QVSpecialVarType::printDate, field) || !field)
        return errors::none;
    // A failure to fetch the value is the one case that is reported to the caller instead of being
    // replaced by today.
    if (ErrorNumber error = records->getValue(RecordPlace::current, *field, stored)) return error;
    FLValue value;
    if (stored && !readStoredValue(field->valueType(), stored, value)) day = value.day();
    return errors::none;
}

// Fetches as many business days as argument 0 asks for, counted from the day that printDay gives.
// The calendar is checked before the argument, so a missing calendar is the error reported first.
bool nextBusinessDays(FLFunctionCall& call) {
    FLFormulaInterface& environment = call.evaluator().environment();
    if (!environment.hasBusinessCalendar()) return call.fail(evaluationErrors::noBusinessCalendar);
    LONG count = 0;
    if (!call.whole(0, count) || count < 1) return call.fail(evaluationErrors::daysOutOfRange);
    LONG day = 0;
    if (ErrorNumber error = printDay(environment, day)) return call.fail(error);
    std::vector<LONG> days;
    if (ErrorNumber error = environment.getNextBusinessDays(day, count, days)) {
        // Keeps notImplemented, so that an unsupported call can be told from a calendar that
        // failed.
        return call.fail(error == errors::notImplemented ? error : evaluationErrors::businessCalendarFailed);
    }
    // A list that is too short is an error, so the formula never gets a partial array.
    if (static_cast<LONG>(days.size()) < count) return call.fail(evaluationErrors::outsideBusinessCalendar);
    std::vector<FLValue> dates;
    dates.reserve(days.size());
    for (const LONG found : days) dates.push_back(FLValue::date(found));
    return call.result(FLValue::array(FLValueKind::date, std::move(dates)));
}

bool isBusinessDay(FLFunctionCall& call) {
    FLFormulaInterface& environment = call.evaluator().environment();
    if (!environment.hasBusinessCalendar()) return call.fail(evaluationErrors::noBusinessCalendar);
    bool answer = false;
    const LONG day = call.argument(0).day();
    // Day number -1 isn't looked up and gives false. For other days an error from the calendar
    // makes the call fail.
    if (day != -1) {
        if (ErrorNumber error = environment.isBusinessDay(day, answer)) {
            return call.fail(error == errors::notImplemented ? error
                                                             : evaluationErrors::outsideBusinessCalendar);
        }
    }
    return call.result(FLValue::boolean(answer));
}

// Works only while the evaluation context holds a value source. If that source is missing or its
// value is null, the call fails, whereas currentFieldValue then ends without a result.
bool defaultAttribute(FLFunctionCall& call) {
    DSFieldDataValue* attribute = call.evaluator().context().valueSource;
    const void* stored = nullptr;
    if (!attribute) return call.fail(evaluationErrors::notFormatting);
    if (ErrorNumber error = attribute->getValue(stored)) return call.fail(error);
    if (!stored) return call.fail(evaluationErrors::notFormatting);
    const ValueType type = attribute->valueType();
    FLValue value;
    // The type is tested first, so readStoredValue runs only for numbers, booleans and strings. It
    // returns zero on success, and an error from it also ends as badCode.
    if ((type != ValueType::number && type != ValueType::boolean && type != ValueType::string) ||
        readStoredValue(type, stored, value)) {
        return call.fail(evaluationErrors::badCode);
    }
    return call.result(std::move(value));
}

// Returns a stored value as the result. If it is null, the formula has no result.
bool answerStoredValue(FLFunctionCall& call, const void* stored, ValueType type) {
    if (!stored) return call.stop();
    FLValue value;
    if (ErrorNumber error = readStoredValue(type, stored, value)) return call.fail(error);
    return call.result(std::move(value));
}

// A missing holder is treated like a null value and stops the formula, but an error from the
// holder makes it fail. The caller gives the type, because for grids it comes from the environment
// and not from the holder.
bool answerHeldValue(FLFunctionCall& call, DSFieldDataValue* holder, ValueType type) {
    const void* stored = nullptr;
    if (!holder) return call.stop();
    if (ErrorNumber error = holder->getValue(stored)) return call.fail(error);
    return answerStoredValue(call, stored, type);
}

bool currentFieldValue(FLFunctionCall& call) {
    // In the header of a cross-tab, returns the group's value instead of the text that the header shows.
    const RDFormulaFieldDefinitionBase* formula = call.evaluator().formula();
    const auto* header =
        objectCast<RDGroupNameFieldDefinition>(formula ? formula->formattedField() : nullptr);
    if (header && header->namesGridGroup()) {
        const void* stored = header->getCurrentCrossTabGroupValue();
        // A group of strings without a stored value falls through to the current field value
        // below. For other types the null itself is the answer, and the formula has no result.
        if (stored || header->valueType() != ValueType::string)
            return answerStoredValue(call, stored, header->valueType());
    }
    DSFieldDataValue* current = call.evaluator().context().currentFieldValue;
    // The type `none` is never used to read a value: without a current value answerHeldValue stops
    // before it gets that far.
    return answerHeldValue(call, current, current ? current->valueType() : ValueType::none);
}

bool gridRowColumnValue(FLFunctionCall& call) {
    if (call.argument(0).kind() != FLValueKind::string) return call.fail(evaluationErrors::badCode);
    const FLFormulaInterface& environment = call.evaluator().environment();
    ReportObject* cell = call.evaluator().context().gridCell;
    ValueType type = ValueType::string;
    // The text of argument 0 selects the row or column for this cell. The lookup also sets `type`,
    // which is needed to read the stored value, so it has to come before the call below.
    if (!cell || !environment.getGridValueType(cell, call.text(0), type)) {
        return call.fail(evaluationErrors::notFormatting);
    }
    return answerHeldValue(call, environment.getObjectValueSource(cell, call.text(0)), type);
}

constexpr FunctionEntry contextTable[] = {
#define FUNCTION_FAMILY CONTEXT_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

// The table has static storage, so the span stays valid after the return.
std::span<const FunctionEntry> contextFunctions() {
    return contextTable;
}

}  // namespace varnock
