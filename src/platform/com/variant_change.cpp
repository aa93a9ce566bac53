// Conversion of values to other types. Numbers are first converted to exact decimals or to doubles.
#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <variant>

#include "platform/base/date_fields.h"
#include "platform/base/exact_number.h"
#include "platform/com/dispatch.h"
#include "platform/com/safe_array.h"
#include "platform/locale/date_texts.h"
#include "platform/locale/locale_record.h"
#include "platform/locale/number_texts.h"

namespace varnock {

namespace {

using Number = std::variant<ExactNumber, double>;

bool isObject(VARTYPE type) {
    return type == VT_DISPATCH || type == VT_UNKNOWN;
}

bool isUnsigned(VARTYPE type) {
    return type == VT_UI1 || type == VT_UI2 || type == VT_UI4 || type == VT_UI8 || type == VT_UINT;
}

bool equalsIgnoringCase(TextView text, TextView lower) {
    return std::equal(text.begin(), text.end(), lower.begin(), lower.end(),
                      [](char16_t a, char16_t b) { return (a | 0x20) == b; });
}

class Change {
public:
    Change(WORD flags, LCID id) : flags_(flags) {
        const LocaleRecord* const found = findLocaleRecord(id);
        locale_ = found ? found : &userLocaleRecord();
    }

    HRESULT run(Variant& to, const VARIANT& from, VARTYPE type) {
        if (from.vt == type) return variantCopy(to, from);
        if ((from.vt | type) & VT_ARRAY) return DISP_E_TYPEMISMATCH;
        if (isObject(from.vt)) return fromObject(to, from, type);
        switch (type) {
            case VT_BSTR:
                return toText(to, from);
            case VT_BOOL:
                return toBool(to, from);
            case VT_DATE:
                return toDate(to, from);
            case VT_EMPTY:
            case VT_NULL:
            case VT_ERROR:
            case VT_VARIANT:
            case VT_DISPATCH:
            case VT_UNKNOWN:
                return DISP_E_TYPEMISMATCH;
            default:
                return toNumber(to, from, type);
        }
    }

private:
    // Gets the object's IDispatch or IUnknown if `type` is one of these. Otherwise converts the value of its
    // default property.
    HRESULT fromObject(Variant& to, const VARIANT& from, VARTYPE type) {
        if (!from.unknown) return DISP_E_TYPEMISMATCH;
        if (isObject(type)) {
            void* found = nullptr;
            if (failed(from.unknown->QueryInterface(type == VT_DISPATCH ? IDispatch::iid : IUnknown::iid,
                                                    &found))) {
                return DISP_E_TYPEMISMATCH;
            }
            to.out()->unknown = static_cast<IUnknown*>(found);
            to.vt = type;
            return S_OK;
        }
        const CountedPtr<IDispatch> object = queryInterface<IDispatch>(from.unknown);
        if (!object || (flags_ & changeFlags::noValueProperty)) return DISP_E_TYPEMISMATCH;
        Variant value;
        DISPPARAMS none;
        const HRESULT result =
            object->Invoke(DISPID_VALUE, IID(), userDefaultLocale, DISPATCH_METHOD | DISPATCH_PROPERTYGET,
                           &none, &value, nullptr, nullptr);
        // Fails if the value is an object again, because reading one default property after another could go
        // on forever.
        if (failed(result) || isObject(value.vt)) return DISP_E_TYPEMISMATCH;
        return run(to, value, type);
    }

    HRESULT readNumber(const VARIANT& from, Number& number) const {
        switch (from.vt) {
            case VT_EMPTY:
                number = ExactNumber();
                return S_OK;
            case VT_I1:
                return take(std::int64_t{from.i1}, number);
            case VT_I2:
            case VT_BOOL:
                return take(std::int64_t{from.i2}, number);
            case VT_I4:
            case VT_INT:
                return take(std::int64_t{from.i4}, number);
            case VT_I8:
                return take(from.i8, number);
            case VT_UI1:
                return take(std::uint64_t{from.ui1}, number);
            case VT_UI2:
                return take(std::uint64_t{from.ui2}, number);
            case VT_UI4:
            case VT_UINT:
                return take(std::uint64_t{from.ui4}, number);
            case VT_UI8:
                return take(from.ui8, number);
            case VT_CY:
                return take(from.cy, number);
            case VT_R4:
                number = double{from.r4};
                return S_OK;
            case VT_R8:
            case VT_DATE:
                number = from.r8;
                return S_OK;
            case VT_DECIMAL: {
                const auto exact = ExactNumber::fromDecimal(from.decimal());
                if (!exact) return E_INVALIDARG;
                number = *exact;
                return S_OK;
            }
            case VT_BSTR: {
                const auto digits = locale_->numberTexts().parse(bstrView(from.text));
                if (!digits) return DISP_E_TYPEMISMATCH;
                if (const auto exact = ExactNumber::fromDigits(*digits)) {
                    number = *exact;
                } else {
                    number = digits->toDouble();
                }
                return std::isinf(asDouble(number)) ? DISP_E_OVERFLOW : S_OK;
            }
            default:
                return from.vt <= VT_UINT ? DISP_E_TYPEMISMATCH : DISP_E_BADVARTYPE;
        }
    }

    template <class T>
    static HRESULT take(T value, Number& number) {
        number = ExactNumber(value);
        return S_OK;
    }

    static double asDouble(const Number& number) {
        const auto* exact = std::get_if<ExactNumber>(&number);
        return exact ? exact->toDouble() : std::get<double>(number);
    }

    template <class T>
    static HRESULT toWhole(const Number& number, T& out) {
        using Wide = std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>;
        std::optional<Wide> whole;
        if (const auto* exact = std::get_if<ExactNumber>(&number)) {
            if constexpr (std::is_signed_v<T>) {
                whole = exact->toInteger();
            } else {
                whole = exact->toUnsigned();
            }
        } else {
            const double rounded = roundHalfToEven(std::get<double>(number));
            // Compares with the power of two above the largest value, because the largest value has no exact
            // double.
            const double end = std::ldexp(1.0, std::numeric_limits<Wide>::digits);
            const double begin = std::is_signed_v<T> ? -end : 0;
            if (rounded >= begin && rounded < end) whole = static_cast<Wide>(rounded);
        }
        if (!whole || *whole < std::numeric_limits<T>::min() || *whole > std::numeric_limits<T>::max()) {
            return DISP_E_OVERFLOW;
        }
        out = static_cast<T>(*whole);
        return S_OK;
    }

    HRESULT toNumber(Variant& to, const VARIANT& from, VARTYPE type) const {
        if (from.vt == VT_BOOL && isUnsigned(type)) {
            // True has all bits set.
            std::memset(&to.out()->ui8, from.boolean ? 0xFF : 0, storedSize(type));
            to.vt = type;
            return S_OK;
        }
        Number number;
        HRESULT result = readNumber(from, number);
        if (failed(result)) return result;
        Variant value;
        result = store(number, type, value);
        if (failed(result)) return result;
        // Sets the type last, because a decimal fills the whole variant and overwrites the type.
        value.vt = type;
        to = std::move(value);
        return S_OK;
    }

    static HRESULT store(const Number& number, VARTYPE type, VARIANT& value) {
        switch (type) {
            case VT_I1:
                return toWhole(number, value.i1);
            case VT_I2:
                return toWhole(number, value.i2);
            case VT_I4:
            case VT_INT:
                return toWhole(number, value.i4);
            case VT_I8:
                return toWhole(number, value.i8);
            case VT_UI1:
                return toWhole(number, value.ui1);
            case VT_UI2:
                return toWhole(number, value.ui2);
            case VT_UI4:
            case VT_UINT:
                return toWhole(number, value.ui4);
            case VT_UI8:
                return toWhole(number, value.ui8);
            case VT_R4:
                value.r4 = static_cast<float>(asDouble(number));
                return std::isinf(value.r4) && !std::isinf(asDouble(number)) ? DISP_E_OVERFLOW : S_OK;
            case VT_R8:
                value.r8 = asDouble(number);
                return std::isinf(value.r8) && !std::holds_alternative<double>(number) ? DISP_E_OVERFLOW
                                                                                       : S_OK;
            case VT_CY:
                return toCurrency(number, value.cy);
            case VT_DECIMAL:
                return toDecimal(number, value);
            default:
                return DISP_E_BADVARTYPE;
        }
    }

    static HRESULT toCurrency(const Number& number, CY& out) {
        std::optional<CY> amount;
        if (const auto* exact = std::get_if<ExactNumber>(&number)) {
            amount = exact->toCurrency();
        } else {
            std::int64_t scaled;
            if (succeeded(toWhole(Number(std::get<double>(number) * 10000), scaled))) amount = CY{scaled};
        }
        if (!amount) return DISP_E_OVERFLOW;
        out = *amount;
        return S_OK;
    }

    static HRESULT toDecimal(const Number& number, VARIANT& value) {
        std::optional<ExactNumber> exact;
        if (const auto* known = std::get_if<ExactNumber>(&number)) {
            exact = *known;
        } else if (const double binary = std::get<double>(number); std::isfinite(binary)) {
            exact =
                ExactNumber::fromDigits(DigitRun::fromDouble(binary, std::numeric_limits<double>::digits10));
        }
        if (!exact) return DISP_E_OVERFLOW;
        value.setDecimal(exact->toDecimal());
        return S_OK;
    }

    HRESULT toBool(Variant& to, const VARIANT& from) const {
        bool value = false;
        if (from.vt == VT_BSTR && equalsIgnoringCase(bstrView(from.text), u"true")) {
            value = true;
        } else if (from.vt != VT_BSTR || !equalsIgnoringCase(bstrView(from.text), u"false")) {
            Number number;
            const HRESULT result = readNumber(from, number);
            if (failed(result)) return result;
            const auto* exact = std::get_if<ExactNumber>(&number);
            value = exact ? !exact->isZero() : std::get<double>(number) != 0;
        }
        to = Variant(value);
        return S_OK;
    }

    HRESULT toDate(Variant& to, const VARIANT& from) const {
        if (from.vt == VT_BSTR) {
            if (const auto date = locale_->dateTexts().parse(bstrView(from.text))) {
                to = Variant::fromDate(*date);
                return S_OK;
            }
        }
        Number number;
        const HRESULT result = readNumber(from, number);
        if (failed(result)) return result;
        const double date = asDouble(number);
        if (!isAutomationDate(date)) return DISP_E_OVERFLOW;
        to = Variant::fromDate(date);
        return S_OK;
    }

    HRESULT toText(Variant& to, const VARIANT& from) const {
        const NumberTexts& texts = locale_->numberTexts();
        if (from.vt == VT_BOOL) {
            const bool words = flags_ & changeFlags::alphaBool;
            to = Variant(from.boolean ? (words ? u"True" : u"-1") : (words ? u"False" : u"0"));
            return S_OK;
        }
        if (from.vt == VT_DATE) {
            const auto text = locale_->dateTexts().text(from.date);
            if (!text) return DISP_E_TYPEMISMATCH;
            to = Variant(*text);
            return S_OK;
        }
        if (from.vt == VT_EMPTY) {
            to = Variant(u"");
            return S_OK;
        }
        Number number;
        const HRESULT result = readNumber(from, number);
        if (failed(result)) return result;
        if (const auto* exact = std::get_if<ExactNumber>(&number)) {
            to = Variant(texts.plainText(exact->digits()));
            return S_OK;
        }
        const double value = std::get<double>(number);
        if (!std::isfinite(value)) return DISP_E_OVERFLOW;
        const int precision = from.vt == VT_R4 ? std::numeric_limits<float>::digits10 + 1
                                               : std::numeric_limits<double>::digits10;
        to = Variant(texts.shortText(DigitRun::fromDouble(value, precision)));
        return S_OK;
    }

    WORD flags_;
    const LocaleRecord* locale_;
};

}  // namespace

HRESULT variantChangeType(VARIANT& to, const VARIANT& from, WORD flags, VARTYPE type, LCID locale) noexcept {
    try {
        Variant source;
        Variant changed;
        HRESULT result = variantCopyIndirect(source, from);
        if (succeeded(result)) result = Change(flags, locale).run(changed, source, type);
        if (succeeded(result)) result = variantClear(to);
        if (succeeded(result)) to = changed.detach();
        return result;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

}  // namespace varnock
