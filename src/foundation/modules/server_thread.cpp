#include "foundation/modules/server_thread.h"

#include <future>
#include <system_error>
#include <thread>

#include "foundation/modules/thread_aware_module.h"
#include "foundation/threads/thread_context.h"
#include "platform/threads/forking.h"
#include "platform/threads/job_cancel.h"
#include "platform/threads/message_queue.h"
#include "platform/threads/thread_memory.h"

namespace varnock {

namespace {

constexpr DWORD requestMessage = 1335;
constexpr DWORD quitMessage = 1336;

thread_local bool isServerThread = false;

void executeRequest(DllRequest& request) {
    // Saves the thread's context, because a module may handle messages itself, and so run this request inside
    // another.
    const CountedPtr<CZThreadContext> interrupted(getAppThreadContext());
    setAppThreadContext(request.context);
    {
        const JobScope scope(request.job);
        request.perform();
    }
    setAppThreadContext(interrupted.get());
    // Copies `done`: as soon as it is set, the caller continues, and the request on its stack is gone.
    const std::shared_ptr<CEvent> done = request.done;
    done->set();
}

class RequestReceiver : public MessageReceiver {
public:
    WordParam onMessage(DWORD number, WordParam first, WordParam) override {
        if (number == requestMessage) executeRequest(*reinterpret_cast<DllRequest*>(first));
        if (number == quitMessage) MessageQueue::current().postQuit();
        return 0;
    }
};

class CZDLLServerThread {
public:
    // Throws if the thread can't be started; returns null if it can't receive requests.
    static std::shared_ptr<CZDLLServerThread> start() {
        auto server = makeForThisProcess<CZDLLServerThread>();
        std::promise<bool> ready;
        std::future<bool> answer = ready.get_future();
        server->thread_ = std::thread([server, ready = std::move(ready)]() mutable { server->run(ready); });
        if (answer.get()) return server;
        server->thread_.join();
        return nullptr;
    }

    bool post(DllRequest& request) {
        const std::lock_guard hold(lock_);
        return receiver_ && receiver_->post(requestMessage, reinterpret_cast<WordParam>(&request));
    }

    // Runs the requests that are already posted before the thread ends, so that no caller waits forever.
    void stop() {
        {
            const std::lock_guard hold(lock_);
            if (receiver_) receiver_->post(quitMessage);
            receiver_ = nullptr;
        }
        // Doesn't wait if this is the server thread itself, on which a module may have released the last
        // application object.
        if (isServerThread) {
            thread_.detach();
        } else {
            thread_.join();
        }
    }

    bool isInherited() const noexcept { return process_.isInherited(); }

private:
    void run(std::promise<bool>& ready) {
        reserveThreadMemory();
        isServerThread = true;
        std::optional<RequestReceiver> receiver;
        if (guarded([&] { receiver.emplace(); })) return ready.set_value(false);
        {
            const std::lock_guard hold(lock_);
            receiver_ = &*receiver;
        }
        ready.set_value(true);
        MessageQueue& queue = MessageQueue::current();
        Message message;
        while (queue.get(message)) queue.dispatch(message);
    }

    std::mutex lock_;
    RequestReceiver* receiver_ = nullptr;
    std::thread thread_;
    ProcessMark process_;
};

struct Server {
    std::mutex lock;
    std::shared_ptr<CZDLLServerThread> thread;
    std::atomic<bool> isInMode{false};

    // Returns the thread. A forked child process still has the modules, but needs a new thread for them.
    std::shared_ptr<CZDLLServerThread> current() {
        const std::lock_guard hold(lock);
        if (thread && thread->isInherited()) start();
        return thread;
    }
    // Callers must hold `lock`.
    void start() {
        try {
            thread = CZDLLServerThread::start();
        } catch (const std::system_error&) {
            thread = nullptr;
        } catch (const std::bad_alloc&) {
            thread = nullptr;
        }
    }
};

Server& server() {
    static auto* one = new Server;
    return *one;
}

}  // namespace

void DllRequest::perform() {
    failure =
        guarded([this] { return module->execute(*this) ? errors::none : setError(errors::notSupported); });
}

bool enableDllServerMode() {
    const std::lock_guard hold(server().lock);
    if (!server().thread) server().start();
    server().isInMode = server().thread != nullptr;
    return server().isInMode;
}

void disableDllServerMode() {
    std::shared_ptr<CZDLLServerThread> thread;
    {
        const std::lock_guard hold(server().lock);
        thread.swap(server().thread);
    }
    if (!thread) return;
    if (!thread->isInherited()) thread->stop();
    // Keeps `isInMode` set until the thread has ended, because a module that is still busy there must not be
    // called from other threads.
    server().isInMode = false;
}

bool isInDllServerMode() noexcept {
    return server().isInMode;
}

bool isOnDllServerThread() noexcept {
    return isServerThread;
}

bool runOnDllServerThread(DllRequest& request) {
    const std::shared_ptr<CZDLLServerThread> thread = server().current();
    const CountedPtr<CZThreadContext> context(getAppThreadContext());
    if (!thread || !context) return false;
    // Creates an event for each request, because the caller may handle a message meanwhile that leads to
    // another request.
    std::shared_ptr<CEvent> done;
    if (guarded([&] { done = std::make_shared<CEvent>(CEvent::Reset::manual); })) return false;
    request.context = context.get();
    request.job = jobStopToken();
    request.done = done;
    if (!thread->post(request)) return false;
    // Waits until the request is done, even if a message throws, because the server thread still uses the
    // request.
    std::exception_ptr thrown;
    while (!done->take()) {
        try {
            waitWithMessagePump(*done);
        } catch (...) {
            if (!thrown) thrown = std::current_exception();
        }
    }
    if (thrown) std::rethrow_exception(thrown);
    return true;
}

void waitWithMessagePump(CEvent& event) {
    MessageQueue::current().serveUntil(event);
}

}  // namespace varnock
