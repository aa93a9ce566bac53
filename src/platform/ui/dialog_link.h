// The connection to the program that shows dialogs. A user interface toolkit inside the host would conflict
// with the host's own, and end the process if there is no display.
#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <map>

#include "platform/threads/sync.h"
#include "platform/ui/dialog_view.h"

namespace varnock {

// The view that uses the dialog program. It has its own thread for the socket, so that the host's threads
// don't wait for the program. Only `start` and `isHostWindow` wait for an answer, for up to 5 seconds. The
// program ends when the socket closes.
class DialogLink final : public DialogView {
public:
    // Returns null if the program can't be started or doesn't greet in time.
    static std::shared_ptr<DialogLink> start(const std::string& program);

    // Whether the program can be used. False in a forked process, which doesn't have the socket's thread.
    bool isAlive() const;

    void open(wire::WindowUpdate window, Listener listener) override;
    void update(wire::WindowUpdate changes) override;
    bool isHostWindow(LONG window) override;

private:
    enum class Stage { starting, serving, ended };

    DialogLink() = default;
    bool spawn(const std::string& program);
    void run() noexcept;
    void serve();
    bool receive(std::string& incoming);
    void deliver(wire::Event event);
    void end();

    pid_t owner_ = 0;
    pid_t program_ = 0;
    int socket_ = -1;
    CEvent hasWork_;

    std::mutex lock_;
    std::condition_variable answered_;
    std::atomic<Stage> stage_ = Stage::starting;
    // The next request to send. It has one update for each changed window, however often that has changed.
    wire::Request waiting_;
    std::map<DWORD, Listener> listeners_;
    std::map<LONG, bool> checkedWindows_;
};

}  // namespace varnock
