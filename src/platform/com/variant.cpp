#include "platform/com/variant.h"

#include <new>

#include "platform/com/dispatch.h"
#include "platform/com/safe_array.h"

namespace varnock {

namespace {

void throwIfFailed(HRESULT result) {
    if (result == E_OUTOFMEMORY) throw std::bad_alloc();
}

// Makes a shallow copy own its value.
HRESULT duplicateContent(VARIANT& value) noexcept {
    if (value.vt & VT_BYREF) return S_OK;
    if (value.vt & VT_ARRAY) return value.array ? safeArrayCopy(value.array, &value.array) : S_OK;
    switch (value.vt) {
        case VT_BSTR:
            if (!value.text) return S_OK;
            value.text = allocateBstrBytes(value.text, bstrByteLength(value.text));
            return value.text ? S_OK : E_OUTOFMEMORY;
        case VT_DISPATCH:
        case VT_UNKNOWN:
            if (value.unknown) value.unknown->AddRef();
            return S_OK;
        case VT_EMPTY:
        case VT_NULL:
            return S_OK;
        default:
            return value.vt != VT_VARIANT && storedSize(value.vt) ? S_OK : DISP_E_BADVARTYPE;
    }
}

HRESULT replace(VARIANT& to, VARIANT owned) noexcept {
    const HRESULT result = variantClear(to);
    if (failed(result)) {
        variantClear(owned);
        return result;
    }
    to = owned;
    return S_OK;
}

}  // namespace

ULONG storedSize(VARTYPE type) noexcept {
    if (type & VT_ARRAY) return sizeof(SAFEARRAY*);
    switch (type) {
        case VT_I1:
        case VT_UI1:
            return 1;
        case VT_I2:
        case VT_UI2:
        case VT_BOOL:
            return 2;
        case VT_I4:
        case VT_UI4:
        case VT_INT:
        case VT_UINT:
        case VT_R4:
        case VT_ERROR:
            return 4;
        case VT_I8:
        case VT_UI8:
        case VT_R8:
        case VT_CY:
        case VT_DATE:
        case VT_BSTR:
        case VT_DISPATCH:
        case VT_UNKNOWN:
            return 8;
        case VT_VARIANT:
        case VT_DECIMAL:
            return sizeof(VARIANT);
        default:
            return 0;
    }
}

bool isMissing(const VARIANT& value) noexcept {
    return value.vt == VT_ERROR && value.error == DISP_E_PARAMNOTFOUND;
}

void variantInit(VARIANT& value) noexcept {
    std::memset(&value, 0, sizeof value);
}

HRESULT variantClear(VARIANT& value) noexcept {
    if (!(value.vt & VT_BYREF)) {
        if (value.vt & VT_ARRAY) {
            const HRESULT result = value.array ? safeArrayDestroy(value.array) : S_OK;
            if (failed(result)) return result;
        } else if (value.vt == VT_BSTR) {
            freeBstr(value.text);
        } else if ((value.vt == VT_DISPATCH || value.vt == VT_UNKNOWN) && value.unknown) {
            value.unknown->Release();
        }
    }
    variantInit(value);
    return S_OK;
}

HRESULT variantCopy(VARIANT& to, const VARIANT& from) noexcept {
    if (&to == &from) return S_OK;
    VARIANT copy = from;
    const HRESULT result = duplicateContent(copy);
    return failed(result) ? result : replace(to, copy);
}

HRESULT variantCopyIndirect(VARIANT& to, const VARIANT& from) noexcept {
    VARIANT copy = from;
    if (copy.vt == (VT_BYREF | VT_VARIANT)) {
        if (!copy.reference) return E_INVALIDARG;
        copy = *static_cast<const VARIANT*>(copy.reference);
        // Follows only one reference, because a reference may lead back to itself.
        if (copy.vt == (VT_BYREF | VT_VARIANT)) return E_INVALIDARG;
    }
    if (copy.vt & VT_BYREF) {
        const VARTYPE type = copy.vt & ~VT_BYREF;
        const void* const source = copy.reference;
        if (!source) return E_INVALIDARG;
        variantInit(copy);
        if (type == VT_DECIMAL) {
            std::memcpy(&copy, source, sizeof copy);
        } else if (const ULONG size = storedSize(type); size && type != VT_VARIANT) {
            std::memcpy(&copy.ui8, source, size);
        } else {
            return DISP_E_BADVARTYPE;
        }
        copy.vt = type;
    }
    const HRESULT result = duplicateContent(copy);
    return failed(result) ? result : replace(to, copy);
}

Variant::Variant(TextView value) : Variant(Type{VT_BSTR}) {
    text = Bstr(value).detach();
}

Variant::Variant(IDispatch* value) noexcept : Variant(Type{VT_DISPATCH}) {
    dispatch = value;
    if (value) value->AddRef();
}

Variant::Variant(IUnknown* value) noexcept : Variant(Type{VT_UNKNOWN}) {
    unknown = value;
    if (value) value->AddRef();
}

Variant Variant::fromDate(DATE value) noexcept {
    Variant result(Type{VT_DATE});
    result.date = value;
    return result;
}

Variant Variant::fromError(HRESULT value) noexcept {
    Variant result(Type{VT_ERROR});
    result.error = value;
    return result;
}

Variant Variant::byReference(VARTYPE type, void* storage) noexcept {
    Variant result(Type{static_cast<VARTYPE>(type | VT_BYREF)});
    result.reference = storage;
    return result;
}

Variant Variant::adopt(const VARIANT& value) noexcept {
    Variant result;
    static_cast<VARIANT&>(result) = value;
    return result;
}

Variant::Variant(const VARIANT& other) : Variant() {
    throwIfFailed(variantCopy(*this, other));
}

VARIANT Variant::detach() noexcept {
    const VARIANT value = *this;
    variantInit(*this);
    return value;
}

}  // namespace varnock
