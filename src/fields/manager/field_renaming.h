// Changes references to fields in formula texts, such as {Orders.Amount} and {@Total}. References in comments
// change too, because that code may be used again; in strings, they are only text.
#pragma once

#include <functional>
#include <optional>

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// Gets the text between the braces. Returns its replacement, or none to leave it unchanged.
using ReferenceRewrite = std::function<std::optional<CString>(TextView reference)>;

// Calls `rewrite` for each reference in the text. Returns false if nothing has changed.
bool rewriteReferences(CString& text, QVFormulaSyntax syntax, const ReferenceRewrite& rewrite);

struct ColumnReference {
    TextView table;
    TextView column;
};
// Splits a reference such as "Orders.Amount". Returns none if it doesn't refer to a column.
std::optional<ColumnReference> readColumnReference(TextView reference);

}  // namespace varnock
