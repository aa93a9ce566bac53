// A logon that opens a connection for each statement that runs while others do.
#pragma once

#include <functional>

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Makes another link with the same logon.
using LinkMaker = std::function<LinkPtr()>;

// For drivers that may take just one statement at a time on a connection, or one thread. `first` is open.
LinkPtr linkWithSpares(LinkPtr first, LinkMaker make);

}  // namespace varnock::engine
