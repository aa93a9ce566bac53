// A host's first object: it opens and makes reports, and logs on to servers for all of them.
#pragma once

#include "automation/frame/arguments.h"

namespace varnock {

// `forHost`: a host asked for it, and not a report that has none.
CountedPtr<CCmdTarget> createApplicationObject(bool forHost);

// What IApplication and IDatabase do alike. They refuse while any report of the process runs.
struct ServerLogons {
    static void logOn(TextView driver, TextView server, Argument database, Argument user, Argument password,
                      Argument serverType, Argument connectionText);
    static void logOn(TextView driver, TextView server, Argument database, Argument user, Argument password);
    static void logOff(TextView driver, TextView server, Argument database, Argument user, Argument password);
    static void logOnWithHandle(TextView driver, Argument handle);
};

}  // namespace varnock
