// CObject, the base class of all objects with a run-time class record.
#pragma once

#include "platform/objects/runtime_class.h"

namespace varnock {

class CArchive;

class CObject {
public:
    static const CRuntimeClass runtimeClass;

    virtual const CRuntimeClass& GetRuntimeClass() const noexcept { return runtimeClass; }
    virtual ~CObject() = default;
    // Reads or writes the object's state, depending on the archive's mode. Throws CException.
    virtual void Serialize(CArchive& archive);

    bool isKindOf(const CRuntimeClass& wanted) const noexcept {
        return GetRuntimeClass().isDerivedFrom(wanted);
    }

    static void* operator new(std::size_t size);
    static void operator delete(void* block) noexcept;
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void operator delete(void*, void*) noexcept {}

protected:
    CObject() = default;
    CObject(const CObject&) = default;
    CObject& operator=(const CObject&) = default;
};

// Returns the object as a `T`, or none if its class record says that it isn't one.
template <class T>
T* objectCast(CObject* object) noexcept {
    return object && object->isKindOf(T::runtimeClass) ? static_cast<T*>(object) : nullptr;
}
template <class T>
const T* objectCast(const CObject* object) noexcept {
    return object && object->isKindOf(T::runtimeClass) ? static_cast<const T*>(object) : nullptr;
}

}  // namespace varnock
