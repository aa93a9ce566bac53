// The names under which formulas can refer to tables.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Whether the alias isn't empty and has only allowed characters. The setting "InvalidAliasCharList" can list
// the others.
bool isValidAlias(TextView alias);
// Replaces invalid characters by "_".
CString makeValidAlias(TextView alias);
// Whether formulas can use the name. False if it has a character that ends names there, or begins like
// another kind of field.
bool canFormulasName(TextView alias);
// Whether both are the same alias. Ignores letter case and outer spaces.
bool isSameAlias(TextView a, TextView b) noexcept;

}  // namespace varnock
