// The first object of a host: it opens and creates reports, and logs on to servers for all of them.
#pragma once

#include "automation/frame/arguments.h"

namespace varnock {

// `forHost` is false if a report creates the object for itself.
CountedPtr<CCmdTarget> createApplicationObject(bool forHost);

// The logons that IApplication and IDatabase share. They refuse calls from events of a running job.
struct ServerLogons {
    static void logOn(TextView driver, TextView server, Argument database, Argument user, Argument password,
                      Argument serverType, Argument connectionText);
    static void logOn(TextView driver, TextView server, Argument database, Argument user, Argument password);
    static void logOff(TextView driver, TextView server, Argument database, Argument user, Argument password);
    static void logOnWithHandle(TextView driver, Argument handle);
};

}  // namespace varnock
