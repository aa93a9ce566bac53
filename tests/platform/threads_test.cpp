/*
 * Runs events, message queues and thread exit handlers against real threads. A receiver belongs to
 * the thread that created it: what other threads post or send waits in that thread's queue until
 * it takes and dispatches the message. Events and joins fix the order of steps wherever a result
 * depends on it. The message tests use the queue of the thread they run on, so they have to take
 * out what they put in.
 */
#include <thread>

#include <gtest/gtest.h>

#include "platform/threads/message_queue.h"
#include "platform/threads/thread_exit.h"

namespace varnock {
namespace {

using namespace std::chrono_literals;

TEST(Event, staysSignalledUntilTakenOrReset) {
    CEvent byWaiter;
    EXPECT_FALSE(byWaiter.wait(1ms));
    byWaiter.set();
    // Setting twice doesn't count twice: one wait uses up the signal and the take after it finds
    // none.
    byWaiter.set();
    EXPECT_TRUE(byWaiter.wait());
    EXPECT_FALSE(byWaiter.take());

    // With manual reset neither wait nor take uses up the signal; only reset does.
    CEvent manual(CEvent::Reset::manual, true);
    EXPECT_TRUE(manual.wait());
    EXPECT_TRUE(manual.take());
    manual.reset();
    EXPECT_FALSE(manual.take());

    std::thread setter([&] { manual.set(); });
    EXPECT_TRUE(manual.wait());
    setter.join();
}

class Recorder : public MessageReceiver {
public:
    std::vector<WordParam> received;
    std::function<void(WordParam)> action;

    WordParam onMessage(DWORD number, WordParam first, WordParam) override {
        // Packs both values into one number, so message 7 with argument 2 is recorded as 702.
        // Arguments have to stay below 100 to remain distinct.
        received.push_back(number * 100 + first);
        if (action) action(first);
        return 0;
    }
};

TEST(MessageQueue, deliversInOrderToTheReceiversThread) {
    Recorder receiver;
    MessageQueue& queue = MessageQueue::current();
    std::thread poster([&] {
        for (WordParam i = 1; i <= 3; ++i) EXPECT_TRUE(receiver.post(7, i));
    });
    // The quit may land before, between or after the three messages. The expected list holds in
    // each case only if get hands out the messages first and returns false afterwards.
    queue.postQuit();
    poster.join();
    Message message;
    while (queue.get(message)) queue.dispatch(message);
    EXPECT_EQ(receiver.received, (std::vector<WordParam>{701, 702, 703}));
    EXPECT_FALSE(queue.hasMessage());
}

TEST(MessageQueue, dropsWhatWaitsForADeadReceiver) {
    MessageQueue& queue = MessageQueue::current();
    auto receiver = std::make_unique<Recorder>();
    receiver->post(1);
    receiver->post(2);
    Message taken;
    ASSERT_TRUE(queue.take(taken));
    // At this point one message is already taken out and the other still queued; neither may reach
    // the destroyed receiver.
    receiver.reset();
    queue.dispatch(taken);
    EXPECT_FALSE(queue.hasMessage());
    CEvent never;
    EXPECT_EQ(queue.wait(never, 1ms), MessageQueue::Woken::byTime);
}

TEST(MessageQueue, sendersWaitForTheAnswer) {
    struct Doubler : MessageReceiver {
        MessageReceiver* asked = nullptr;
        bool answers = false;
        WordParam onMessage(DWORD, WordParam first, WordParam) override {
            answers = MessageQueue::isAnsweringSender();
            return asked ? asked->send(0, first).value_or(0) * 2 : first * 2;
        }
    };
    const auto receiver = std::make_unique<Doubler>();
    EXPECT_EQ(receiver->send(0, 4), 8u);
    EXPECT_FALSE(receiver->answers) << "no other thread waits for this answer";
    // Starts with a value, so that an empty result at the end can only come from the send.
    std::optional<WordParam> answer, dropped = 0;
    std::thread sender([&] {
        // Answers the receiver's question on the sending thread, which is still waiting for its own answer.
        Doubler back;
        receiver->asked = &back;
        // The receiver passes 5 on to back, which has nobody to ask and answers 10; the receiver
        // doubles that to 20.
        answer = receiver->send(0, 5);
        EXPECT_TRUE(back.answers);
        dropped = receiver->send(1);
        receiver->post(2);
    });
    MessageQueue& queue = MessageQueue::current();
    Message message;
    do {
        EXPECT_TRUE(queue.get(message));
        if (message.number == 0) queue.dispatch(message);
        // Overwriting the message without dispatching it releases its sender with no answer.
        // Otherwise the sender would go on waiting, never post message 2, and this loop would not
        // end.
        if (message.number == 1) message = {};
    } while (message.number != 2);
    // The sending thread writes answer and dropped, so they can be read only after the join.
    sender.join();
    EXPECT_EQ(answer, 20u);
    EXPECT_EQ(dropped, std::nullopt);
    EXPECT_TRUE(receiver->answers);
    EXPECT_FALSE(MessageQueue::isAnsweringSender());
}

TEST(MessageQueue, refusesMessagesForAnEndedThread) {
    std::unique_ptr<Recorder> receiver;
    // The join ends the thread that the receiver belongs to, so nobody is left to take a message
    // and post has to report failure.
    std::thread([&] { receiver = std::make_unique<Recorder>(); }).join();
    EXPECT_FALSE(receiver->post(1));
}

TEST(MessageQueue, waitsForEventsAndMessagesTogether) {
    Recorder receiver;
    CEvent event, woken;
    MessageQueue& queue = MessageQueue::current();
    std::thread other([&] {
        receiver.post(1);
        // Holds the event back until the first wait has returned, so that only the message can end
        // that wait.
        woken.wait();
        event.set();
    });
    EXPECT_EQ(queue.wait(event), MessageQueue::Woken::byMessage);
    woken.set();
    Message message;
    // The message has to leave the queue, so that only the event can end the second wait.
    ASSERT_TRUE(queue.take(message));
    EXPECT_EQ(queue.wait(event), MessageQueue::Woken::byEvent);
    other.join();
}

struct ExitLog {
    std::vector<char>* order;
    char name;
    static void add(void* log) {
        auto* self = static_cast<ExitLog*>(log);
        self->order->push_back(self->name);
    }
};

TEST(ThreadExit, callsHandlersInReverseOrderWithoutCancelledOnes) {
    std::vector<char> order;
    ExitLog a{&order, 'a'}, b{&order, 'b'}, c{&order, 'c'};
    CEvent registered, cancelled;
    std::thread thread([&] {
        // The address given with a handler is both its argument and the key by which
        // cancelAtThreadExit finds it. The thread stays alive until b is cancelled from outside,
        // which leaves c and then a.
        for (ExitLog* log : {&a, &b, &c}) atThreadExit(&ExitLog::add, log);
        registered.set();
        cancelled.wait();
    });
    registered.wait();
    cancelAtThreadExit(&b);
    cancelled.set();
    thread.join();
    EXPECT_EQ(order, (std::vector<char>{'c', 'a'}));
}

TEST(ThreadExit, cancellingWaitsForARunningHandler) {
    struct Slow {
        CEvent begun;
        std::atomic<bool> over{false};
        static void run(void* slow) {
            auto* self = static_cast<Slow*>(slow);
            self->begun.set();
            std::this_thread::sleep_for(20ms);
            self->over = true;
        }
    } slow;
    std::thread thread([&] { atThreadExit(&Slow::run, &slow); });
    slow.begun.wait();
    // The handler has begun but still sleeps. Cancelling has to block until it is over, since a
    // caller may destroy the handler's argument right after this call.
    cancelAtThreadExit(&slow);
    EXPECT_TRUE(slow.over);
    thread.join();
}

}  // namespace
}  // namespace varnock
