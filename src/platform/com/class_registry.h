// Creation of objects by class id: of classes registered in this process, and of classes in modules that the
// settings name.
#pragma once

#include <functional>

#include "platform/com/dispatch.h"

namespace varnock {

// Creates an object and returns its interface `id` with a reference.
using ClassFactory = std::function<HRESULT(const IID& id, void** out)>;

// The registration of a class. Objects of the class can be created until the registration is destroyed. If a
// class id is registered several times, the newest registration is used.
class ClassRegistration {
public:
    ClassRegistration() = default;
    ClassRegistration(ClassRegistration&& other) noexcept : number_(std::exchange(other.number_, 0)) {}
    ClassRegistration& operator=(ClassRegistration&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~ClassRegistration();

private:
    friend ClassRegistration registerClass(const CLSID&, TextView, ClassFactory);
    DWORD number_ = 0;
};

// The program id may be empty.
[[nodiscard]] ClassRegistration registerClass(const CLSID& id, TextView programId, ClassFactory factory);
// The next two functions return REGDB_E_CLASSNOTREG for an unknown class.
HRESULT createInstance(const CLSID& classId, const IID& id, void** out) noexcept;
HRESULT classIdFromProgramId(TextView programId, CLSID& out) noexcept;

template <class T>
HRESULT createInstance(const CLSID& classId, CountedPtr<T>& out) {
    void* made = nullptr;
    const HRESULT result = createInstance(classId, T::iid, &made);
    out = CountedPtr<T>::adopt(static_cast<T*>(made));
    return result;
}

}  // namespace varnock
