/*
 * Finds the code that creates objects of a class, first among the factories registered in this
 * process, then in a module whose path the settings give under the class id. One lock guards the
 * registrations and the loaded modules. It is released before factories and modules run, since
 * these may call back into the registry. Program ids are resolved to class ids in the same order:
 * registrations first, then settings.
 */
#include "platform/com/class_registry.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <new>

#include "platform/com/guid.h"
#include "platform/modules/loader.h"
#include "platform/settings/registry.h"

namespace varnock {

namespace {

using GetClassObject = HRESULT(const CLSID& classId, const IID& id, void** out);

struct RegisteredClass {
    DWORD number;
    CLSID id;
    std::u16string programId;
    std::shared_ptr<const ClassFactory> factory;
};

struct ClassRegistry {
    std::mutex lock;
    // Numbers start at 1, because 0 marks a `ClassRegistration` that holds nothing.
    DWORD lastNumber = 0;
    std::vector<RegisteredClass> classes;
    // Modules stay loaded, because their objects may exist until the process ends.
    std::map<CString, LoadedModule> modules;
};

ClassRegistry& classRegistry() {
    // Never destroyed, because static registrations elsewhere may be destroyed later.
    static auto* registry = new ClassRegistry;
    return *registry;
}

// Returns shared ownership, so that the factory can run without the lock and survives if its
// registration is destroyed meanwhile.
std::shared_ptr<const ClassFactory> findFactory(const CLSID& id) {
    ClassRegistry& registry = classRegistry();
    const std::lock_guard hold(registry.lock);
    // Searches backwards, as new registrations are appended and the newest must win.
    const auto found = std::find_if(registry.classes.rbegin(), registry.classes.rend(),
                                    [&](const RegisteredClass& known) { return known.id == id; });
    return found == registry.classes.rend() ? nullptr : found->factory;
}

GetClassObject* findModuleEntry(const CLSID& id) {
    const auto path =
        registry::text(CString(registry::classesKey) + u"CLSID\\" + guidText(id) + u"\\InprocServer32", {});
    if (!path) return nullptr;
    ClassRegistry& registry = classRegistry();
    {
        const std::lock_guard hold(registry.lock);
        const auto known = registry.modules.find(*path);
        if (known != registry.modules.end()) return known->second.entry<GetClassObject>("DllGetClassObject");
    }
    // Loads the module without the lock, because it may register classes meanwhile.
    LoadedModule module(*path);
    if (!module.symbol("DllGetClassObject")) return nullptr;
    const std::lock_guard hold(registry.lock);
    // If another thread has stored the same path meanwhile, `emplace` keeps that module. The entry
    // is therefore taken from the stored module, not from the local one.
    const auto& kept = registry.modules.emplace(*path, std::move(module)).first->second;
    return kept.entry<GetClassObject>("DllGetClassObject");
}

HRESULT createFromModule(const CLSID& classId, const IID& id, void** out) {
    GetClassObject* const getClassObject = findModuleEntry(classId);
    if (!getClassObject) return REGDB_E_CLASSNOTREG;
    void* found = nullptr;
    const HRESULT result = getClassObject(classId, IClassFactory::iid, &found);
    if (failed(result)) return result;
    // Takes over the reference that the module returned, so the class factory is released on
    // return. A module that reports success but returns null counts as not having the class.
    const auto factory = CountedPtr<IClassFactory>::adopt(static_cast<IClassFactory*>(found));
    return factory ? factory->CreateInstance(nullptr, id, out) : REGDB_E_CLASSNOTREG;
}

}  // namespace

ClassRegistration::~ClassRegistration() {
    // The number is 0 after a move or for a default registration, and then there is nothing to
    // remove.
    if (!number_) return;
    ClassRegistry& registry = classRegistry();
    const std::lock_guard hold(registry.lock);
    std::erase_if(registry.classes, [&](const RegisteredClass& known) { return known.number == number_; });
}

ClassRegistration registerClass(const CLSID& id, TextView programId, ClassFactory factory) {
    auto shared = std::make_shared<const ClassFactory>(std::move(factory));
    ClassRegistry& registry = classRegistry();
    const std::lock_guard hold(registry.lock);
    // Uses the next number but raises the counter only after `push_back`, so that a failed
    // allocation leaves the registry unchanged.
    registry.classes.push_back({registry.lastNumber + 1, id, foldName(programId), std::move(shared)});
    ClassRegistration registration;
    registration.number_ = ++registry.lastNumber;
    return registration;
}

HRESULT createInstance(const CLSID& classId, const IID& id, void** out) noexcept {
    if (!out) return E_POINTER;
    *out = nullptr;
    // Exceptions must become results here, because one that left this `noexcept` function would
    // end the process.
    try {
        const auto factory = findFactory(classId);
        return factory ? (*factory)(id, out) : createFromModule(classId, id, out);
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_UNEXPECTED;
    }
}

HRESULT classIdFromProgramId(TextView programId, CLSID& out) noexcept {
    try {
        const std::u16string wanted = foldName(programId);
        // Classes may be registered without a program id, and an empty search text would match the
        // first of them.
        if (wanted.empty()) return REGDB_E_CLASSNOTREG;
        {
            ClassRegistry& registry = classRegistry();
            const std::lock_guard hold(registry.lock);
            for (const RegisteredClass& known : registry.classes) {
                if (known.programId != wanted) continue;
                out = known.id;
                return S_OK;
            }
        }
        const auto text = registry::text(CString(registry::classesKey) + programId + u"\\CLSID", {});
        const auto id = text ? parseGuid(*text) : std::nullopt;
        // A missing setting and a text that isn't a class id give the same result, and `out` keeps
        // its old value.
        if (!id) return REGDB_E_CLASSNOTREG;
        out = *id;
        return S_OK;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

}  // namespace varnock
