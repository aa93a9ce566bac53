// The pages and fields that a logon dialog shows for a connection.
#pragma once

#include "database/engine/engine_properties.h"

namespace varnock::engine {

// Returns the two pages of a logon dialog, and copies of the connection's properties for the user to edit
// there. The copies replace the properties when the user accepts the dialog.
QEPropertySetPtr describeLogonPages(const QEPropertySet& properties, bool isFile);
// Returns the contents of the dialog's advanced page if `handler` is the number with which the dialog
// requests them, otherwise null.
QEPropertySetPtr answerLogonRequest(DWORD handler, const QEPropertySet& dialog);
// Removes the pages, which the dialog returns with the properties, because neither a database nor a report's
// file should get them.
void dropLogonPages(QEPropertySet& properties);

}  // namespace varnock::engine
