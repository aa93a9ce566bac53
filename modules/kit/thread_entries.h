// The entry points of a module that keeps all its state in its jobs, and so may be called on any thread. One
// source file of the module includes this.
#pragma once

#include "export/protocol/export_entries.h"

extern "C" {

EXPORT_ENTRY int IsThreadSafe() {
    return 1;
}
EXPORT_ENTRY int InitPerThread() {
    return 1;
}
EXPORT_ENTRY int UninitPerThread() {
    return 1;
}
}
