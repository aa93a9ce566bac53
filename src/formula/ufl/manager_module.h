// The module that finds, numbers and calls user function libraries, and the plain calls into it.
#pragma once

#include <vector>

#include "formula/types.h"
#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// True, with the function's number, when the name is a user library function. False without a manager.
bool callFXManagerLookUpUF(const CString& name, WORD& index);

// How a user library function is declared, in the library's own type codes.
struct UserFunctionInfo {
    LONG returnType = 0;
    std::vector<LONG> parameterTypes;
    bool needsPrintTime = false;
    bool keepsState = false;
    bool computesResultSize = false;
};

bool getUserFunctionInfo(WORD index, UserFunctionInfo& info);
std::size_t getUserFunctionCount();

// The formula's type for a library's return type; `none` for an unknown one.
FLType::Code toFormulaTypeCode(LONG returnType) noexcept;
bool isStringReturnType(LONG returnType) noexcept;

}  // namespace varnock
