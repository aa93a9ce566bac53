#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "platform/locale/locale_settings.h"
#include "support/sanitizer_options.h"
#include "support/time_limit.h"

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

// Names the test that crashes or hangs. Otherwise nothing would, because only failed tests are listed.
void nameRunningTest(int signal) {
    if (const testing::TestInfo* const test = testing::UnitTest::GetInstance()->current_test_info()) {
        ::dprintf(STDOUT_FILENO, "%s:%d: %s in %s.%s\n", test->file(), test->line(), ::strsignal(signal),
                  test->test_suite_name(), test->name());
    }
    std::raise(signal);
}

void handleCrashes() {
    static char room[1 << 16];  // A test that recurses without end leaves none on its own stack.
    const stack_t own{room, 0, sizeof room};
    stack_t present;
    ::sigaltstack(nullptr, &present);
    if (present.ss_flags & SS_DISABLE) ::sigaltstack(&own, nullptr);
    struct sigaction naming {};
    naming.sa_handler = nameRunningTest;
    naming.sa_flags = SA_ONSTACK | SA_RESETHAND;
    for (const int signal : {SIGABRT, SIGALRM, SIGFPE, SIGSEGV}) {
        struct sigaction former {};
        ::sigaction(signal, nullptr, &former);
        // Keeps the handlers of sanitizers, which tell more.
        if (former.sa_handler == SIG_DFL) ::sigaction(signal, &naming, nullptr);
    }
}

struct TimeLimit : testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { restartTimeLimit(); }
};

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new TimeLimit);
    handleCrashes();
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
