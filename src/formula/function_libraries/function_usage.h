// Which user library functions a report uses, and the libraries that it remembers.
#pragma once

#include <memory>
#include <vector>

#include "formula/variables/variable_set.h"

namespace varnock {

// A library and the functions of it that a report uses; saved with the report.
struct UFUsedFunctionsInUFL {
    CString library;
    std::vector<CString> functions;
};

class FLUserFunctionUsage : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLUserFunctionUsage)

    FLUserFunctionUsage() = default;
    ~FLUserFunctionUsage() override;

    // Loads the manager module when this is the first user.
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
    // The remembered library that has the function, in any case.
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
