#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/locale/locale_settings.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    // The same results on every machine.
    setenv("TZ", "UTC", 1);
    varnock::setUserLocale("en-US");
    varnock::setSystemLocale("en-US");
    return RUN_ALL_TESTS();
}
