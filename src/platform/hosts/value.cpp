#include "platform/hosts/value.h"

#include <algorithm>
#include <chrono>

#include "platform/base/date_fields.h"
#include "platform/com/field_name.h"
#include "platform/com/safe_array.h"
#include "platform/hosts/arguments.h"
#include "platform/hosts/elements.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Converts a UTF-8 text. Rejects other encodings, because lost letters could make different names equal.
CString wideText(std::string_view text) {
    if (!isUtf8(text)) throw host::Error(E_INVALIDARG, "A text is not UTF-8. Convert it first.");
    // Rejects zero characters: the system cuts off a file name there, so a check of its extension would see
    // other text.
    if (text.find('\0') != text.npos) throw host::Error(E_INVALIDARG, "A text contains a null character.");
    return fromUtf8(text);
}

}  // namespace

namespace host {

namespace {

Variant ofFields(const DateFields& moment) {
    const std::optional<DATE> date = dateFromFields(moment);
    if (!date) throw Error(E_INVALIDARG);
    return Variant::fromDate(*date);
}

DateFields fieldsOf(DATE date) {
    const std::optional<DateFields> moment = fieldsFromDate(date);
    if (!moment) throw Error(DISP_E_OVERFLOW);
    return *moment;
}

SAFEARRAY& arrayIn(const VARIANT& value) {
    if (!(value.vt & VT_ARRAY) || !value.array) throw Error(DISP_E_TYPEMISMATCH);
    return *value.array;
}

}  // namespace

Value::Value(const Object& object) : value_(object ? object.as<IDispatch>().get() : nullptr) {}

Variant Value::ofText(std::string_view text) {
    return Variant(wideText(text));
}

Variant Value::ofDay(const Day& day) {
    return ofFields(
        {.year = day.year, .month = static_cast<int>(day.month), .day = static_cast<int>(day.number)});
}

Variant Value::ofSeconds(std::int64_t seconds) {
    const std::chrono::sys_seconds moment{std::chrono::seconds(seconds)};
    const auto day = std::chrono::floor<std::chrono::days>(moment);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss time(moment - day);
    return ofFields({.year = static_cast<int>(date.year()),
                     .month = static_cast<int>(static_cast<unsigned>(date.month())),
                     .day = static_cast<int>(static_cast<unsigned>(date.day())),
                     .hour = static_cast<int>(time.hours().count()),
                     .minute = static_cast<int>(time.minutes().count()),
                     .second = static_cast<int>(time.seconds().count())});
}

Variant Value::changed(VARTYPE type) const {
    Variant result;
    throwIfFailed(variantChangeType(result, value_, 0, type));
    return result;
}

std::string Value::text() const {
    if (value_.vt != (VT_ARRAY | VT_UI1)) return empty() ? "" : toUtf8(changed(VT_BSTR).textView());
    const SafeArrayAccess<char> bytes(arrayIn(value_));
    return {bytes.elements().begin(), bytes.elements().end()};
}

Value::Day Value::day() const {
    const DateFields moment = fieldsOf(date());
    return {moment.year, static_cast<unsigned>(moment.month), static_cast<unsigned>(moment.day)};
}

std::int64_t Value::seconds() const {
    const DateFields moment = fieldsOf(date());
    const std::chrono::sys_days day = std::chrono::year(moment.year) / moment.month / moment.day;
    return std::chrono::sys_seconds(day).time_since_epoch().count() + moment.hour * 3600 +
           moment.minute * 60 + moment.second;
}

Object Value::object() const {
    if (value_.vt != VT_DISPATCH && value_.vt != VT_UNKNOWN) throw Error(DISP_E_TYPEMISMATCH);
    return Object(value_.unknown);
}

std::size_t Value::elementCount() const {
    return static_cast<std::size_t>(arrayIn(value_).elementCount());
}

Value Value::element(std::size_t index) const {
    const SAFEARRAY& array = arrayIn(value_);
    const void* const element = static_cast<const char*>(array.data) + index * array.elementSize;
    if (array.type == VT_VARIANT) return *static_cast<const VARIANT*>(element);
    VARIANT shared{};
    // Copies a decimal to the variant's start, because it fills the whole variant. Values of all other types
    // begin at `ui8`.
    std::memcpy(array.type == VT_DECIMAL ? static_cast<void*>(&shared) : &shared.ui8, element,
                array.elementSize);
    shared.vt = array.type;
    return shared;
}

Variant Value::ofList(std::span<const Value> elements) {
    // Makes an array of two dimensions if all elements are rows of the same length.
    const auto lengthOf = [](const Value& row) {
        const VARIANT& value = row.variant();
        const bool isList =
            value.vt == (VT_ARRAY | VT_VARIANT) && value.array && value.array->dimensions == 1;
        return isList ? static_cast<ULONG>(value.array->elementCount()) : 0;
    };
    const auto rows = static_cast<ULONG>(elements.size());
    const ULONG length = rows > 0 ? lengthOf(elements.front()) : 0;
    const bool isTable = length > 0 && std::ranges::all_of(elements, [&](const Value& row) {
                             return lengthOf(row) == length;
                         });
    const SAFEARRAYBOUND bounds[] = {{rows, 0}, {length, 0}};

    Variant array;
    array.array = safeArrayCreate(VT_VARIANT, std::span(bounds).first(isTable ? 2 : 1));
    if (!array.array) throw std::bad_alloc();
    array.vt = VT_ARRAY | VT_VARIANT;
    auto* place = static_cast<VARIANT*>(array.array->data);
    for (ULONG column = 0; column < (isTable ? length : 1); ++column) {
        for (const Value& element : elements) {
            const VARIANT& value = element.variant();
            throwIfFailed(variantCopy(
                *place++, isTable ? static_cast<const VARIANT*>(value.array->data)[column] : value));
        }
    }
    return array;
}

GivenField::GivenField(const Object& field) {
    if (field) field_ = field.as<IDispatch>();
}

CountedPtr<IDispatch> GivenField::named(std::string_view name) {
    CountedPtr<IDispatch> field = createFieldName(wideText(name));
    if (!field) throw std::bad_alloc();
    return field;
}

}  // namespace host

namespace calling {

SentText::SentText(std::string_view text) : text_(text.data() ? Bstr(wideText(text)) : Bstr()) {}

CY currency(double amount) {
    Variant changed;
    throwIfFailed(variantChangeType(changed, Variant(amount), 0, VT_CY));
    return changed.cy;
}

Enumerator::Enumerator(IUnknown* enumerator, bool takesAll)
    : others_(queryInterface<IEnumVARIANT>(enumerator)) {
    if (!others_) throw host::Error(E_POINTER);
    take(takesAll);
}

void Enumerator::advance() {
    if (++place_ < count_ || !others_) return;
    place_ = count_ = 0;
    take(false);
}

void Enumerator::take(bool all) {
    std::vector<host::Value> taken;
    do {
        ULONG fetched = 0;
        host::Value element;
        throwIfFailed(others_->Next(1, element.out(), &fetched));
        if (fetched > 0) {
            taken.push_back(std::move(element));
        } else {
            others_ = nullptr;
        }
    } while (all && others_);
    taken_ = std::make_shared<host::Value[]>(taken.size());
    count_ = taken.size();
    std::ranges::move(taken, taken_.get());
}

}  // namespace calling

}  // namespace varnock
