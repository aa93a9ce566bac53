// A logon that opens a connection for each statement that runs while others do.
#pragma once

#include <functional>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Makes another link with the same logon.
using LinkMaker = std::function<LinkPtr()>;

// Many drivers take just one statement at a time on a connection, or one thread, and a statement that fails
// may end all others of its connection. `first` is open.
LinkPtr linkWithSpares(LinkPtr first, LinkMaker make);

}  // namespace varnock::engine
