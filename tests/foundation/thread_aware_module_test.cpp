#include "foundation/modules/thread_aware_module.h"

#include <thread>

#include <gtest/gtest.h>

#include "foundation/threads/thread_context.h"
#include "platform/files/native_path.h"
#include "platform/threads/message_queue.h"
#include "support/text.h"

namespace varnock {
namespace {

class Worker : public CZThreadAwareDLL {
public:
    explicit Worker(const std::string& name)
        : CZThreadAwareDLL(textFromNative(TEST_MODULES + name + ".dll")) {}

    using Job = std::function<void()>;
    ErrorNumber work(Job job) {
        DllRequest request;
        request.operation = DllRequest::firstOwn;
        request.arguments = &job;
        return call(request);
    }
    // Returns the thread on which the module works for the calling thread.
    DWORD workingThread() {
        DWORD thread = 0;
        EXPECT_EQ(work([&] { thread = currentThreadId(); }), errors::none);
        return thread;
    }
    int counter(const char* name) { return *static_cast<std::atomic<int>*>(module().symbol(name)); }

protected:
    using Entry = int(int (*)(void*), void*);

    bool execute(DllRequest& request) override {
        if (request.operation != DllRequest::firstOwn) return CZThreadAwareDLL::execute(request);
        const auto run = [](void* job) {
            (*static_cast<Job*>(job))();
            return 1;
        };
        request.result = module().entry<Entry>("Work")(run, request.arguments);
        return true;
    }
    ErrorNumber bindEntryPoints() override {
        return module().symbol("Work") ? errors::none : errors::notSupported;
    }
};

class ThreadAwareModules : public testing::Test {
protected:
    ThreadAwareModules() {
        EXPECT_TRUE(initPerThread());
        EXPECT_TRUE(enableDllServerMode());
        setPerThreadMode(true);
    }
    ~ThreadAwareModules() override {
        disableDllServerMode();
        setPerThreadMode(false);
        uninitPerThread();
    }
};

class Answerer : public MessageReceiver {
public:
    CEvent answered;
    WordParam onMessage(DWORD, WordParam, WordParam) override {
        // Clears the thread's errors while the module uses them from its own thread, which must be safe.
        clearCurrentError();
        answered.set();
        return 0;
    }
};

TEST_F(ThreadAwareModules, withoutThreadSupportWorkOnOneThread) {
    Worker module("worker");
    // The vector has no lock, so that the thread sanitizer reports calls that overlap.
    std::vector<DWORD> workedOn;
    std::vector<std::thread> callers;
    for (LONG i = 1; i <= 4; ++i) {
        callers.emplace_back([&, i] {
            EXPECT_TRUE(initPerThread());
            Answerer answerer;
            for (int round = 0; round < 50; ++round) {
                const ErrorNumber result = module.work([&] {
                    workedOn.push_back(currentThreadId());
                    answerer.post(1);
                    setError(errors::notSupported).ignore();
                    EXPECT_TRUE(answerer.answered.wait(std::chrono::seconds(20)));
                    setError(1000 + i).ignore();
                });
                EXPECT_EQ(result, errors::none);
                EXPECT_TRUE(getCurrentError() && getCurrentError()->code() == 1000 + i);
            }
        });
    }
    for (std::thread& caller : callers) caller.join();
    ASSERT_EQ(workedOn.size(), 200u);
    EXPECT_EQ(std::count(workedOn.begin(), workedOn.end(), workedOn[0]), 200);
    EXPECT_NE(workedOn[0], currentThreadId());
    EXPECT_FALSE(getCurrentError());
}

TEST_F(ThreadAwareModules, aCallBackMayCallTheModuleAgain) {
    Worker module("worker");
    struct Caller : MessageReceiver {
        Worker& module;
        CEvent answered;
        explicit Caller(Worker& worker) : module(worker) {}
        WordParam onMessage(DWORD, WordParam, WordParam) override {
            EXPECT_EQ(module.work([] {}), errors::none);
            answered.set();
            return 0;
        }
    } caller(module);
    bool isOver = false;
    EXPECT_EQ(module.work([&] {
        caller.post(1);
        waitWithMessagePump(caller.answered);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        isOver = true;
    }),
              errors::none);
    EXPECT_TRUE(isOver);
}

TEST_F(ThreadAwareModules, withThreadSupportWorkOnTheCallersThread) {
    const DWORD self = currentThreadId();
    {
        Worker module("worker_per_thread");
        EXPECT_EQ(module.workingThread(), self);
        EXPECT_EQ(module.workingThread(), self);
        std::thread([&] { EXPECT_EQ(module.workingThread(), currentThreadId()); }).join();
        EXPECT_EQ(module.counter("testEnded"), 1);
        EXPECT_EQ(module.counter("testBegun"), 2);
        uninitModulesForCurrentThread();
        uninitModulesForCurrentThread();
        EXPECT_EQ(module.counter("testEnded"), 2);
        EXPECT_EQ(module.workingThread(), self);
        EXPECT_EQ(module.counter("testBegun"), 3);
    }
    Worker incomplete("worker_without_uninit");
    EXPECT_NE(incomplete.workingThread(), self);
    uninitModulesForCurrentThread();

    disableDllServerMode();
    EXPECT_EQ(incomplete.workingThread(), self);
    Worker direct("worker");
    EXPECT_EQ(direct.workingThread(), self);
}

TEST_F(ThreadAwareModules, reportWhyTheyDoNotRun) {
    Worker missing("none");
    for (int i = 0; i < 2; ++i) EXPECT_EQ(missing.work([] {}), errors::moduleNotFound);
    Worker refused("heap");
    EXPECT_EQ(refused.work([] {}), errors::moduleLoadFailed);
    EXPECT_TRUE(getCurrentError()->hasCode(errors::notSupported));
    EXPECT_EQ(refused.work([] {}), errors::moduleUnusable);
    EXPECT_EQ(getCurrentError()->detail(), refused.path());

    Worker module("worker");
    EXPECT_EQ(module.work([] { throw std::bad_alloc(); }), errors::memoryFull);
    std::thread([&] { EXPECT_EQ(module.work([] {}), errors::resourcesExhausted); }).join();
}

TEST(ReadWriteLock, waitingWritersKeepNewReadersOut) {
    using namespace std::chrono_literals;
    CZReadWriteLock lock;
    ASSERT_TRUE(lock.lockShared());
    EXPECT_FALSE(lock.lockShared());
    EXPECT_FALSE(lock.lockExclusive());
    std::thread([&] {
        EXPECT_TRUE(lock.lockShared());
        EXPECT_TRUE(lock.release());
        EXPECT_FALSE(lock.release());
        // If a writer gives up waiting, readers can get the lock again.
        EXPECT_FALSE(lock.lockExclusive(1ms));
        EXPECT_TRUE(lock.lockShared(1ms));
        EXPECT_TRUE(lock.release());
    }).join();

    // Waiting writers get the lock one after the other, before any new reader.
    std::atomic<int> writers{0};
    std::vector<std::thread> waiting;
    for (int i = 0; i < 2; ++i) {
        waiting.emplace_back([&] {
            EXPECT_TRUE(lock.lockExclusive());
            EXPECT_EQ(lock.currentHold(), CZReadWriteLock::Hold::exclusive);
            ++writers;
            EXPECT_TRUE(lock.release());
        });
    }
    std::thread([&] {
        while (lock.lockShared(0ms)) {
            lock.release();
            std::this_thread::yield();
        }
    }).join();
    waiting.emplace_back([&] {
        EXPECT_TRUE(lock.lockShared());
        EXPECT_GE(writers, 1);
        EXPECT_TRUE(lock.release());
    });
    EXPECT_EQ(writers, 0);
    EXPECT_TRUE(lock.release());
    for (std::thread& thread : waiting) thread.join();
    EXPECT_EQ(lock.currentHold(), CZReadWriteLock::Hold::none);
}

}  // namespace
}  // namespace varnock
