// For the tests, and the programs that they start.
#pragma once

// The sanitizer guesses where the thread variables of loaded modules lie. Now and then it is wrong, and its
// search for leaks crashes.
#define SANITIZER_OPTIONS "intercept_tls_get_addr=0"
#define EMPTY_ENVIRONMENT "env -i ASAN_OPTIONS=" SANITIZER_OPTIONS " TSAN_OPTIONS=" SANITIZER_OPTIONS " "
