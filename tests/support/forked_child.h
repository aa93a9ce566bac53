// Runs a function in a forked child process, because hosts may fork too.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include "support/host_report.h"

namespace varnock {

#ifdef __SANITIZE_THREAD__
constexpr bool childrenCanHaveThreads = false;
#else
constexpr bool childrenCanHaveThreads = true;
#endif

class ForkedChild {
public:
    template <class Work>
    explicit ForkedChild(Work&& work) : process_(::fork()) {
        if (process_ != 0) return;
        ::alarm(60);
        const HostFailure failure = failureOf(work);
        std::fprintf(stderr, "%s", failure.text.c_str());
        ::_exit(failed(failure.result));
    }
    // Waits for the end of the child. Returns true if the function threw no error.
    bool succeeds() const {
        int status = -1;
        return ::waitpid(process_, &status, 0) == process_ && status == 0;
    }

private:
    pid_t process_;
};

}  // namespace varnock
