// The functions of user function libraries that a report uses, and the libraries that its file lists.
#pragma once

#include <memory>
#include <vector>

#include "formula/variables/variable_set.h"

namespace varnock {

// A library, and those of its functions that a report uses. Saved with the report.
struct UFUsedFunctionsInUFL {
    CString library;
    std::vector<CString> functions;
};

class FLUserFunctionUsage : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLUserFunctionUsage)

    FLUserFunctionUsage() = default;
    ~FLUserFunctionUsage() override;

    // Loads the module that manages function libraries, unless it is loaded, and initializes it.
    ErrorNumber open(bool threadSafe);

    LONG usingFunction(WORD index);
    LONG notUsingFunction(WORD index);
    void addFormulaUser();
    void removeFormulaUser();

    void startJob(DWORD job);
    void endJob(DWORD job);
    ErrorNumber saveLibraryStates(DWORD job, std::vector<CountedPtr<FLLibraryState>>& states) const;
    static ErrorNumber restoreLibraryStates(DWORD job, const std::vector<CountedPtr<FLLibraryState>>& states);

    ErrorNumber getUsedLibraries(std::vector<UFUsedFunctionsInUFL>& libraries, bool& anyInUse) const;
    void setRememberedLibraries(std::vector<UFUsedFunctionsInUFL> libraries) {
        remembered_ = std::move(libraries);
    }
    // Finds the library of a function, ignoring letter case. Searches only the libraries that
    // `setRememberedLibraries` has set.
    bool findLibraryOfFunction(const CString& function, CString& library) const;

private:
    ErrorNumber collectJobLibraries();

    std::vector<WORD> useCounts_;
    WORD formulaUsers_ = 0;
    std::vector<CountedPtr<FLLibraryState>> jobLibraries_;
    std::vector<UFUsedFunctionsInUFL> remembered_;
    bool opened_ = false;
};

}  // namespace varnock
