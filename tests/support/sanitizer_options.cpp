// What the sanitizers do by themselves in tests and fuzzers.
#include "support/sanitizer_options.h"

// A size that can't be had is an answer as anywhere else.
constexpr char sanitizerOptions[] = "allocator_may_return_null=1:" SANITIZER_OPTIONS;
extern "C" const char* __asan_default_options() {
    return sanitizerOptions;
}
extern "C" const char* __tsan_default_options() {
    return sanitizerOptions;
}
// PostgreSQL's driver forgets a few bytes of a connection's options when a data source has some, too, and the
// C library the folders that LOCPATH names.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:psqlodbcw.so\nleak:__argz_add_sep";
}
// MariaDB's driver clears a statement's last error while it is cancelled, as the statement's own thread may
// be doing.
extern "C" const char* __tsan_default_suppressions() {
    return "race:libmaodbc.so";
}
