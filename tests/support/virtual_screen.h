// An X server of the test's own, on which the real dialog program is worked with xdotool.
#pragma once

#include <signal.h>

#include <future>
#include <thread>

#include "platform/ui/dialog_view.h"
#include "support/sql_databases.h"

namespace varnock {

class VirtualScreen {
public:
    VirtualScreen() {
        // The server writes its number when it is ready.
        runShell("cd " + folder_.path() +
                 " && { Xvfb -displayfd 3 -noreset -screen 0 1024x768x24 3>number >log 2>&1 & echo $! >pid; }"
                 " && timeout 60 sh -c 'until [ -s number ]; do sleep 0.05; done'");
        setenv("DISPLAY", (":" + std::to_string(std::stoi(folder_.read("number")))).c_str(), 1);
        setenv("XDG_CONFIG_HOME", folder_.path().c_str(), 1);
        setDialogView(nullptr);
    }
    ~VirtualScreen() {
        unsetenv("DISPLAY");
        unsetenv("XDG_CONFIG_HOME");
        killProgram();
        ::kill(std::stoi(folder_.read("pid")), SIGTERM);
    }

    // On another thread, once a window with the caption is in sight. Whatever happens there, the test doesn't
    // wait for a dialog for ever.
    [[nodiscard]] std::future<void> whenShown(const std::string& caption, std::function<void()> deed) const {
        return std::async(std::launch::async, [caption, deed] {
            try {
                waitFor(caption);
                deed();
            } catch (...) {
                killProgram();
                throw;
            }
        });
    }

    // Answers its number, once it takes keys.
    static std::string waitFor(const std::string& caption) {
        return runShell("timeout 60 xdotool search --sync --onlyvisible --name '^" + caption +
                        "$' windowfocus --sync getwindowfocus");
    }

    // That of this process, and waits until the library has noticed.
    static void killProgram() {
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            std::ifstream children(thread.path() / "children");
            for (pid_t child; children >> child;) {
                std::string name;
                std::ifstream("/proc/" + std::to_string(child) + "/comm") >> name;
                if (name != "varnock-dialogs") continue;
                while (::kill(child, SIGKILL) == 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
        }
    }

private:
    TempFolder folder_;
};

}  // namespace varnock
