// The names under which formulas can refer to tables.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The registry value "InvalidAliasCharList" may name the characters that no alias has.
bool isValidAlias(TextView alias);
// Puts "_" in the place of invalid characters.
CString makeValidAlias(TextView alias);
// Not when formulas would end the name early, or take it for a field of another kind.
bool canFormulasName(TextView alias);
// Letter case and outer blanks don't count.
bool isSameAlias(TextView a, TextView b) noexcept;

}  // namespace varnock
