// The default options of the sanitizers in tests and fuzzers.
#include "support/sanitizer_options.h"

// Lets an allocation that is too large return null, as it does without a sanitizer.
constexpr char sanitizerOptions[] = "allocator_may_return_null=1:" SANITIZER_OPTIONS;
extern "C" const char* __asan_default_options() {
    return sanitizerOptions;
}
extern "C" const char* __tsan_default_options() {
    return sanitizerOptions;
}
// Ignores two leaks: PostgreSQL's driver loses a few bytes if both connection and data source have options,
// and the C library loses the folders named by LOCPATH.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:psqlodbcw.so\nleak:__argz_add_sep";
}
// Ignores two faults of MariaDB's driver. While it cancels a statement, it clears the statement's last error,
// which the statement's own thread may be doing too. It also unlocks a mutex that this thread has locked.
extern "C" const char* __tsan_default_suppressions() {
    return "race:libmaodbc.so\nmutex:libmaodbc.so";
}
