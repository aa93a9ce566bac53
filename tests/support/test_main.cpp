#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/locale/locale_settings.h"
#include "support/sanitizer_options.h"

namespace {

// Ignores TMPDIR if other users can't use that folder. If root runs the tests, some tests and their servers
// run as other users.
void shareTemporaryFolder() {
    constexpr uid_t otherUser = 65534;
    if (::geteuid() != 0 || ::seteuid(otherUser) != 0) return;
    const std::string folder = std::filesystem::temp_directory_path();
    const bool isShared = ::eaccess(folder.c_str(), W_OK | X_OK) == 0;
    if (::seteuid(0) != 0) std::abort();
    if (!isShared) ::unsetenv("TMPDIR");
}

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
#ifdef __SANITIZE_THREAD__
    // Makes the stack smaller, because the sanitizer ends a program after 65,536 nested calls, for which the
    // usual stack has room.
    rlimit stack{};
    getrlimit(RLIMIT_STACK, &stack);
    stack.rlim_cur = 4 << 20;
    setrlimit(RLIMIT_STACK, &stack);
#endif
    // Makes results independent of the machine's settings.
    setenv("ASAN_OPTIONS", SANITIZER_OPTIONS, 0);
    setenv("TSAN_OPTIONS", SANITIZER_OPTIONS, 0);
    setenv("TZ", "UTC", 1);
    setenv("CUPS_SERVER", "/no/print/system", 1);
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    shareTemporaryFolder();
    varnock::setUserLocale("en-US");
    varnock::setSystemLocale("en-US");
    return RUN_ALL_TESTS();
}
