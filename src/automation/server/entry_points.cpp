/*
 * Implements the exported functions through which a host gets class factories, registers the
 * classes, fetches message texts and asks whether it may unload the library. Apart from
 * DllCanUnloadNow(), they run through enterLibrary(), which starts the library on demand and turns
 * an exception into a result. DllGetClassObject() looks the class up in creatableClasses() and
 * wraps it in a CreatableClassFactory, whose CreateInstance() makes the objects.
 */
#include "automation/server/entry_points.h"

#include <algorithm>

#include "automation/server/creatable_classes.h"
#include "automation/server/dll_application.h"
#include "foundation/automation/com_errors.h"
#include "foundation/text/message_texts.h"
#include "platform/com/interface_object.h"

using namespace varnock;

namespace {

constexpr HRESULT noAggregation = makeResult(0x80040110);
constexpr HRESULT classNotAvailable = makeResult(0x80040111);
constexpr HRESULT settingsNotWritten = makeResult(0x80040152);

class CreatableClassFactory final : public InterfaceObject<IClassFactory> {
public:
    explicit CreatableClassFactory(const CreatableClass& creatable) : class_(creatable) {}

    HRESULT CreateInstance(IUnknown* outer, const IID& id, void** out) override {
        if (!outer) return class_.create(id, out);
        if (out) *out = nullptr;
        return noAggregation;
    }
    // Changes the same count as the objects do, so a host must pair each lock with one unlock.
    HRESULT LockServer(BOOL lock) override {
        ModuleLock::change(lock ? 1 : -1);
        return S_OK;
    }

private:
    // Refers to the entry in creatableClasses(), which must outlive the factory.
    const CreatableClass& class_;
    ModuleLock lock_;
};

// Starts the library if necessary and runs an entry point, from which no exception escapes.
template <class Operation>
HRESULT enterLibrary(Operation&& operation) noexcept {
    const DllApplication* application = getDllApplication();
    if (!application) return E_FAIL;
    // The host gets this value if the operation throws, because then nothing is assigned.
    HRESULT result = E_OUTOFMEMORY;
    guarded([&] { result = operation(*application); }).ignore();
    return result;
}

}  // namespace

HRESULT DllGetClassObject(const CLSID& classId, const IID& id, void** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return enterLibrary([&](const DllApplication&) {
        for (const CreatableClass& creatable : creatableClasses()) {
            if (creatable.description.id != classId) continue;
            return CountedPtr<IClassFactory>(new CreatableClassFactory(creatable))->QueryInterface(id, out);
        }
        return classNotAvailable;
    });
}

// Doesn't go through enterLibrary(), so the question alone doesn't start the library.
HRESULT DllCanUnloadNow() {
    return ModuleLock::isHeld() ? S_FALSE : S_OK;
}

HRESULT DllRegisterServer() {
    return enterLibrary([](const DllApplication& application) {
        // Stops at the first class that can't be registered, and registerReportAsInvisible() is
        // then not called.
        const bool written = std::ranges::all_of(creatableClasses(), [&](const CreatableClass& creatable) {
            return registerCreatableClass(creatable, application.getTypeLibraryId());
        });
        return written && registerReportAsInvisible() ? S_OK : settingsNotWritten;
    });
}

HRESULT DllUnregisterServer() {
    return enterLibrary([](const DllApplication&) {
        return std::ranges::all_of(creatableClasses(), unregisterCreatableClass) ? S_OK : settingsNotWritten;
    });
}

HRESULT DLLGetDocumentation(IUnknown*, ITypeInfo*, LCID, DWORD number, BSTR* out) {
    if (!out) return E_INVALIDARG;
    *out = nullptr;
    return enterLibrary([&](const DllApplication&) {
        CString text;
        // A number without a text isn't a failure: the host gets S_OK and null.
        return loadMessageText(static_cast<LONG>(number), text) ? returnBstr(out, text) : S_OK;
    });
}
