// Message queues, one for each thread. Messages are handled in the order of posting, when their thread next
// checks its queue.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <unordered_map>

#include "platform/threads/sync.h"

namespace varnock {

class MessageQueue;

// A message whose sender waits for the answer.
struct SentMessage {
    CEvent done{CEvent::Reset::manual};
    std::optional<WordParam> answer;  // none if nobody handled the message
};

struct Message {
    DWORD receiver = 0;
    DWORD number = 0;
    WordParam first = 0;
    WordParam second = 0;
    std::shared_ptr<SentMessage> sent{};  // null for a posted message
};

// Receives messages on the thread that created it, where it must also be destroyed. Drops messages that are
// still waiting then.
class MessageReceiver {
public:
    MessageReceiver();
    virtual ~MessageReceiver();
    MessageReceiver(const MessageReceiver&) = delete;
    MessageReceiver& operator=(const MessageReceiver&) = delete;

    // Posts a message without waiting for an answer. Returns false if the receiver's thread has ended. Can be
    // called on any thread.
    bool post(DWORD number, WordParam first = 0, WordParam second = 0);
    // Sends a message and returns the receiver's answer. Handles the caller's own messages while it waits.
    // Returns none if the receiver or its thread ends first. Can be called on any thread.
    std::optional<WordParam> send(DWORD number, WordParam first = 0, WordParam second = 0);
    virtual WordParam onMessage(DWORD number, WordParam first, WordParam second) = 0;

private:
    std::shared_ptr<MessageQueue> queue_;
    DWORD id_;
};

class MessageQueue {
public:
    // The number of a message without a receiver, which wakes a waiting loop to do its idle work.
    static constexpr DWORD idleKick = 0x036A;

    enum class Woken { byEvent, byMessage, byTime };

    // Returns the calling thread's queue.
    static MessageQueue& current();

    // Whether a message is waiting. Ignores a request to quit, which only `get` reports.
    bool hasMessage() const;
    // Removes the next message. Returns false at once if there is none.
    bool take(Message& message);
    // Waits for the next message and removes it. After `postQuit`, returns false once when no messages are
    // left.
    bool get(Message& message);
    void dispatch(const Message& message);
    // Whether the calling thread handles a message from another thread that waits for the answer.
    static bool isAnsweringSender() noexcept;
    // Makes `get` return false after all messages, so that this thread's loop ends.
    void postQuit();
    // Waits until the event is signalled, a message arrives or the time limit ends. Takes the event, even if
    // a message is waiting as well, but leaves messages in the queue.
    Woken wait(CEvent& event, TimeLimit limit = {});
    // Handles messages until the event is signalled.
    void serveUntil(CEvent& event);

private:
    friend class MessageReceiver;
    struct OfThread;

    bool post(const Message& message);

    mutable std::mutex lock_;
    std::deque<Message> waiting_;
    std::unordered_map<DWORD, MessageReceiver*> receivers_;
    DWORD lastReceiver_ = 0;
    CEvent arrived_{CEvent::Reset::manual};
    bool quit_ = false;
    bool ended_ = false;
};

}  // namespace varnock
