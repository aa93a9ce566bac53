// A link that opens more sessions with the same logon if several statements run at once.
#pragma once

#include <functional>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Makes another link with the same logon.
using LinkMaker = std::function<LinkPtr()>;

// Returns a link that runs each statement in a separate session. Many drivers allow only one statement or one
// thread at a time on a connection, and a failed statement may end all others of its connection. `first` must
// be open.
//
// The SQL of a report's author may leave settings, variables and temporary tables behind in its session. So
// it runs in sessions that neither other reports nor the report's other statements use.
LinkPtr linkWithSpares(LinkPtr first, LinkMaker make);

}  // namespace varnock::engine
