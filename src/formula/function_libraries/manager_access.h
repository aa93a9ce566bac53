// The entry points of the module that manages function libraries, and the lock for loading and unloading it.
#pragma once

#include <optional>

#include "formula/function_libraries/manager_entries.h"
#include "foundation/threads/read_write_lock.h"
#include "platform/text/string.h"

namespace varnock {

#define VARNOCK_FX_ENTRIES(ENTRY)     \
    ENTRY(Initialize);                \
    ENTRY(Terminate);                 \
    ENTRY(GetVersion);                \
    ENTRY(GetNUserFunctions);         \
    ENTRY(LookUpUF);                  \
    ENTRY(LoadUFText);                \
    ENTRY(LoadUFModuleName);          \
    ENTRY(LoadUFTemplate);            \
    ENTRY(FreeString);                \
    ENTRY(GetNInUseUFLs);             \
    ENTRY(GetFunctionInfo);           \
    ENTRY(UsingFunction);             \
    ENTRY(NotUsingFunction);          \
    ENTRY(GetNthInUseUFLInfo);        \
    ENTRY(CallUFEntry);               \
    ENTRY(CallUFMemCalc);             \
    ENTRY(StartJob);                  \
    ENTRY(EndJob);                    \
    ENTRY(SaveUFLState);              \
    ENTRY(RestoreUFLState);           \
    ENTRY(ErrorHandler);              \
    ENTRY(GetQVToWordsDLLLoadStatus); \
    ENTRY(TranslateNumberToWordsUnicode);

struct FXManagerEntries {
#define VARNOCK_FX_MEMBER(name) decltype(&::FXManager##name) name = nullptr
    VARNOCK_FX_ENTRIES(VARNOCK_FX_MEMBER)
#undef VARNOCK_FX_MEMBER
};

// Returns null if no manager is loaded.
const FXManagerEntries* loadedFXManager() noexcept;
// Copies a text that the manager has returned, and releases the original.
CString takeManagerText(const FXManagerEntries& manager, char16_t* text);

CZReadWriteLock& userFunctionLibraryLock();

// A guard for `userFunctionLibraryLock`. Does nothing if the thread already holds the lock.
class UFLLockGuard {
public:
    explicit UFLLockGuard(CZReadWriteLock::Hold kind) {
        CZReadWriteLock& lock = userFunctionLibraryLock();
        if (lock.currentHold() == CZReadWriteLock::Hold::none) hold_.emplace(lock, kind);
    }
    explicit operator bool() const noexcept { return !hold_ || static_cast<bool>(*hold_); }

private:
    std::optional<CZConditionalRWLock> hold_;
};

}  // namespace varnock
