// A value of any automation type, as hosts and modules get and pass it.
#pragma once

#include <concepts>
#include <cstddef>
#include <type_traits>

#include "platform/base/results.h"
#include "platform/com/bstr.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

class IUnknown;
class IDispatch;
struct SAFEARRAY;

using VARTYPE = WORD;
inline constexpr VARTYPE VT_EMPTY = 0;
inline constexpr VARTYPE VT_NULL = 1;
inline constexpr VARTYPE VT_I2 = 2;
inline constexpr VARTYPE VT_I4 = 3;
inline constexpr VARTYPE VT_R4 = 4;
inline constexpr VARTYPE VT_R8 = 5;
inline constexpr VARTYPE VT_CY = 6;
inline constexpr VARTYPE VT_DATE = 7;
inline constexpr VARTYPE VT_BSTR = 8;
inline constexpr VARTYPE VT_DISPATCH = 9;
inline constexpr VARTYPE VT_ERROR = 10;
inline constexpr VARTYPE VT_BOOL = 11;
inline constexpr VARTYPE VT_VARIANT = 12;
inline constexpr VARTYPE VT_UNKNOWN = 13;
inline constexpr VARTYPE VT_DECIMAL = 14;
inline constexpr VARTYPE VT_I1 = 16;
inline constexpr VARTYPE VT_UI1 = 17;
inline constexpr VARTYPE VT_UI2 = 18;
inline constexpr VARTYPE VT_UI4 = 19;
inline constexpr VARTYPE VT_I8 = 20;
inline constexpr VARTYPE VT_UI8 = 21;
inline constexpr VARTYPE VT_INT = 22;
inline constexpr VARTYPE VT_UINT = 23;
inline constexpr VARTYPE VT_TYPEMASK = 0x0FFF;
inline constexpr VARTYPE VT_ARRAY = 0x2000;
inline constexpr VARTYPE VT_BYREF = 0x4000;

using VARIANT_BOOL = std::int16_t;
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;
constexpr VARIANT_BOOL variantBool(bool value) {
    return value ? VARIANT_TRUE : VARIANT_FALSE;
}

// Plain data: a copy shares the text, array or object of the original. `Variant` owns its content.
struct VARIANT {
    VARTYPE vt;
    // The next three members are used only by decimals.
    BYTE decimalScale;
    BYTE decimalSign;
    std::uint32_t decimalHigh;
    union {
        std::uint64_t decimalLow;
        std::int8_t i1;
        std::int16_t i2;
        std::int32_t i4;
        std::int64_t i8;
        std::uint8_t ui1;
        std::uint16_t ui2;
        std::uint32_t ui4;
        std::uint64_t ui8;
        float r4;
        double r8;
        CY cy;
        DATE date;
        VARIANT_BOOL boolean;
        HRESULT error;
        BSTR text;
        IUnknown* unknown;
        IDispatch* dispatch;
        SAFEARRAY* array;
        // The address of the value, for VT_BYREF types.
        void* reference;
    };

    DECIMAL decimal() const noexcept { return {0, decimalScale, decimalSign, decimalHigh, decimalLow}; }
    void setDecimal(const DECIMAL& value) noexcept {
        vt = VT_DECIMAL;
        decimalScale = value.scale;
        decimalSign = value.sign;
        decimalHigh = value.high;
        decimalLow = value.low;
    }
};
static_assert(sizeof(VARIANT) == 16 && sizeof(DECIMAL) == 16 && offsetof(VARIANT, ui8) == 8);
static_assert(std::is_trivially_copyable_v<VARIANT> && std::is_standard_layout_v<VARIANT>);

// Returns the size of a value of this type in an array or behind a reference. 0 if the type isn't possible
// there.
ULONG storedSize(VARTYPE type) noexcept;

// Whether the value means that the host has omitted an optional argument.
bool isMissing(const VARIANT& value) noexcept;

void variantInit(VARIANT& value) noexcept;
HRESULT variantClear(VARIANT& value) noexcept;
// Frees the old value of `to`, which may be `from` itself.
HRESULT variantCopy(VARIANT& to, const VARIANT& from) noexcept;
// Works like `variantCopy`, but copies the referenced value if `from` is a reference.
HRESULT variantCopyIndirect(VARIANT& to, const VARIANT& from) noexcept;

namespace changeFlags {
inline constexpr WORD noValueProperty = 0x01;  // doesn't read an object's default property
inline constexpr WORD alphaBool = 0x02;        // converts booleans to "True" and "False" instead of -1 and 0
}  // namespace changeFlags

// Converts a value to another type that is not an array; halves are rounded to even. Leaves `to` unchanged on
// failure.
HRESULT variantChangeType(VARIANT& to, const VARIANT& from, WORD flags, VARTYPE type,
                          LCID locale = userDefaultLocale) noexcept;

class Variant : public VARIANT {
public:
    Variant() noexcept { variantInit(*this); }
    explicit Variant(std::int16_t value) noexcept : Variant(Type{VT_I2}) { i2 = value; }
    explicit Variant(LONG value) noexcept : Variant(Type{VT_I4}) { i4 = value; }
    explicit Variant(double value) noexcept : Variant(Type{VT_R8}) { r8 = value; }
    template <std::same_as<bool> Bool>
    explicit Variant(Bool value) noexcept : Variant(Type{VT_BOOL}) {
        boolean = variantBool(value);
    }
    explicit Variant(CY value) noexcept : Variant(Type{VT_CY}) { cy = value; }
    // Throws std::bad_alloc when memory is exhausted.
    explicit Variant(TextView value);
    explicit Variant(const char16_t* value) : Variant(TextView(value)) {}
    explicit Variant(const CString& value) : Variant(value.view()) {}
    explicit Variant(IDispatch* value) noexcept;
    explicit Variant(IUnknown* value) noexcept;
    static Variant fromDate(DATE value) noexcept;
    static Variant fromError(HRESULT value) noexcept;
    static Variant missing() noexcept { return fromError(DISP_E_PARAMNOTFOUND); }
    // The storage must outlive the value.
    static Variant byReference(VARTYPE type, void* storage) noexcept;
    // Takes over the value with its content.
    static Variant adopt(const VARIANT& value) noexcept;

    // Copying throws std::bad_alloc if memory is exhausted.
    Variant(const VARIANT& other);
    Variant(const Variant& other) : Variant(static_cast<const VARIANT&>(other)) {}
    Variant(Variant&& other) noexcept : VARIANT(other.detach()) {}
    Variant& operator=(Variant other) noexcept {
        std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
        return *this;
    }
    ~Variant() { variantClear(*this); }

    // Returns the value, which the caller must clear.
    VARIANT detach() noexcept;
    // Clears the value and returns its address, for functions that return a new value through an argument.
    VARIANT* out() noexcept {
        variantClear(*this);
        return this;
    }
    TextView textView() const noexcept { return vt == VT_BSTR ? bstrView(text) : TextView(); }

private:
    struct Type {
        VARTYPE type;
    };
    explicit Variant(Type type) noexcept {
        variantInit(*this);
        vt = type.type;
    }
};

}  // namespace varnock
