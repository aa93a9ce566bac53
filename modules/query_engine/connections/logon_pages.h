// The pages and fields that a logon dialog shows for a connection.
#pragma once

#include "database/engine/engine_properties.h"

namespace varnock::engine {

// Returns the properties and pages of a logon dialog. When the user accepts, this set replaces the
// connection's properties, so it has a copy of each. All properties are at the top level of the set, and
// those that the dialog shows are also, as the same objects, below one of the two pages.
QEPropertySetPtr describeLogonPages(const QEPropertySet& properties, bool isFile);
// Returns the rows of the advanced page, which requests them from this handler; null for other requests.
QEPropertySetPtr answerLogonRequest(DWORD handler, const QEPropertySet& dialog);
// Removes the pages, which the dialog returns with the properties, because neither a database nor a report's
// file should get them.
void dropLogonPages(QEPropertySet& properties);

}  // namespace varnock::engine
