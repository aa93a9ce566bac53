// Creates an object of a class that hosts can create. The class needn't be registered.
#pragma once

#include "automation/server/entry_points.h"
#include "platform/hosts/error.h"

namespace varnock {

template <class Interface>
CountedPtr<Interface> createObject(const CLSID& classId) {
    CountedPtr<IClassFactory> factory;
    CountedPtr<Interface> made;
    const auto placeOf = [](auto& pointer) { return reinterpret_cast<void**>(pointer.out()); };
    throwIfFailed(DllGetClassObject(classId, IClassFactory::iid, placeOf(factory)));
    throwIfFailed(factory->CreateInstance(nullptr, Interface::iid, placeOf(made)));
    return made;
}

}  // namespace varnock
