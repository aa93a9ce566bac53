// Access to the manager module, which finds user function libraries and calls their functions.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// Loads the manager module unless it is loaded. After a failure, the next call searches for it again.
ErrorNumber loadFXManager();
void unloadFXManager();

// Whether a user library has a function with this name, whose number is returned in `index`. False if no
// manager is loaded.
bool callFXManagerLookUpUF(const CString& name, WORD& index);

// The declaration of a user library function, with the library's own type codes (library_types.h).
struct UserFunctionInfo {
    LONG returnType = 0;
    std::vector<LONG> parameterTypes;
    bool needsPrintTime = false;
    bool keepsState = false;
    bool computesResultSize = false;
};

bool getUserFunctionInfo(WORD index, UserFunctionInfo& info);

// Returns the error number for a result of a library function or of the manager.
ErrorNumber mapLibraryResult(LONG result) noexcept;

namespace libraryErrors {
inline constexpr ErrorNumber moduleDamaged{31681};
inline constexpr ErrorNumber numberWordsMissing{31684};
inline constexpr ErrorNumber managerMissing{31685};
}  // namespace libraryErrors

// Returns 0 if numbers can be written in words, and otherwise an error number, such as `numberWordsMissing`.
LONG callFXManagerGetQVToWordsDLLLoadStatus();
// Writes a number in words. Pass the number itself, not times 100 as formulas store it. Returns false if it
// can't be written in words.
bool callFXManagerTranslateNumberToWordsUnicode(double number, LONG decimals, LONG form, CString& words);

}  // namespace varnock
