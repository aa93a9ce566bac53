// The module that finds, numbers and calls user function libraries, and the plain calls into it.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// Does nothing when the manager is loaded. After a failure, the next call searches again.
ErrorNumber loadFXManager();
void unloadFXManager();

// True, with the function's number, when the name is a user library function. False without a manager.
bool callFXManagerLookUpUF(const CString& name, WORD& index);

// How a user library function is declared, in the library's own type codes (library_types.h).
struct UserFunctionInfo {
    LONG returnType = 0;
    std::vector<LONG> parameterTypes;
    bool needsPrintTime = false;
    bool keepsState = false;
    bool computesResultSize = false;
};

bool getUserFunctionInfo(WORD index, UserFunctionInfo& info);

// The engine's error for what a library function or the manager answered.
ErrorNumber mapLibraryResult(LONG result) noexcept;

namespace libraryErrors {
inline constexpr ErrorNumber moduleDamaged{31681};
inline constexpr ErrorNumber numberWordsMissing{31684};
inline constexpr ErrorNumber managerMissing{31685};
}  // namespace libraryErrors

// 0 when numbers can be put into words; else one of the errors above or another one.
LONG callFXManagerGetQVToWordsDLLLoadStatus();
// The number is plain, not times 100. False when it has no words.
bool callFXManagerTranslateNumberToWordsUnicode(double number, LONG decimals, LONG form, CString& words);

}  // namespace varnock
