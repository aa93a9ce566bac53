/*
 * Creates, copies, reads, changes and destroys automation arrays, whose elements own their texts,
 * objects and variants. The ownership rules for each element type are in clearElement and
 * copyElement, and elementAt turns indices into an address; the functions for callers build on
 * these. safeArrayCreate refuses bounds whose total size or last index would overflow, and the
 * arithmetic elsewhere relies on that.
 */
#include "platform/com/safe_array.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "platform/com/unknown.h"

namespace varnock {

namespace {

// Frees what the element owns. A text or object pointer keeps its old bytes, so the caller must
// overwrite the element or free its memory next.
void clearElement(VARTYPE type, void* element) noexcept {
    if (type == VT_BSTR) {
        freeBstr(*static_cast<BSTR*>(element));
    } else if (type == VT_VARIANT) {
        variantClear(*static_cast<VARIANT*>(element));
    } else if (type == VT_DISPATCH || type == VT_UNKNOWN) {
        if (IUnknown* object = *static_cast<IUnknown**>(element)) object->Release();
    }
}

// Copies an element. Overwrites `to` without freeing an old value.
HRESULT copyElement(const SAFEARRAY& array, void* to, const void* from) noexcept {
    // Zero bytes stand for a null text, a null object and an empty variant, so a null source text
    // needs no more work and variantCopy gets a valid target.
    std::memset(to, 0, array.elementSize);
    if (array.type == VT_BSTR) {
        const BSTR text = *static_cast<const BSTR*>(from);
        if (!text) return S_OK;
        // Copies by byte length, so that zeros inside the text don't cut it short.
        const BSTR copy = allocateBstrBytes(text, bstrByteLength(text));
        *static_cast<BSTR*>(to) = copy;
        return copy ? S_OK : E_OUTOFMEMORY;
    }
    if (array.type == VT_VARIANT) {
        return variantCopy(*static_cast<VARIANT*>(to), *static_cast<const VARIANT*>(from));
    }
    std::memcpy(to, from, array.elementSize);
    if (array.type == VT_DISPATCH || array.type == VT_UNKNOWN) {
        if (IUnknown* object = *static_cast<IUnknown* const*>(from)) object->AddRef();
    }
    return S_OK;
}

// Returns the element's address, or none if an index is out of bounds.
void* elementAt(const SAFEARRAY& array, const LONG* indices) noexcept {
    std::size_t offset = 0;
    std::size_t stride = array.elementSize;
    for (const SAFEARRAYBOUND& bound : array.allBounds()) {
        // Calculated in 64 bits, because the distance between two LONGs may not fit into a LONG.
        const std::int64_t index = std::int64_t{*indices++} - bound.lLbound;
        if (index < 0 || index >= bound.cElements) return nullptr;
        // For 3 by 4 elements of 4 bytes with lower bounds of 0, the indices {2, 1} give 2 * 4 + 1
        // * 12 = 20.
        offset += static_cast<std::size_t>(index) * stride;
        stride *= bound.cElements;
    }
    return static_cast<char*>(array.data) + offset;
}

}  // namespace

std::uint64_t SAFEARRAY::elementCount() const noexcept {
    std::uint64_t count = 1;
    // Can't overflow for arrays from safeArrayCreate, which has checked the larger product in
    // bytes. One empty dimension makes the count 0.
    for (const SAFEARRAYBOUND& bound : allBounds()) count *= bound.cElements;
    return count;
}

SAFEARRAY* safeArrayCreate(VARTYPE type, std::span<const SAFEARRAYBOUND> bounds) noexcept {
    const ULONG size = type & (VT_ARRAY | VT_BYREF) ? 0 : storedSize(type);
    if (!size || bounds.empty() || bounds.size() > std::numeric_limits<WORD>::max()) return nullptr;
    std::uint64_t bytes = size;
    for (const SAFEARRAYBOUND& bound : bounds) {
        // The last index must fit into a LONG. With 10 elements, the highest valid lower bound is
        // 2147483638, which puts the last index at 2147483647. An empty dimension has no last
        // index and skips the test.
        if (bound.cElements &&
            bound.lLbound > std::int64_t{std::numeric_limits<LONG>::max()} + 1 - bound.cElements) {
            return nullptr;
        }
        if (__builtin_mul_overflow(bytes, std::uint64_t{bound.cElements}, &bytes)) return nullptr;
    }
    // SAFEARRAY already contains one bound, so only the others need extra room.
    auto* array = static_cast<SAFEARRAY*>(
        std::calloc(1, sizeof(SAFEARRAY) + (bounds.size() - 1) * sizeof(SAFEARRAYBOUND)));
    if (!array) return nullptr;
    // Zeroed memory makes all elements empty. At least one byte is requested, so that a null
    // result means failure even for an array without elements.
    array->data = std::calloc(1, std::max<std::uint64_t>(bytes, 1));
    if (!array->data) {
        std::free(array);
        return nullptr;
    }
    array->dimensions = static_cast<WORD>(bounds.size());
    array->type = type;
    array->elementSize = size;
    std::copy(bounds.begin(), bounds.end(), array->bounds);
    return array;
}

SAFEARRAY* safeArrayCreateVector(VARTYPE type, LONG lowerBound, ULONG count) noexcept {
    const SAFEARRAYBOUND bound{count, lowerBound};
    return safeArrayCreate(type, {&bound, 1});
}

HRESULT safeArrayDestroy(SAFEARRAY* array) noexcept {
    if (!array) return S_OK;
    if (array->locks) return DISP_E_ARRAYISLOCKED;
    char* element = static_cast<char*>(array->data);
    for (std::uint64_t left = array->elementCount(); left; --left, element += array->elementSize) {
        clearElement(array->type, element);
    }
    std::free(array->data);
    std::free(array);
    return S_OK;
}

HRESULT safeArrayCopy(const SAFEARRAY* array, SAFEARRAY** out) noexcept {
    if (!array) {
        *out = nullptr;
        return S_OK;
    }
    SAFEARRAY* copy = safeArrayCreate(array->type, array->allBounds());
    if (!copy) return E_OUTOFMEMORY;
    const char* from = static_cast<const char*>(array->data);
    char* to = static_cast<char*>(copy->data);
    for (std::uint64_t left = array->elementCount(); left; --left) {
        const HRESULT result = copyElement(*array, to, from);
        if (failed(result)) {
            // The elements not yet reached are still zero, so the unfinished copy can be destroyed
            // like a complete one.
            safeArrayDestroy(copy);
            return result;
        }
        from += array->elementSize;
        to += array->elementSize;
    }
    *out = copy;
    return S_OK;
}

HRESULT safeArrayGetLBound(const SAFEARRAY* array, ULONG dimension, LONG* out) noexcept {
    if (!array) return E_INVALIDARG;
    if (dimension < 1 || dimension > array->dimensions) return DISP_E_BADINDEX;
    *out = array->allBounds()[dimension - 1].lLbound;
    return S_OK;
}

HRESULT safeArrayGetUBound(const SAFEARRAY* array, ULONG dimension, LONG* out) noexcept {
    if (!array) return E_INVALIDARG;
    if (dimension < 1 || dimension > array->dimensions) return DISP_E_BADINDEX;
    // An empty dimension gets an upper bound one below its lower bound: 0 elements from 1 give 0.
    const SAFEARRAYBOUND& bound = array->allBounds()[dimension - 1];
    *out = static_cast<LONG>(std::int64_t{bound.lLbound} + bound.cElements - 1);
    return S_OK;
}

// Overwrites `out` without freeing an old value. The caller owns the copy and has to free it.
HRESULT safeArrayGetElement(const SAFEARRAY* array, const LONG* indices, void* out) noexcept {
    if (!array) return E_INVALIDARG;
    const void* element = elementAt(*array, indices);
    return element ? copyElement(*array, out, element) : DISP_E_BADINDEX;
}

HRESULT safeArrayPutElement(SAFEARRAY* array, const LONG* indices, const void* element) noexcept {
    if (!array) return E_INVALIDARG;
    void* place = elementAt(*array, indices);
    if (!place) return DISP_E_BADINDEX;
    // The new value is copied aside first. If that fails, the old element is still intact, and an
    // element can be put in its own place without being freed before it is read.
    alignas(VARIANT) char copy[sizeof(VARIANT)];
    const HRESULT result = copyElement(*array, copy, element);
    if (failed(result)) return result;
    clearElement(array->type, place);
    // Moves the ownership along with the bytes, so `copy` must not be cleared afterwards.
    std::memcpy(place, copy, array->elementSize);
    return S_OK;
}

}  // namespace varnock
