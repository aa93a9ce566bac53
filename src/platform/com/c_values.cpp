/*
 * Implements the C functions for hosts in other languages by casting their plain structures to the
 * C++ automation types and passing them on. Nothing is converted, so both sets of types must have
 * the same layout. Texts cross the border as `BSTR` pointers, which the host gives back to
 * `varnockFreeText`.
 */
#include "platform/com/c_values.h"

#include "platform/com/error_info.h"
#include "platform/com/interface_description.h"
#include "platform/com/safe_array.h"

using namespace varnock;

// Each check compares the total size and the offset of one later member, so that a change to only
// one side of a pair stops the build.
static_assert(sizeof(VarnockVariant) == sizeof(VARIANT) &&
              offsetof(VarnockVariant, value) == offsetof(VARIANT, i8));
static_assert(sizeof(VarnockArray) == sizeof(SAFEARRAY) &&
              offsetof(VarnockArray, bounds) == offsetof(SAFEARRAY, bounds));
static_assert(sizeof(VarnockArguments) == sizeof(DISPPARAMS) &&
              offsetof(VarnockArguments, count) == offsetof(DISPPARAMS, count));
static_assert(sizeof(VarnockException) == sizeof(EXCEPINFO) &&
              offsetof(VarnockException, result) == offsetof(EXCEPINFO, result));

VarnockText varnockAllocateText(const uint16_t* units, uint32_t length) {
    // Null units give an empty text whatever `length` says, so null as the result still means that
    // the allocation failed.
    const TextView text = units ? TextView(reinterpret_cast<const char16_t*>(units), length) : TextView();
    return reinterpret_cast<VarnockText>(allocateBstr(text));
}

void varnockFreeText(VarnockText text) {
    freeBstr(reinterpret_cast<BSTR>(text));
}

uint32_t varnockTextLength(VarnockText text) {
    // Counts whole UTF-16 units: a text of 5 bytes has length 2.
    return static_cast<uint32_t>(bstrView(reinterpret_cast<BSTR>(text)).size());
}

int32_t varnockClearVariant(VarnockVariant* value) {
    return value ? variantClear(*reinterpret_cast<VARIANT*>(value)) : E_POINTER;
}

int32_t varnockCopyVariant(VarnockVariant* to, const VarnockVariant* from) {
    if (!to || !from) return E_POINTER;
    return variantCopy(*reinterpret_cast<VARIANT*>(to), *reinterpret_cast<const VARIANT*>(from));
}

int32_t varnockDestroyArray(VarnockArray* array) {
    return safeArrayDestroy(reinterpret_cast<SAFEARRAY*>(array));
}

VarnockArray* varnockCreateArray(uint16_t type, uint32_t dimensions, const VarnockArrayBound* bounds) {
    if (!bounds) return nullptr;
    return reinterpret_cast<VarnockArray*>(
        safeArrayCreate(type, {reinterpret_cast<const SAFEARRAYBOUND*>(bounds), dimensions}));
}

VarnockText varnockTakeErrorText() {
    BSTR text = nullptr;
    // If no error is stored, `text` stays null. Otherwise the host becomes the owner of the
    // description.
    if (const CountedPtr<IErrorInfo> error = getErrorInfo()) error->GetDescription(&text);
    return reinterpret_cast<VarnockText>(text);
}

VarnockText varnockInterfaceName(void* object) {
    CountedPtr<ITypeInfo> type;
    // A cast from `void*` can't adjust the address, so `object` must be the object's IDispatch
    // pointer and not one to another of its interfaces.
    if (!object || failed(static_cast<IDispatch*>(object)->GetTypeInfo(0, userDefaultLocale, type.out())))
        return nullptr;
    return reinterpret_cast<VarnockText>(allocateBstr(type->Describe().name));
}
