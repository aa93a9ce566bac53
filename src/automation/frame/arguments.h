// What hosts hand in: variants read by type, members of enumerations, numbers that must fit, and objects.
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

// A day number and the seconds since midnight. A time alone has day 0.
struct DayAndTime {
    LONG day;
    LONG seconds;
};

// A host's VARIANT, for the time of the call. References are followed. It is read as
//   LONG        from VT_I2 and VT_I4           TextView    from VT_BSTR
//   double      from these and VT_R8           DayAndTime  from VT_DATE
//   bool        from VT_BOOL                   IUnknown*   from VT_DISPATCH and VT_UNKNOWN; it may be none
class Argument {
public:
    explicit Argument(const VARIANT& value) noexcept;

    // Neither left out nor empty.
    bool isGiven() const noexcept { return value_.vt != VT_EMPTY && value_.vt != VT_ERROR; }
    bool isReference() const noexcept { return isReference_; }
    // By value; it shares what the host's variant owns.
    const VARIANT& value() const noexcept { return value_; }

    // None for another type.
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

    // None when it holds no array.
    SAFEARRAY* array() const noexcept;
    // The first dimension of an array of integers; empty when it isn't given. DISP_E_TYPEMISMATCH for all
    // else.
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

// A time alone has day 0. E_INVALIDARG outside the years that automation dates cover.
DayAndTime dayAndTimeOf(DATE date);

// Like `requireMember`, this refuses with a text that tells what is possible.
void requireBetween(double value, double least, double most, Outcome failure = E_INVALIDARG);

template <class Narrow, class Wide>
Narrow narrowed(Wide value) {
    requireBetween(value, std::numeric_limits<Narrow>::min(), std::numeric_limits<Narrow>::max());
    return static_cast<Narrow>(value);
}

// The place, from 0, of what hosts count from 1.
std::size_t placeOf(LONG position, std::size_t count, Outcome failure = DISP_E_BADINDEX);

void requireMember(const EnumerationDescription& enumeration, LONG value, Outcome failure);
// For the enumerations of `host`.
template <class Enumeration>
void requireMember(Enumeration value, Outcome failure = E_INVALIDARG) {
    requireMember(describe(value), value, failure);
}

// The model object behind a host's interface; none when it is gone, of another class or of another report.
template <class Model>
Model* modelObjectOf(IUnknown* object, const OwnerDocument* document) {
    Model* const found = objectCast<Model>(getModelObjectFromUnknown(object));
    return found && found->getDocument() == document ? found : nullptr;
}

// A field of this report, given as its object or as formulas write it; empty for anything else. A field that
// was made for the text lives as long as the answer, or as others claim it.
FieldReference resolveFieldArgument(RDReportDefinition& report, const Argument& field);
// Like `resolveFieldArgument`, but refuses what names no field.
FieldReference requireField(RDReportDefinition& report, const Argument& field,
                            Outcome failure = E_INVALIDARG);
FieldReference requireField(RDReportDefinition& report, IUnknown* field, Outcome failure = E_INVALIDARG);

}  // namespace varnock
