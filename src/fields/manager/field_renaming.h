// References to fields in formula texts: {Orders.Amount}, {@Total}. The texts aren't parsed, so references
// are found inside strings and comments as well.
#pragma once

#include <functional>
#include <optional>

#include "platform/text/string.h"

namespace varnock {

// Gets what stands between the braces; its answer takes the place of that.
using ReferenceRewrite = std::function<std::optional<CString>(TextView reference)>;

// False when nothing changed.
bool rewriteReferences(CString& text, const ReferenceRewrite& rewrite);

struct ColumnReference {
    TextView table;
    TextView column;
};
// None for fields of other kinds.
std::optional<ColumnReference> readColumnReference(TextView reference);

}  // namespace varnock
