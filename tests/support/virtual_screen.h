// An X server of the test's own, on which the real dialog program is worked with xdotool.
#pragma once

#include <signal.h>

#include <future>
#include <thread>

#include "platform/ui/dialog_view.h"
#include "support/shell.h"
#include "support/temp_folder.h"

namespace varnock {

// The machine may be very busy: nothing here relies on a fixed time, and nothing waits for ever.
class VirtualScreen {
public:
    VirtualScreen() {
        waitUntil("the X server runs", [&] { return folder_.read("number").ends_with('\n'); });
        setenv("DISPLAY", (":" + std::to_string(std::stoi(folder_.read("number")))).c_str(), 1);
        setenv("XDG_CONFIG_HOME", folder_.path().c_str(), 1);
        startProgram();
    }
    ~VirtualScreen() {
        unsetenv("DISPLAY");
        unsetenv("XDG_CONFIG_HOME");
        killProgram();
    }

    // It gets further chances when it is too slow to greet.
    static void startProgram() {
        waitUntil("the dialog program runs", [] {
            setDialogView(nullptr);
            return dialogView() != nullptr;
        });
    }

    // On another thread, once a window with the caption is in sight. The deed must end that window; otherwise
    // the program is killed, so that the test goes on.
    [[nodiscard]] std::future<void> whenShown(const std::string& caption, std::function<void()> deed) const {
        return std::async(std::launch::async, [caption, deed] {
            try {
                waitFor(caption);
                // Before, keys count as meant for the window that had them.
                runShell(search(caption) + " mousemove --window %1 2 2 click 1");
                deed();
                waitUntilGone(caption);
            } catch (...) {
                killProgram();
                throw;
            }
        });
    }

    // Until it takes keys.
    static void waitFor(const std::string& caption) {
        waitUntil(caption + " is shown",
                  [&] { return tryShell(search(caption) + " windowfocus --sync").succeeded; });
    }
    static void waitUntilGone(const std::string& caption) {
        waitUntil(caption + " is gone", [&] { return !tryShell(search(caption)).succeeded; });
    }
    // An open menu takes all keys. Only it and the root window have no caption.
    static void waitForMenu(bool isOpen) {
        waitUntil(isOpen ? "a menu is open" : "the menu is gone", [isOpen] {
            const std::string menus = "timeout 20 xdotool search --onlyvisible --name '^$' | sed 1d";
            return !runShell(menus).empty() == isOpen;
        });
    }

    // That of this process, and waits until the library has noticed.
    static void killProgram() {
        for (const auto& process : std::filesystem::directory_iterator("/proc")) {
            pid_t id = 0;
            pid_t parent = 0;
            std::string name;
            char state = 0;
            std::ifstream(process.path() / "stat") >> id >> name >> state >> parent;
            if (name != "(varnock-dialogs)" || parent != ::getpid()) continue;
            ::kill(id, SIGKILL);
            waitUntil("the dialog program is reaped", [id] { return ::kill(id, 0) != 0; });
        }
    }

private:
    static void waitUntil(const std::string& what, const std::function<bool()>& isSo) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        while (!isSo()) {
            if (std::chrono::steady_clock::now() > end)
                throw std::runtime_error("waited in vain until " + what);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    }

    // xdotool also fails when any window vanishes while it searches.
    static std::string search(const std::string& caption) {
        return "timeout 20 xdotool search --onlyvisible --name '^" + caption + "$'";
    }

    TempFolder folder_;
    // It writes its number when it is ready. A key that is released late must not repeat.
    Companion server_{
        "cd " + folder_.path() +
        "; Xvfb -displayfd 3 -noreset -ardelay 60000 -extension GLX -screen 0 1024x768x24 3>number "
        ">log 2>&1 & read -r _; kill $!; wait; rm -rf " +
        folder_.path()};
};

}  // namespace varnock
