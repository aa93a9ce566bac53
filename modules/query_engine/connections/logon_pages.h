// What a logon dialog shows for a connection.
#pragma once

#include "database/engine/engine_properties.h"

namespace varnock::engine {

// The dialog's set takes the place of the connection's when the user accepts, so it has a copy of every
// property. Each property stands at the top level of that set and, as the same object, below one of the two
// pages.
QEPropertySetPtr describeLogonPages(const QEPropertySet& properties, bool isFile);
// Answers the rows of the advanced page, which asks for them.
QEPropertySetPtr answerLogonRequest(DWORD handler, const QEPropertySet& dialog);
// The pages come back with the dialog's set, and are nothing that a database or a report file should get.
void dropLogonPages(QEPropertySet& properties);

}  // namespace varnock::engine
