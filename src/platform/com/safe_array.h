// Arrays that cross to hosts: they carry their element type, bounds and a lock count.
#pragma once

#include <span>

#include "platform/com/variant.h"

namespace varnock {

struct SAFEARRAYBOUND {
    ULONG cElements;
    LONG lLbound;
};

// The first index varies fastest. One block holds this head and the bounds, another the elements.
struct SAFEARRAY {
    WORD dimensions;
    VARTYPE type;
    ULONG elementSize;
    ULONG locks;
    void* data;
    // As many as there are dimensions, the first dimension first.
    SAFEARRAYBOUND bounds[1];

    std::span<const SAFEARRAYBOUND> allBounds() const noexcept { return {bounds, dimensions}; }
    std::uint64_t elementCount() const noexcept;
};

// None when memory is exhausted, a bound is impossible or the type can't be an element. Elements start empty.
SAFEARRAY* safeArrayCreate(VARTYPE type, std::span<const SAFEARRAYBOUND> bounds) noexcept;
SAFEARRAY* safeArrayCreateVector(VARTYPE type, LONG lowerBound, ULONG count) noexcept;
// DISP_E_ARRAYISLOCKED while somebody accesses the elements.
HRESULT safeArrayDestroy(SAFEARRAY* array) noexcept;
HRESULT safeArrayCopy(const SAFEARRAY* array, SAFEARRAY** out) noexcept;
// Dimensions count from 1.
HRESULT safeArrayGetLBound(const SAFEARRAY* array, ULONG dimension, LONG* out) noexcept;
HRESULT safeArrayGetUBound(const SAFEARRAY* array, ULONG dimension, LONG* out) noexcept;
// One index per dimension. Texts, objects and variants are copied in both directions; the element itself is
// passed for all others: `BSTR` for a text, `LONG*` for a VT_I4 element.
HRESULT safeArrayGetElement(const SAFEARRAY* array, const LONG* indices, void* out) noexcept;
HRESULT safeArrayPutElement(SAFEARRAY* array, const LONG* indices, const void* element) noexcept;

// Locks an array for as long as its elements are read or written in place.
template <class Element>
class SafeArrayAccess {
public:
    explicit SafeArrayAccess(SAFEARRAY& array) noexcept : array_(array) { ++array_.locks; }
    ~SafeArrayAccess() { --array_.locks; }
    SafeArrayAccess(const SafeArrayAccess&) = delete;
    SafeArrayAccess& operator=(const SafeArrayAccess&) = delete;

    std::span<Element> elements() const noexcept {
        return {static_cast<Element*>(array_.data), static_cast<std::size_t>(array_.elementCount())};
    }

private:
    SAFEARRAY& array_;
};

}  // namespace varnock
