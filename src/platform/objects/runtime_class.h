// Run-time class records: objects stored in files are created through them by class name.
#pragma once

#include <cstddef>
#include <string_view>

#include "platform/base/types.h"

namespace varnock {

class CObject;

struct CRuntimeClass {
    // The schema of classes without a factory; those that files store have one, and schema 0.
    static constexpr WORD notStored = 0xFFFF;

    const char* name;
    std::uint32_t size;
    WORD schema;
    CObject* (*create)();
    const CRuntimeClass* base;

    bool isDerivedFrom(const CRuntimeClass& other) const noexcept;

    // Only stored classes are found; none for an unknown name.
    static const CRuntimeClass* find(std::string_view name) noexcept;
};

// Enters a stored class under its name for as long as the library is loaded.
class StoredClassRegistration {
public:
    explicit StoredClassRegistration(const CRuntimeClass& stored);
    ~StoredClassRegistration();
    StoredClassRegistration(const StoredClassRegistration&) = delete;
    StoredClassRegistration& operator=(const StoredClassRegistration&) = delete;

private:
    const CRuntimeClass& stored_;
};

// In the class: VARNOCK_RUNTIME_CLASS(Self). In its source file one of the two lines that follow here.
#define VARNOCK_RUNTIME_CLASS(Self)                                             \
public:                                                                         \
    static const ::varnock::CRuntimeClass runtimeClass;                         \
    const ::varnock::CRuntimeClass& GetRuntimeClass() const noexcept override { \
        return runtimeClass;                                                    \
    }

// A class that is never created by name.
#define VARNOCK_CLASS_RECORD(Self, Base)               \
    const ::varnock::CRuntimeClass Self::runtimeClass{ \
        #Self, sizeof(Self), ::varnock::CRuntimeClass::notStored, nullptr, &Base::runtimeClass};

// A class that files name; it needs a default constructor.
#define VARNOCK_STORED_CLASS_RECORD(Self, Base)                                                         \
    const ::varnock::CRuntimeClass Self::runtimeClass{                                                  \
        #Self, sizeof(Self), 0, []() -> ::varnock::CObject* { return new Self; }, &Base::runtimeClass}; \
    static const ::varnock::StoredClassRegistration stored##Self{Self::runtimeClass};

}  // namespace varnock
