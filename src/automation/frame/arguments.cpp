#include "automation/frame/arguments.h"

#include <algorithm>
#include <cstring>

#include "automation/frame/explained_refusal.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/definitions/summary_field.h"
#include "formula/compiler/compiler_front.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/formula_error.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/errors/error_description.h"
#include "foundation/text/number_text.h"
#include "model/report/report_definition.h"
#include "platform/base/date_fields.h"
#include "platform/com/safe_array.h"
#include "platform/com/stock_objects_interfaces.h"

namespace varnock {

Argument::Argument(const VARIANT& value) noexcept : value_(value), isReference_(value.vt & VT_BYREF) {
    if (value_.vt == (VT_BYREF | VT_VARIANT) && value_.reference)
        value_ = *static_cast<const VARIANT*>(value.reference);
    if (!(value_.vt & VT_BYREF) || !value_.reference) return;
    const auto type = static_cast<VARTYPE>(value_.vt & ~VT_BYREF);
    const std::size_t size = type & VT_ARRAY ? sizeof(SAFEARRAY*) : storedSize(type);
    if (size == 0 || size > sizeof value_.ui8) return;
    const void* const place = std::exchange(value_.reference, nullptr);
    value_.vt = type;
    std::memcpy(&value_.ui8, place, size);
}

template <>
std::optional<LONG> Argument::find() const {
    if (value_.vt == VT_I2) return value_.i2;
    if (value_.vt == VT_I4) return value_.i4;
    return std::nullopt;
}

template <>
std::optional<double> Argument::find() const {
    if (value_.vt == VT_R8) return value_.r8;
    return find<LONG>();
}

template <>
std::optional<bool> Argument::find() const {
    if (value_.vt == VT_BOOL) return value_.boolean != 0;
    return std::nullopt;
}

template <>
std::optional<TextView> Argument::find() const {
    if (value_.vt == VT_BSTR) return bstrView(value_.text);
    return std::nullopt;
}

template <>
std::optional<DayAndTime> Argument::find() const {
    if (value_.vt == VT_DATE) return dayAndTimeOf(value_.date);
    return std::nullopt;
}

template <>
std::optional<IUnknown*> Argument::find() const {
    if (value_.vt == VT_DISPATCH) return value_.dispatch;
    if (value_.vt == VT_UNKNOWN) return value_.unknown;
    return std::nullopt;
}

SAFEARRAY* Argument::array() const noexcept {
    return (value_.vt & (VT_ARRAY | VT_BYREF)) == VT_ARRAY ? value_.array : nullptr;
}

std::vector<LONG> Argument::integers() const {
    std::vector<LONG> values;
    if (!isGiven()) return values;
    require(value_.vt & VT_ARRAY, DISP_E_TYPEMISMATCH);
    SAFEARRAY* const given = array();
    if (!given || given->elementCount() == 0) return values;
    const auto read = [&]<class Element>(Element, auto&& valueOf) {
        const SafeArrayAccess<Element> access(*given);
        for (const Element& one : access.elements().first(given->bounds[0].cElements))
            values.push_back(valueOf(one));
    };
    if (given->type == VT_I2) {
        read(std::int16_t{}, std::identity());
    } else if (given->type == VT_I4) {
        read(LONG{}, std::identity());
    } else {
        require(given->type == VT_VARIANT, DISP_E_TYPEMISMATCH);
        read(VARIANT{}, [](const VARIANT& one) { return Argument(one).as<LONG>(); });
    }
    return values;
}

DayAndTime dayAndTimeOf(DATE date) {
    const std::optional<DateFields> moment = fieldsFromDate(date);
    require(moment.has_value());
    const bool timeAlone =
        moment->year == dayZero.year && moment->month == dayZero.month && moment->day == dayZero.day;
    return {timeAlone ? 0 : makeDayNumber(moment->year, moment->month, moment->day),
            makeTimeSeconds(moment->hour, moment->minute, moment->second)};
}

void requireBetween(double value, double least, double most, Outcome failure) {
    if (value >= least && value <= most) return;
    refuse(failure, formatShortDecimal(value) + u" is not possible here, only " + formatShortDecimal(least) +
                        u" to " + formatShortDecimal(most) + u".");
}

std::size_t placeOf(LONG position, std::size_t count, Outcome failure) {
    if (position >= 1 && static_cast<std::size_t>(position) <= count)
        return static_cast<std::size_t>(position - 1);
    refuse(failure, u"There is no item " + formatShortDecimal(position) +
                        u": the first item is 1, and there are " +
                        formatShortDecimal(static_cast<double>(count)) + u".");
}

void requireMember(const EnumerationDescription& enumeration, LONG value, Outcome failure) {
    if (std::ranges::count(enumeration.members, value, &EnumerationDescription::Member::value) > 0) return;
    refuse(failure, formatShortDecimal(value) + u" is not a value of " + enumeration.name + u".");
}

namespace {

FieldReference fieldBehind(RDReportDefinition& report, IUnknown* object) {
    RDFieldDefinition* field = modelObjectOf<RDFieldDefinition>(object, report.document());
    const auto* const summary = objectCast<RDSummaryFieldDefinition>(field);
    RDFieldManager& fields = *report.getFieldManager();
    if (!summary || std::ranges::count(fields.getFields(FieldKind::summary), field) > 0)
        return FieldReference(field, FieldClaim::observe);
    // The object is one of the two totals that a percentage compares. These aren't fields of the report, so
    // returns a summary of the report with the same settings, which is created if necessary.
    check(fields.getOrCreateSummaryField(summary->settings(), field));
    return FieldReference(field, FieldClaim::hold);
}

FieldReference fieldGivenAs(RDReportDefinition& report, const Argument& field) {
    if (const auto object = field.find<IUnknown*>()) return fieldBehind(report, *object);
    FieldReference named(FieldClaim::hold);
    const auto text = field.find<TextView>();
    // Clears the errors of a failed search, which could otherwise be taken for the cause of a later failure.
    if (text && report.getFormulaInterface()->compiler().findField(*text, named)) clearCurrentError();
    return named;
}

// Compiles or prepares an unused formula or SQL expression. Callers need its type and the time of its
// evaluation, which decide where it can be used. Ignores errors, which a run reports.
void settleUnusedField(RDFieldDefinition& field) {
    if (field.useCount() > 0) return;
    auto* const formula = objectCast<RDFormulaFieldDefinition>(&field);
    auto* const expression = objectCast<RDSQLExpressionFieldDefinition>(&field);
    if ((formula && formula->compile()) || (expression && !expression->isPrepared() && expression->prepare()))
        clearCurrentError();
}

constexpr TextView howFieldsAreGiven =
    u"Fields are written as in formulas: {table.column}, {@formula}, {?parameter}.";

constexpr TextView howTotalsAreGiven =
    u"Totals are written as in formulas: Sum({table.column}) for the report, Sum({table.column}, "
    u"{table.group}) for a group, and Sum({table.column}, {table.date}, 'monthly') for a group by a period.";

CString whyTextIsNoField(RDReportDefinition& report, const CString& text) {
    const bool namesFormula = text.view().starts_with(u"{@") && text.view().ends_with(u'}');
    RDFormulaFieldDefinition* const formula =
        namesFormula
            ? report.getFieldManager()->findFormulaFieldByName(text.view().substr(2, text.view().size() - 3))
            : nullptr;
    if (const ErrorNumber error = formula ? formula->compile() : errors::none)
        return u"The formula " + text + u" has an error. " + describeError(*ensureCurrentError(error));
    const CString beginning = u"The report has no field \"" + text + u"\". ";
    FieldReference none(FieldClaim::hold);
    const ErrorNumber error = report.getFormulaInterface()->compiler().findField(text, none);
    if (error == formulaErrors::fieldNameTooLong)
        return describeError(*ensureCurrentError(error)) +
               u" Together with its table's name, it can have 256. Rename the column in a view or a command.";
    if (!text.view().ends_with(u')')) {
        clearCurrentError();
        return beginning + howFieldsAreGiven;
    }
    // Adds the compiler's error, such as a missing group: if the total is written correctly, the advice alone
    // doesn't help.
    return beginning + (error ? describeError(*ensureCurrentError(error)) + u" " : CString()) +
           howTotalsAreGiven;
}

}  // namespace

FieldReference resolveFieldArgument(RDReportDefinition& report, const Argument& field) {
    FieldReference found = fieldGivenAs(report, field);
    if (found) settleUnusedField(*found.get());
    return found;
}

FieldReference requireField(RDReportDefinition& report, const Argument& field, Outcome failure) {
    FieldReference found = resolveFieldArgument(report, field);
    if (found) return found;
    if (const auto text = field.find<TextView>()) refuse(failure, whyTextIsNoField(report, *text));
    refuse(failure, howFieldsAreGiven);
}

FieldReference requireField(RDReportDefinition& report, IUnknown* field, Outcome failure) {
    const auto name = queryInterface<IFieldName>(field);
    if (!name) return requireField(report, Argument(Variant(field)), failure);
    Bstr text;
    require(succeeded(name->get_Text(text.out())), E_OUTOFMEMORY);
    return requireField(report, Argument(Variant(text.view())), failure);
}

}  // namespace varnock
