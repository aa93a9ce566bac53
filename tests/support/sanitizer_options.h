// Options of the sanitizers for the tests and the programs that they start.
#pragma once

// Turns off a guess of the sanitizer about where loaded modules have their thread-local variables. It is
// sometimes wrong, and then the search for leaks crashes.
#define SANITIZER_OPTIONS "intercept_tls_get_addr=0"
#define EMPTY_ENVIRONMENT "env -i ASAN_OPTIONS=" SANITIZER_OPTIONS " TSAN_OPTIONS=" SANITIZER_OPTIONS " "
