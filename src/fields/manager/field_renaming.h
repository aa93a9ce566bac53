// Names of fields, tables and columns inside formula texts. The texts aren't parsed, so names are changed
// inside strings and comments as well.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// Puts the new name wherever the text refers to the field by the old one; with FieldKind::database the names
// are those of tables. False when nothing changed.
bool replaceFieldReferences(CString& text, const CString& oldName, const CString& newName, FieldKind kind);
// The same for a column of any table: {Orders.Amount} gets a new end.
bool replaceColumnInText(CString& text, const CString& oldName, const CString& newName);

}  // namespace varnock
