// The pages and fields that a logon dialog shows for a connection.
#pragma once

#include "database/engine/engine_properties.h"

namespace varnock::engine {

// Returns copies of the connection's properties, and the dialog's two pages, which refer to the copies that
// they show. The copies replace the properties when the user accepts the dialog.
QEPropertySetPtr describeLogonPages(const QEPropertySet& properties, bool isFile);
// Returns the rows of the advanced page, which requests them from this handler; null for other requests.
QEPropertySetPtr answerLogonRequest(DWORD handler, const QEPropertySet& dialog);
// Removes the pages, which the dialog returns with the properties, because neither a database nor a report's
// file should get them.
void dropLogonPages(QEPropertySet& properties);

}  // namespace varnock::engine
