#include "automation/frame/results.h"

#include <algorithm>

#include "foundation/automation/com_errors.h"
#include "foundation/dates/day_numbers.h"
#include "platform/base/date_fields.h"
#include "platform/com/safe_array.h"

namespace varnock {

Variant dayNumberToVariant(LONG day) {
    return dateTimeToVariant(day, noTime);
}

Variant dateTimeToVariant(LONG day, LONG seconds) {
    if (day == noDay) return secondsToVariant(seconds);
    auto [year, month, dayOfMonth] = splitDayNumber(day);
    if (year >= 0 && year <= 99) year += 1900;
    const auto [hour, minute, second] = splitTimeSeconds(std::max(seconds, 0));
    const std::optional<DATE> date = dateFromFields({year, month, dayOfMonth, 0, hour, minute, second});
    return date ? Variant::fromDate(*date) : Variant();
}

Variant secondsToVariant(LONG seconds) {
    return seconds == noTime ? Variant() : Variant::fromDate(secondsToDayFraction(seconds));
}

Variant longArrayToVariant(std::span<const LONG> values) {
    if (values.empty()) return {};
    Variant result = arrayToVariant(safeArrayCreateVector(VT_I4, 0, static_cast<ULONG>(values.size())));
    std::ranges::copy(values, SafeArrayAccess<LONG>(*result.array).elements().begin());
    return result;
}

Variant arrayToVariant(SAFEARRAY* array) {
    require(array != nullptr, E_OUTOFMEMORY);
    Variant result;
    result.vt = VT_ARRAY | array->type;
    result.array = array;
    return result;
}

namespace frame {

void* interfaceOf(CZObjectWithProxy& model, const IID& id) {
    void* found = nullptr;
    check(model.queryProxyInterface(id, &found));
    return found;
}

void* interfaceOf(CCmdTarget& object, const IID& id) {
    void* found = nullptr;
    check(object.externalQueryInterface(id, &found));
    return found;
}

void* interfaceOf(IUnknown& object, const IID& id) {
    void* found = nullptr;
    check(object.QueryInterface(id, &found));
    return found;
}

void storeText(BSTR* out, TextView text) {
    check(returnBstr(out, text));
}

}  // namespace frame

}  // namespace varnock
