// Starts an X server for the test, on which xdotool operates the real dialog program.
#pragma once

#include <signal.h>

#include <future>
#include <thread>

#include "platform/ui/dialog_view.h"
#include "support/shell.h"
#include "support/temp_folder.h"

namespace varnock {

// No function depends on how fast the machine is, and none waits longer than a minute.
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

    // Starts the dialog program. Tries again if it takes too long to connect.
    static void startProgram() {
        waitUntil("the dialog program runs", [] {
            setDialogView(nullptr);
            return dialogView() != nullptr;
        });
    }

    // Waits on another thread for a window with this caption, then calls `deed`, which must close the window.
    // If anything fails, kills the dialog program, so that the test can continue.
    [[nodiscard]] std::future<void> whenShown(const std::string& caption, std::function<void()> deed) const {
        return std::async(std::launch::async, [caption, deed] {
            try {
                waitFor(caption);
                // Clicks into the window first: until then, keys count as meant for the window that had the
                // focus before.
                runShell(search(caption) + " mousemove --window %1 2 2 click 1");
                deed();
                waitUntilGone(caption);
            } catch (...) {
                killProgram();
                throw;
            }
        });
    }

    // Waits until the window is shown and accepts keys.
    static void waitFor(const std::string& caption) {
        waitUntil(caption + " is shown",
                  [&] { return tryShell(search(caption) + " windowfocus --sync").succeeded; });
    }
    static void waitUntilGone(const std::string& caption) {
        waitUntil(caption + " is gone", [&] { return !tryShell(search(caption)).succeeded; });
    }
    // Waits until a menu is open, or until none is, because an open menu takes all keys. A menu has no
    // caption, unlike all other windows except the root window.
    static void waitForMenu(bool isOpen) {
        waitUntil(isOpen ? "a menu is open" : "the menu is gone", [isOpen] {
            const std::string menus = "timeout 20 xdotool search --onlyvisible --name '^$' | sed 1d";
            return !runShell(menus).empty() == isOpen;
        });
    }

    // Kills this process's dialog program, and waits until the library has noticed.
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

    // Returns the command that finds the window. It may also fail if any other window closes during the
    // search.
    static std::string search(const std::string& caption) {
        return "timeout 20 xdotool search --onlyvisible --name '^" + caption + "$'";
    }

    TempFolder folder_;
    // Xvfb writes its display number when it is ready. The delay for repeated keys is long, so that a key
    // which xdotool releases late isn't repeated.
    Companion server_{
        "cd " + folder_.path() +
        "; Xvfb -displayfd 3 -noreset -ardelay 60000 -extension GLX -screen 0 1024x768x24 3>number "
        ">log 2>&1 & read -r _; kill $!; wait; rm -rf " +
        folder_.path()};
};

}  // namespace varnock
