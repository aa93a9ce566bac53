#include "formula/function_libraries/function_usage.h"

#include <algorithm>

#include "formula/function_libraries/manager_access.h"
#include "formula/function_libraries/manager_module.h"
#include "formula/variables/variable_set.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "platform/text/code_page.h"

namespace varnock {

VARNOCK_CLASS_RECORD(FLUserFunctionUsage, CZObject)

namespace {

// Returns the function's name from its declaration: "Twice" from "Number Twice (Number)".
CString declaredName(const char* declaration) {
    std::string_view name(declaration ? declaration : "");
    if (const auto bracket = name.find('(', 1); bracket != name.npos) name = name.substr(0, bracket);
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    if (const auto space = name.find(' ', 1); space != name.npos) name.remove_prefix(space + 1);
    return toWideString(name);
}

bool contains(const std::vector<UFUsedFunctionsInUFL>& libraries, const CString& name) {
    return std::ranges::any_of(libraries,
                               [&](const auto& one) { return !compareStringsNoCase(one.library, name); });
}

}  // namespace

FLUserFunctionUsage::~FLUserFunctionUsage() {
    const FXManagerEntries* manager = loadedFXManager();
    if (opened_ && manager) manager->Terminate();
}

ErrorNumber FLUserFunctionUsage::open(bool threadSafe) {
    const UFLLockGuard hold(CZReadWriteLock::Hold::exclusive);
    if (!hold) return setError(errors::memoryFull);
    if (ErrorNumber error = loadFXManager()) return error;
    const FXManagerEntries& manager = *loadedFXManager();
    if (const LONG refused = manager.Initialize(threadSafe)) return setError(refused);
    opened_ = true;
    return guarded([&] { useCounts_.assign(manager.GetNUserFunctions(), 0); });
}

LONG FLUserFunctionUsage::usingFunction(WORD index) {
    if (index < useCounts_.size()) ++useCounts_[index];
    const FXManagerEntries* manager = loadedFXManager();
    return manager ? manager->UsingFunction(index) : 0;
}

LONG FLUserFunctionUsage::notUsingFunction(WORD index) {
    if (index < useCounts_.size() && useCounts_[index] > 0) --useCounts_[index];
    const FXManagerEntries* manager = loadedFXManager();
    return manager ? manager->NotUsingFunction(index) : 0;
}

void FLUserFunctionUsage::addFormulaUser() {
    const UFLLockGuard hold(CZReadWriteLock::Hold::exclusive);
    ++formulaUsers_;
}

void FLUserFunctionUsage::removeFormulaUser() {
    const UFLLockGuard hold(CZReadWriteLock::Hold::exclusive);
    if (formulaUsers_ > 0) --formulaUsers_;
}

ErrorNumber FLUserFunctionUsage::collectJobLibraries() {
    const FXManagerEntries* manager = loadedFXManager();
    if (!manager) return errors::none;
    CString library;
    bool isTaken = false;
    for (std::size_t i = 0; i < useCounts_.size(); ++i) {
        const auto index = static_cast<WORD>(i);
        char16_t* text = nullptr;
        manager->LoadUFModuleName(index, &text);
        const CString name = takeManagerText(*manager, text);
        if (i == 0 || name != library) isTaken = false;
        library = name;
        UserFunctionInfo info;
        if (!getUserFunctionInfo(index, info)) return errors::notSupported;
        if (isTaken || useCounts_[i] == 0 || !info.keepsState) continue;
        jobLibraries_.push_back(new FLLibraryState(library));
        isTaken = true;
    }
    return errors::none;
}

void FLUserFunctionUsage::startJob(DWORD job) {
    const UFLLockGuard hold(CZReadWriteLock::Hold::shared);
    if (guarded([this] { return collectJobLibraries(); }) == errors::memoryFull) jobLibraries_.clear();
    if (const FXManagerEntries* manager = loadedFXManager()) manager->StartJob(job);
}

void FLUserFunctionUsage::endJob(DWORD job) {
    jobLibraries_.clear();
    if (const FXManagerEntries* manager = loadedFXManager()) manager->EndJob(job);
}

ErrorNumber FLUserFunctionUsage::saveLibraryStates(DWORD job,
                                                   std::vector<CountedPtr<FLLibraryState>>& states) const {
    const FXManagerEntries* manager = loadedFXManager();
    return guarded([&]() -> ErrorNumber {
        std::vector<CountedPtr<FLLibraryState>> saved;
        for (const auto& library : jobLibraries_) {
            CountedPtr<FLLibraryState> state(new FLLibraryState(library->library));
            const void* bytes = nullptr;
            uint32_t size = 0;
            const LONG result =
                manager ? manager->SaveUFLState(job, state->library.c_str(), &bytes, &size) : LONG{fxDone};
            if (result != fxDone) return setError(mapLibraryResult(result));
            const auto* first = static_cast<const BYTE*>(bytes);
            if (first) state->state.assign(first, first + size);
            saved.push_back(std::move(state));
        }
        states = std::move(saved);
        return errors::none;
    });
}

ErrorNumber FLUserFunctionUsage::restoreLibraryStates(DWORD job,
                                                      const std::vector<CountedPtr<FLLibraryState>>& states) {
    const FXManagerEntries* manager = loadedFXManager();
    if (!manager) return errors::none;
    for (const auto& one : states) {
        const LONG result = manager->RestoreUFLState(job, one->library.c_str(), one->state.data(),
                                                     static_cast<uint32_t>(one->state.size()));
        if (result != fxDone) return setError(mapLibraryResult(result));
    }
    return errors::none;
}

ErrorNumber FLUserFunctionUsage::getUsedLibraries(std::vector<UFUsedFunctionsInUFL>& libraries,
                                                  bool& anyInUse) const {
    return guarded([&]() -> ErrorNumber {
        const FXManagerEntries* manager = loadedFXManager();
        const WORD count = manager ? manager->GetNInUseUFLs() : WORD{0};
        for (WORD n = 0; n < count; ++n) {
            WORD first = 0;
            FXLibraryInfo info{};
            info.size = sizeof info;
            if (const LONG result = manager->GetNthInUseUFLInfo(n, &first, &info)) {
                return setError(mapLibraryResult(result));
            }
            UFUsedFunctionsInUFL used;
            for (std::size_t k = 0; k < info.functionCount && info.functions && first + k < useCounts_.size();
                 ++k) {
                if (useCounts_[first + k])
                    used.functions.push_back(declaredName(info.functions[k].declaration));
            }
            const char16_t* const end = std::find(std::begin(info.name), std::end(info.name), u'\0');
            used.library = TextView(info.name, static_cast<std::size_t>(end - info.name));
            if (!used.functions.empty() && !contains(libraries, used.library))
                libraries.push_back(std::move(used));
        }
        for (const UFUsedFunctionsInUFL& one : remembered_) {
            if (!one.functions.empty() && !contains(libraries, one.library)) libraries.push_back(one);
        }
        anyInUse = formulaUsers_ != 0;
        return errors::none;
    });
}

bool FLUserFunctionUsage::findLibraryOfFunction(const CString& function, CString& library) const {
    for (const UFUsedFunctionsInUFL& one : remembered_) {
        const auto isIt = [&](const CString& name) { return compareStringsNoCase(name, function) == 0; };
        if (!std::ranges::any_of(one.functions, isIt)) continue;
        library = one.library;
        return true;
    }
    return false;
}

}  // namespace varnock
