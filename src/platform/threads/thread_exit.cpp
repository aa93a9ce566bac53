#include "platform/threads/thread_exit.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "platform/threads/forking.h"

namespace varnock {

namespace {

struct Call {
    void (*function)(void*);
    void* argument;
};

class EndOfThread;

struct Threads {
    std::mutex lock;
    std::condition_variable finished;
    std::vector<EndOfThread*> ends;
};

Threads& allThreads();

class EndOfThread {
public:
    EndOfThread() {
        const std::lock_guard hold(allThreads().lock);
        allThreads().ends.push_back(this);
    }
    ~EndOfThread() {
        std::unique_lock hold(allThreads().lock);
        while (!calls_.empty()) {
            const Call call = calls_.back();
            calls_.pop_back();
            running_ = call.argument;
            hold.unlock();
            call.function(call.argument);
            hold.lock();
            running_ = nullptr;
            allThreads().finished.notify_all();
        }
        std::erase(allThreads().ends, this);
    }

    static EndOfThread& current() {
        thread_local EndOfThread end;
        return end;
    }
    void add(const Call& call) {
        const std::lock_guard hold(allThreads().lock);
        calls_.push_back(call);
    }
    // The caller must hold `allThreads().lock`.
    void cancel(void* argument) {
        std::erase_if(calls_, [argument](const Call& call) { return call.argument == argument; });
    }
    bool isRunning(void* argument) const { return running_ == argument; }

private:
    std::vector<Call> calls_;
    void* running_ = nullptr;
};

Threads& allThreads() {
    static auto* const one = [] {
        // Removes the parent's other threads from the list, because a forked child doesn't have them.
        inForkedChild([] {
            const EndOfThread* const own = &EndOfThread::current();
            std::erase_if(allThreads().ends, [own](const EndOfThread* thread) { return thread != own; });
        });
        return new Threads;
    }();
    return *one;
}

}  // namespace

void atThreadExit(void (*function)(void*), void* argument) {
    EndOfThread::current().add({function, argument});
}

void cancelAtThreadExit(void* argument) {
    const EndOfThread* self = &EndOfThread::current();
    std::unique_lock hold(allThreads().lock);
    for (EndOfThread* thread : allThreads().ends) thread->cancel(argument);
    allThreads().finished.wait(hold, [&] {
        return std::none_of(
            allThreads().ends.begin(), allThreads().ends.end(),
            [&](const EndOfThread* thread) { return thread != self && thread->isRunning(argument); });
    });
}

}  // namespace varnock
