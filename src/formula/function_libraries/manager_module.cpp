/*
 * Finds the manager module, binds its exports to a table of function pointers and passes calls on
 * to it. loadFXManager publishes the module in an atomic pointer after it has loaded. The calls
 * fetch the table through loadedFXManager and return a fallback value when it is null. Loading and
 * unloading take the lock exclusively, whereas the calls below take no lock. A table pointer is
 * valid until unloadFXManager deletes the module object that contains it.
 */
#include "formula/function_libraries/manager_module.h"

#include <algorithm>
#include <atomic>
#include <memory>

#include "formula/errors/evaluation_errors.h"
#include "formula/function_libraries/manager_access.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/file_finder.h"
#include "foundation/modules/dll.h"

namespace varnock {

namespace {

class FXManagerModule : public CZDLL {
public:
    using CZDLL::CZDLL;
    const FXManagerEntries& entries() const noexcept { return entries_; }

protected:
    // Fills the table from the macro list, so the member LookUpUF gets the export
    // FXManagerLookUpUF. A single missing export fails with moduleDamaged, which makes every name
    // added to the list mandatory for managers.
    ErrorNumber bindEntryPoints() override {
        bool isComplete = true;
        const auto bind = [&]<class Function>(Function*& entry, const char* name) {
            entry = module().entry<Function>(name);
            isComplete = isComplete && entry;
        };
#define VARNOCK_FX_BIND(name) bind(entries_.name, "FXManager" #name)
        VARNOCK_FX_ENTRIES(VARNOCK_FX_BIND)
#undef VARNOCK_FX_BIND
        return isComplete ? errors::none : setError(libraryErrors::moduleDamaged, errors::none, path());
    }

private:
    FXManagerEntries entries_;
};

// Atomic, because calls read it without the lock.
std::atomic<FXManagerModule*> currentManager{nullptr};

}  // namespace

CZReadWriteLock& userFunctionLibraryLock() {
    // Never deleted, because threads may still use the lock while the process ends.
    static auto* lock = new CZReadWriteLock;
    return *lock;
}

const FXManagerEntries* loadedFXManager() noexcept {
    const FXManagerModule* manager = currentManager.load(std::memory_order_acquire);
    return manager && manager->isLoaded() ? &manager->entries() : nullptr;
}

CString takeManagerText(const FXManagerEntries& manager, char16_t* text) {
    CString result(text);
    // The text must be copied before this call. FreeString gets the address of the local
    // parameter, so the caller's own pointer keeps its old value and must not be used again.
    if (text) manager.FreeString(&text);
    return result;
}

ErrorNumber loadFXManager() {
    const UFLLockGuard hold(CZReadWriteLock::Hold::exclusive);
    if (!hold) return setError(errors::memoryFull);
    return guarded([]() -> ErrorNumber {
        // The exclusive lock keeps two threads from both creating a module here. An existing one
        // is asked to load again without a new search.
        if (FXManagerModule* manager = currentManager.load()) return manager->load();
        CZFileFinder finder;
        CString path;
        if (ErrorNumber error = finder.initForModules(u"fxmanager.dll")) return error;
        if (!finder.next(path)) return setError(libraryErrors::managerMissing);
        auto manager = std::make_unique<FXManagerModule>(path);
        // On failure, the unique_ptr deletes the module and currentManager stays null.
        if (ErrorNumber error = manager->load()) return error;
        // Pairs with the acquire in loadedFXManager: a thread that sees the pointer also sees the
        // bound entries.
        currentManager.store(manager.release(), std::memory_order_release);
        return errors::none;
    });
}

void unloadFXManager() {
    const UFLLockGuard hold(CZReadWriteLock::Hold::exclusive);
    // New calls get null as soon as the pointer is exchanged. The module is destroyed before the
    // guard, because locals are destroyed in reverse order.
    const std::unique_ptr<FXManagerModule> manager(currentManager.exchange(nullptr));
}

bool callFXManagerLookUpUF(const CString& name, WORD& index) {
    const FXManagerEntries* manager = loadedFXManager();
    // Here, a result other than 0 means found, while most entries return 0 for success.
    return manager && manager->LookUpUF(name.c_str(), &index) != 0;
}

bool getUserFunctionInfo(WORD index, UserFunctionInfo& info) {
    const FXManagerEntries* manager = loadedFXManager();
    const FXFunctionInfo* found = manager ? manager->GetFunctionInfo(index) : nullptr;
    // The count comes from the module. With 51, the copy below would read past the 50 elements of
    // parameterTypes. When this returns false, `info` is unchanged.
    if (!found || found->parameterCount < 0 || found->parameterCount > fxMostParameters) return false;
    info.returnType = found->returnType;
    info.parameterTypes.assign(found->parameterTypes, found->parameterTypes + found->parameterCount);
    info.needsPrintTime = found->needsPrintTime != 0;
    info.keepsState = found->keepsState != 0;
    info.computesResultSize = found->computesResultSize != 0;
    return true;
}

ErrorNumber mapLibraryResult(LONG result) noexcept {
    switch (result) {
        case fxDone:
            return errors::none;
        case fxMessage:
            return evaluationErrors::libraryMessage;
        case fxMemoryFull:
            return errors::memoryFull;
        case fxStringTooLong:
            return evaluationErrors::stringTooLong;
        case fxDivisionByZero:
            return evaluationErrors::divisionByZero;
        case fxArraySubscript:
            return evaluationErrors::arraySubscript;
        case fxStringSubscript:
            return evaluationErrors::stringSubscript;
        default:
            return evaluationErrors::badCode;
    }
}

LONG callFXManagerGetQVToWordsDLLLoadStatus() {
    const FXManagerEntries* manager = loadedFXManager();
    // Without a manager, this gives 31684, the same number that a manager returns when the number
    // words are missing.
    return manager ? manager->GetQVToWordsDLLLoadStatus() : libraryErrors::numberWordsMissing.value();
}

bool callFXManagerTranslateNumberToWordsUnicode(double number, LONG decimals, LONG form, CString& words) {
    const FXManagerEntries* manager = loadedFXManager();
    char16_t* text = manager ? manager->TranslateNumberToWordsUnicode(number, decimals, form) : nullptr;
    // Also covers a missing manager, so `*manager` is valid below. `words` keeps its old value.
    if (!text) return false;
    words = takeManagerText(*manager, text);
    return true;
}

}  // namespace varnock
