#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/locale/locale_settings.h"
#include "support/sanitizer_options.h"

// Under the address sanitizer, a size that can't be had is an answer as anywhere else.
extern "C" const char* __asan_default_options() {
    return "allocator_may_return_null=1:" SANITIZER_OPTIONS;
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    // The same results on every machine.
    setenv("ASAN_OPTIONS", SANITIZER_OPTIONS, 0);
    setenv("TZ", "UTC", 1);
    setenv("CUPS_SERVER", "/no/print/system", 1);
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    varnock::setUserLocale("en-US");
    varnock::setSystemLocale("en-US");
    return RUN_ALL_TESTS();
}
