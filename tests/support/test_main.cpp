#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>

#include "platform/locale/locale_settings.h"
#include "support/sanitizer_options.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
#ifdef __SANITIZE_THREAD__
    // The sanitizer ends a program with 65,536 calls inside each other, which fit into the usual stack.
    rlimit stack{};
    getrlimit(RLIMIT_STACK, &stack);
    stack.rlim_cur = 4 << 20;
    setrlimit(RLIMIT_STACK, &stack);
#endif
    // The same results on every machine.
    setenv("ASAN_OPTIONS", SANITIZER_OPTIONS, 0);
    setenv("TSAN_OPTIONS", SANITIZER_OPTIONS, 0);
    setenv("TZ", "UTC", 1);
    setenv("CUPS_SERVER", "/no/print/system", 1);
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    varnock::setUserLocale("en-US");
    varnock::setSystemLocale("en-US");
    return RUN_ALL_TESTS();
}
