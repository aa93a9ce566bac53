// Run-time class records, with which objects stored in files are created by class name.
#pragma once

#include <cstddef>
#include <string_view>

#include "platform/base/types.h"

namespace varnock {

class CObject;

struct CRuntimeClass {
    // The schema of classes that files can't store, and whose `create` is null. Classes that files store have
    // schema 0.
    static constexpr WORD notStored = 0xFFFF;

    const char* name;
    std::uint32_t size;
    WORD schema;
    CObject* (*create)();
    const CRuntimeClass* base;

    bool isDerivedFrom(const CRuntimeClass& other) const noexcept;

    // Returns the class that files store under this name, or none.
    static const CRuntimeClass* find(std::string_view name) noexcept;
};

// Registers a stored class under its name while its library is loaded.
class StoredClassRegistration {
public:
    explicit StoredClassRegistration(const CRuntimeClass& stored);
    ~StoredClassRegistration();
    StoredClassRegistration(const StoredClassRegistration&) = delete;
    StoredClassRegistration& operator=(const StoredClassRegistration&) = delete;

private:
    const CRuntimeClass& stored_;
};

// Write VARNOCK_RUNTIME_CLASS(Self) in the class, and one of the two macros below in its source file.
#define VARNOCK_RUNTIME_CLASS(Self)                                             \
public:                                                                         \
    static const ::varnock::CRuntimeClass runtimeClass;                         \
    const ::varnock::CRuntimeClass& GetRuntimeClass() const noexcept override { \
        return runtimeClass;                                                    \
    }

// For a class that is never created by name.
#define VARNOCK_CLASS_RECORD(Self, Base)               \
    const ::varnock::CRuntimeClass Self::runtimeClass{ \
        #Self, sizeof(Self), ::varnock::CRuntimeClass::notStored, nullptr, &Base::runtimeClass};

// For a class that files store; it needs a default constructor.
#define VARNOCK_STORED_CLASS_RECORD(Self, Base)                                                         \
    const ::varnock::CRuntimeClass Self::runtimeClass{                                                  \
        #Self, sizeof(Self), 0, []() -> ::varnock::CObject* { return new Self; }, &Base::runtimeClass}; \
    static const ::varnock::StoredClassRegistration stored##Self{Self::runtimeClass};

}  // namespace varnock
