// References to fields in formula texts: {Orders.Amount}, {@Total}. Those in comments follow, too, since the
// line may be brought back; in strings they are just text.
#pragma once

#include <functional>
#include <optional>

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// Gets what stands between the braces; its answer takes the place of that.
using ReferenceRewrite = std::function<std::optional<CString>(TextView reference)>;

// False when nothing changed.
bool rewriteReferences(CString& text, QVFormulaSyntax syntax, const ReferenceRewrite& rewrite);

struct ColumnReference {
    TextView table;
    TextView column;
};
// None for fields of other kinds.
std::optional<ColumnReference> readColumnReference(TextView reference);

}  // namespace varnock
