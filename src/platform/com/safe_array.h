// The array type of automation interfaces, with its element type, bounds and lock count.
#pragma once

#include <span>

#include "platform/com/variant.h"

namespace varnock {

struct SAFEARRAYBOUND {
    ULONG cElements;
    LONG lLbound;
};

// An array with any number of dimensions, whose first index varies fastest in memory. One block of memory
// contains this structure and the bounds, another the elements.
struct SAFEARRAY {
    WORD dimensions;
    VARTYPE type;
    ULONG elementSize;
    ULONG locks;
    void* data;
    // The bounds of the first dimension. Those of further dimensions follow in memory.
    SAFEARRAYBOUND bounds[1];

    std::span<const SAFEARRAYBOUND> allBounds() const noexcept { return {bounds, dimensions}; }
    std::uint64_t elementCount() const noexcept;
};

// Return an array with empty elements. None if memory is exhausted, a bound is invalid or the type can't be
// an element.
SAFEARRAY* safeArrayCreate(VARTYPE type, std::span<const SAFEARRAYBOUND> bounds) noexcept;
SAFEARRAY* safeArrayCreateVector(VARTYPE type, LONG lowerBound, ULONG count) noexcept;
// Returns DISP_E_ARRAYISLOCKED while the elements are being accessed.
HRESULT safeArrayDestroy(SAFEARRAY* array) noexcept;
HRESULT safeArrayCopy(const SAFEARRAY* array, SAFEARRAY** out) noexcept;
// Dimensions count from 1.
HRESULT safeArrayGetLBound(const SAFEARRAY* array, ULONG dimension, LONG* out) noexcept;
HRESULT safeArrayGetUBound(const SAFEARRAY* array, ULONG dimension, LONG* out) noexcept;
// `indices` has one index for each dimension. `out` and `element` point to a value of the element type, such
// as a `BSTR` or, for VT_I4, a `LONG`. Texts, objects and variants are copied in both directions.
HRESULT safeArrayGetElement(const SAFEARRAY* array, const LONG* indices, void* out) noexcept;
HRESULT safeArrayPutElement(SAFEARRAY* array, const LONG* indices, const void* element) noexcept;

// Locks an array as long as this object exists, to read or write the elements in place.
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
