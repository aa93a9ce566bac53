// Every thread has a queue of messages; they are handled when the thread gets to it, in the order of posting.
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
    std::optional<WordParam> answer;  // none when nobody handled it
};

struct Message {
    DWORD receiver = 0;
    DWORD number = 0;
    WordParam first = 0;
    WordParam second = 0;
    std::shared_ptr<SentMessage> sent{};  // none for a posted one
};

// Receives messages on the thread that made it and must be destroyed there; what still waits for it then is
// dropped.
class MessageReceiver {
public:
    MessageReceiver();
    virtual ~MessageReceiver();
    MessageReceiver(const MessageReceiver&) = delete;
    MessageReceiver& operator=(const MessageReceiver&) = delete;

    // From any thread; false when the receiver's thread has ended.
    bool post(DWORD number, WordParam first = 0, WordParam second = 0);
    // From any thread; waits for the receiver's answer and handles the caller's own messages meanwhile. None
    // when the receiver or its thread ended before.
    std::optional<WordParam> send(DWORD number, WordParam first = 0, WordParam second = 0);
    virtual WordParam onMessage(DWORD number, WordParam first, WordParam second) = 0;

private:
    std::shared_ptr<MessageQueue> queue_;
    DWORD id_;
};

class MessageQueue {
public:
    // Sent to nobody to wake a waiting loop, so that it does its idle work.
    static constexpr DWORD idleKick = 0x036A;

    enum class Woken { byEvent, byMessage, byTime };

    // The calling thread's.
    static MessageQueue& current();

    // The request to quit is no message here: it is left for the loop that `get` serves.
    bool hasMessage() const;
    // The next message, without waiting.
    bool take(Message& message);
    // Waits for the next message; false, once, when the thread shall quit.
    bool get(Message& message);
    void dispatch(const Message& message);
    // True while the calling thread handles a message that another thread sent and waits for.
    static bool isAnsweringSender() noexcept;
    // Asks the loop of this thread to end when all messages are handled.
    void postQuit();
    // The one wait for events and messages together; an event that is signalled comes first and is taken.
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
