/*
 * Implements the run-time class records, the registry that finds them by name, and the memory
 * management of `CObject`. A `StoredClassRegistration` keeps its class in the registry as long as
 * it exists, and a lock protects each access, because libraries can be loaded while other threads
 * read archives.
 */
#include "platform/objects/object.h"

#include <map>
#include <mutex>

#include "platform/memory/heap.h"
#include "platform/objects/loaded_objects.h"

namespace varnock {

namespace {

struct StoredClasses {
    std::mutex lock;
    // The keys point to the names in the records, so a record must outlive its registration.
    std::map<std::string_view, const CRuntimeClass*> byName;
};

StoredClasses& storedClasses() {
    // Never destroyed, because other libraries remove their classes after this library's static objects are
    // gone.
    static auto* classes = new StoredClasses;
    return *classes;
}

}  // namespace

const CRuntimeClass CObject::runtimeClass{"CObject", sizeof(CObject), CRuntimeClass::notStored, nullptr,
                                          nullptr};

void CObject::Serialize(CArchive&) {}

void* CObject::operator new(std::size_t size) {
    return heapAllocate(size);
}

void CObject::operator delete(void* block) noexcept {
    // Comes before the memory is freed, because afterwards the address may already belong to a new
    // object.
    LoadedObjects::noteFreed(block);
    heapFree(block);
}

bool CRuntimeClass::isDerivedFrom(const CRuntimeClass& other) const noexcept {
    for (const CRuntimeClass* record = this; record; record = record->base) {
        // Compares addresses, not names. A class counts as derived from itself.
        if (record == &other) return true;
    }
    return false;
}

const CRuntimeClass* CRuntimeClass::find(std::string_view name) noexcept {
    StoredClasses& classes = storedClasses();
    const std::lock_guard hold(classes.lock);
    const auto found = classes.byName.find(name);
    return found == classes.byName.end() ? nullptr : found->second;
}

StoredClassRegistration::StoredClassRegistration(const CRuntimeClass& stored) : stored_(stored) {
    StoredClasses& classes = storedClasses();
    const std::lock_guard hold(classes.lock);
    // If the name is already registered, `emplace` keeps the earlier class.
    classes.byName.emplace(stored.name, &stored);
}

StoredClassRegistration::~StoredClassRegistration() {
    StoredClasses& classes = storedClasses();
    const std::lock_guard hold(classes.lock);
    const auto found = classes.byName.find(stored_.name);
    // The entry may belong to another record with the same name, which must stay registered.
    if (found != classes.byName.end() && found->second == &stored_) classes.byName.erase(found);
}

}  // namespace varnock
