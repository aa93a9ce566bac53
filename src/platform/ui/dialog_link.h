// The view that the dialog program gives. A toolkit inside the host would clash with the host's own, and end
// the process when the display is missing.
#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <map>

#include "platform/threads/sync.h"
#include "platform/ui/dialog_view.h"

namespace varnock {

// A thread of its own has the socket, so that no thread of the host blocks on it. The program ends when the
// socket closes.
class DialogLink final : public DialogView {
public:
    // None when the program doesn't greet in time.
    static std::shared_ptr<DialogLink> start(const std::string& program);

    // False also in a forked process, which has no such thread.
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
    // Holds one update for each window, however often it has changed.
    wire::Request waiting_;
    std::map<DWORD, Listener> listeners_;
    std::map<LONG, bool> checkedWindows_;
};

}  // namespace varnock
