// The arguments that hosts pass: variants of any type, members of enumerations, numbers within limits, and
// objects.
#pragma once

#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "automation/frame/outcome.h"
#include "fields/definitions/field_reference.h"
#include "foundation/automation/object_proxy.h"

namespace varnock {

class RDReportDefinition;

// A day number and the seconds since midnight. A time without a date has day 0.
struct DayAndTime {
    LONG day;
    LONG seconds;
};

// A host's VARIANT, valid only during the call. References are resolved. It can be read as
//   LONG        from VT_I2 and VT_I4           TextView    from VT_BSTR
//   double      from these and VT_R8           DayAndTime  from VT_DATE
//   bool        from VT_BOOL                   IUnknown*   from VT_DISPATCH and VT_UNKNOWN; it may be null
class Argument {
public:
    explicit Argument(const VARIANT& value) noexcept;

    // Whether the argument is neither left out nor empty.
    bool isGiven() const noexcept { return value_.vt != VT_EMPTY && value_.vt != VT_ERROR; }
    bool isReference() const noexcept { return isReference_; }
    // Returns the argument's value or, if the host has passed a reference, the value that it refers to. The
    // host owns the memory of texts and arrays.
    const VARIANT& value() const noexcept { return value_; }

    // Returns nothing if the value has another type.
    template <class T>
    std::optional<T> find() const;
    template <class T>
    T as(Outcome otherType = DISP_E_TYPEMISMATCH) const {
        const std::optional<T> found = find<T>();
        require(found.has_value(), otherType);
        return *found;
    }
    template <class T>
    T valueOr(T leftOut, Outcome otherType = DISP_E_TYPEMISMATCH) const {
        return isGiven() ? as<T>(otherType) : leftOut;
    }

    // Returns null if the value isn't an array.
    SAFEARRAY* array() const noexcept;
    // Returns the first dimension of an array of integers, or nothing if the argument isn't given. Refuses
    // other types with DISP_E_TYPEMISMATCH.
    std::vector<LONG> integers() const;

private:
    VARIANT value_;
    bool isReference_;
};

template <>
std::optional<LONG> Argument::find() const;
template <>
std::optional<double> Argument::find() const;
template <>
std::optional<bool> Argument::find() const;
template <>
std::optional<TextView> Argument::find() const;
template <>
std::optional<DayAndTime> Argument::find() const;
template <>
std::optional<IUnknown*> Argument::find() const;

// Refuses dates outside the range of automation dates with E_INVALIDARG. A time without a date has day 0.
DayAndTime dayAndTimeOf(DATE date);

// Refuses values outside the limits, with a text that says which are possible.
void requireBetween(double value, double least, double most, Outcome failure = E_INVALIDARG);

template <class Narrow, class Wide>
Narrow narrowed(Wide value) {
    requireBetween(value, std::numeric_limits<Narrow>::min(), std::numeric_limits<Narrow>::max());
    return static_cast<Narrow>(value);
}

// Converts a position that hosts count from 1 to an index from 0. Refuses positions that don't exist.
std::size_t placeOf(LONG position, std::size_t count, Outcome failure = DISP_E_BADINDEX);

void requireMember(const EnumerationDescription& enumeration, LONG value, Outcome failure);
// Refuses values that aren't members of their enumeration, which must be from the namespace `host`.
template <class Enumeration>
void requireMember(Enumeration value, Outcome failure = E_INVALIDARG) {
    requireMember(describe(value), value, failure);
}

// Returns the model object behind a host's interface, or null if it is deleted, of another class or of
// another report.
template <class Model>
Model* modelObjectOf(IUnknown* object, const OwnerDocument* document) {
    Model* const found = objectCast<Model>(getModelObjectFromUnknown(object));
    return found && found->getDocument() == document ? found : nullptr;
}

// Returns a field of this report, given as an object or by its name in formulas; empty for anything else. A
// field that was created for the name lives as long as the result, or as long as others use it.
FieldReference resolveFieldArgument(RDReportDefinition& report, const Argument& field);
// Like `resolveFieldArgument`, but refuses arguments that name no field.
FieldReference requireField(RDReportDefinition& report, const Argument& field,
                            Outcome failure = E_INVALIDARG);
FieldReference requireField(RDReportDefinition& report, IUnknown* field, Outcome failure = E_INVALIDARG);

}  // namespace varnock
