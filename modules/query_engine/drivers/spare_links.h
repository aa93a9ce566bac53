// A logon that opens a session for each statement that runs while others do.
#pragma once

#include <functional>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Makes another link with the same logon.
using LinkMaker = std::function<LinkPtr()>;

// Many drivers take just one statement at a time on a connection, or one thread, and a statement that fails
// may end all others of its connection. `first` is open.
//
// The SQL of a report's author may leave settings, variables and temporary tables behind in its session. It
// runs in sessions that no other report gets, nor any other statement of its own.
LinkPtr linkWithSpares(LinkPtr first, LinkMaker make);

}  // namespace varnock::engine
