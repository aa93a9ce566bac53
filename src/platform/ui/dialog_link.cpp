#include "platform/ui/dialog_link.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>
#include <utility>

#include "platform/threads/thread_memory.h"
#include "platform/ui/wire_frames.h"

namespace varnock {

namespace {

constexpr std::chrono::milliseconds timeToAnswer{5000};
constexpr std::chrono::milliseconds timeBetweenRequests{50};

bool isPassingFailure() {
    return errno == EAGAIN || errno == EINTR;
}

// A scope that blocks signals, also for threads started in it, because only the host's threads may handle
// them.
class SignalsBlocked {
public:
    SignalsBlocked() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, &former_);
    }
    ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &former_, nullptr); }
    SignalsBlocked(const SignalsBlocked&) = delete;
    SignalsBlocked& operator=(const SignalsBlocked&) = delete;

private:
    sigset_t former_;
};

}  // namespace

std::shared_ptr<DialogLink> DialogLink::start(const std::string& program) {
    const std::shared_ptr<DialogLink> link(new DialogLink);
    if (!link->spawn(program)) return nullptr;
    try {
        const SignalsBlocked forNewThread;
        std::thread([link] { link->run(); }).detach();
    } catch (const std::exception&) {
        link->end();
    }
    std::unique_lock hold(link->lock_);
    link->answered_.wait(hold, [&] { return link->stage_ != Stage::starting; });
    return link->stage_ == Stage::serving ? link : nullptr;
}

// Starts the program with the socket as its standard input. The program inherits no other open files of the
// host.
bool DialogLink::spawn(const std::string& program) {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return false;
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t signals;
    sigemptyset(&signals);
    char* const arguments[] = {const_cast<char*>(program.c_str()), nullptr};
    const bool isStarted =
        posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO) == 0 &&
        posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0) == 0 &&
        posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO) == 0 &&
        posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1) == 0 &&
        posix_spawnattr_setsigmask(&attributes, &signals) == 0 &&
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK) == 0 &&
        posix_spawn(&program_, program.c_str(), &files, &attributes, arguments, environ) == 0;
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    ::close(ends[1]);
    if (!isStarted) {
        ::close(ends[0]);
        return false;
    }
    socket_ = ends[0];
    owner_ = ::getpid();
    return true;
}

bool DialogLink::isAlive() const {
    return stage_ == Stage::serving && owner_ == ::getpid();
}

void DialogLink::open(wire::WindowUpdate window, Listener listener) {
    std::unique_lock hold(lock_);
    if (stage_ == Stage::ended) {
        hold.unlock();
        return listener({wire::EventKind::viewLost});
    }
    listeners_[window.window] = std::move(listener);
    waiting_.updates.push_back(std::move(window));
    hasWork_.set();
}

void DialogLink::update(wire::WindowUpdate changes) {
    const std::lock_guard hold(lock_);
    if (stage_ == Stage::ended) return;
    if (changes.isClosed) listeners_.erase(changes.window);
    const auto same = std::ranges::find(waiting_.updates, changes.window, &wire::WindowUpdate::window);
    if (same != waiting_.updates.end()) return wire::merge(*same, std::move(changes));
    waiting_.updates.push_back(std::move(changes));
    hasWork_.set();
}

bool DialogLink::isHostWindow(LONG window) {
    std::unique_lock hold(lock_);
    checkedWindows_.erase(window);
    waiting_.hostWindowsToCheck.push_back(window);
    hasWork_.set();
    answered_.wait_for(hold, timeToAnswer,
                       [&] { return stage_ == Stage::ended || checkedWindows_.contains(window); });
    const auto found = checkedWindows_.find(window);
    return found != checkedWindows_.end() && found->second;
}

void DialogLink::run() noexcept {
    reserveThreadMemory();
    try {
        serve();
    } catch (const std::bad_alloc&) {
        // Too little memory ends the connection like any other failure: `end` tells the dialogs that their
        // view is lost.
    }
    end();
}

// Exchanges messages with the program until it ends, doesn't greet in time, or sends invalid data.
void DialogLink::serve() {
    const Deadline greeting(timeToAnswer);
    Deadline pause(std::chrono::milliseconds(0));
    std::string outgoing;
    std::string incoming;
    for (;;) {
        const bool isStarting = stage_ == Stage::starting;
        if (isStarting && greeting.passed()) return;
        const bool isPausing = !pause.passed();
        const bool takesWork = !isPausing && outgoing.empty();
        pollfd watched[] = {{socket_, static_cast<short>(outgoing.empty() ? POLLIN : POLLIN | POLLOUT), 0},
                            {takesWork ? hasWork_.descriptor() : -1, POLLIN, 0}};
        const int limit = isStarting ? greeting.remaining() : isPausing ? pause.remaining() : -1;
        if (::poll(watched, std::size(watched), limit) < 0 && !isPassingFailure()) return;
        if ((watched[0].revents & ~POLLOUT) && !receive(incoming)) return;
        if (takesWork && hasWork_.take()) {
            std::unique_lock hold(lock_);
            wire::Request request = std::exchange(waiting_, {});
            hold.unlock();
            wire::FrameWriter::write(std::move(request), outgoing);
            pause = Deadline(timeBetweenRequests);
        }
        if (outgoing.empty()) continue;
        const ssize_t sent = ::send(socket_, outgoing.data(), outgoing.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent < 0 && !isPassingFailure()) return;
        if (sent > 0) outgoing.erase(0, static_cast<std::size_t>(sent));
    }
}

bool DialogLink::receive(std::string& incoming) {
    char part[4096];
    const ssize_t size = ::recv(socket_, part, sizeof part, MSG_DONTWAIT);
    if (size <= 0) return size < 0 && isPassingFailure();
    incoming.append(part, static_cast<std::size_t>(size));
    for (wire::Event event;;) {
        using enum wire::FrameReader::Result;
        const auto result = wire::FrameReader::take(incoming, wire::maxEventLength, event);
        if (result != taken) return result == incomplete;
        if (event.kind == wire::EventKind::greeted && event.first != wire::version) return false;
        deliver(std::move(event));
    }
}

void DialogLink::deliver(wire::Event event) {
    const std::lock_guard hold(lock_);
    if (event.kind == wire::EventKind::greeted) {
        stage_ = Stage::serving;
        answered_.notify_all();
    } else if (event.kind == wire::EventKind::hostWindowChecked) {
        checkedWindows_[event.first] = event.second != 0;
        answered_.notify_all();
    } else if (const auto found = listeners_.find(event.window); found != listeners_.end()) {
        found->second(std::move(event));
    }
}

void DialogLink::end() {
    {
        const std::lock_guard hold(lock_);
        stage_ = Stage::ended;
        for (const auto& [window, listener] : std::exchange(listeners_, {}))
            listener({wire::EventKind::viewLost, window});
        answered_.notify_all();
    }
    ::close(socket_);
    // Returns if the program has ended. The host may have collected its exit status already, so another
    // process may have its number.
    if (::waitpid(program_, nullptr, WNOHANG) != 0) return;
    ::kill(program_, SIGKILL);
    while (::waitpid(program_, nullptr, 0) < 0 && errno == EINTR) {
    }
}

}  // namespace varnock
