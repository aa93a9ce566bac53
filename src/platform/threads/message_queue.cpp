#include "platform/threads/message_queue.h"

#include <poll.h>

#include <utility>

#include "platform/threads/forking.h"

namespace varnock {

namespace {

thread_local bool answeringSender = false;

// A scope in which a message is handled. Wakes the sender at its end, even if an exception is thrown.
struct Handling {
    explicit Handling(const Message& handled) : message(handled) {}
    ~Handling() {
        answeringSender = interrupted;
        if (message.sent) message.sent->done.set();
    }
    const Message& message;
    const bool interrupted = std::exchange(answeringSender, message.sent != nullptr);
};

}  // namespace

struct MessageQueue::OfThread {
    std::shared_ptr<MessageQueue> queue = std::make_shared<MessageQueue>();

    OfThread() {
        static std::once_flag isWatching;
        std::call_once(isWatching, [] {
            inForkedChild([] {
                if (forking) forking->arrived_.renew(!forking->waiting_.empty());
            });
        });
        forking = queue.get();
    }
    ~OfThread() {
        forking = nullptr;
        const std::lock_guard hold(queue->lock_);
        queue->ended_ = true;
        queue->waiting_.clear();
    }
    static const std::shared_ptr<MessageQueue>& get() {
        thread_local const OfThread ofThread;
        return ofThread.queue;
    }

private:
    // The calling thread's queue, or null. A forked child gives it a new `arrived_` event, because the old
    // one is shared with the parent.
    static thread_local MessageQueue* forking;
};

thread_local MessageQueue* MessageQueue::OfThread::forking = nullptr;

MessageReceiver::MessageReceiver() : queue_(MessageQueue::OfThread::get()) {
    const std::lock_guard hold(queue_->lock_);
    id_ = ++queue_->lastReceiver_;
    queue_->receivers_.emplace(id_, this);
}

MessageReceiver::~MessageReceiver() {
    const std::lock_guard hold(queue_->lock_);
    queue_->receivers_.erase(id_);
    std::erase_if(queue_->waiting_, [this](const Message& message) { return message.receiver == id_; });
    if (queue_->waiting_.empty()) queue_->arrived_.reset();
}

bool MessageReceiver::post(DWORD number, WordParam first, WordParam second) {
    return queue_->post({id_, number, first, second});
}

std::optional<WordParam> MessageReceiver::send(DWORD number, WordParam first, WordParam second) {
    MessageQueue& own = MessageQueue::current();
    if (queue_.get() == &own) return onMessage(number, first, second);
    const auto call = std::make_shared<SentMessage>();
    // Wakes the sender even if the message is dropped.
    std::shared_ptr<SentMessage> sent(call.get(), [call](SentMessage* dropped) { dropped->done.set(); });
    if (!queue_->post({id_, number, first, second, std::move(sent)})) return {};
    own.serveUntil(call->done);
    return call->answer;
}

MessageQueue& MessageQueue::current() {
    return *OfThread::get();
}

bool MessageQueue::post(const Message& message) {
    const std::lock_guard hold(lock_);
    if (ended_) return false;
    waiting_.push_back(message);
    if (waiting_.size() == 1) arrived_.set();
    return true;
}

bool MessageQueue::hasMessage() const {
    const std::lock_guard hold(lock_);
    return !waiting_.empty();
}

bool MessageQueue::take(Message& message) {
    const std::lock_guard hold(lock_);
    if (waiting_.empty()) return false;
    message = waiting_.front();
    waiting_.pop_front();
    if (waiting_.empty()) arrived_.reset();
    return true;
}

bool MessageQueue::get(Message& message) {
    while (!take(message)) {
        if (std::exchange(quit_, false)) return false;
        arrived_.wait();
    }
    return true;
}

bool MessageQueue::isAnsweringSender() noexcept {
    return answeringSender;
}

void MessageQueue::dispatch(const Message& message) {
    const Handling handling(message);
    MessageReceiver* receiver = nullptr;
    {
        const std::lock_guard hold(lock_);
        const auto found = receivers_.find(message.receiver);
        if (found != receivers_.end()) receiver = found->second;
    }
    if (!receiver) return;
    const WordParam answer = receiver->onMessage(message.number, message.first, message.second);
    if (message.sent) message.sent->answer = answer;
}

void MessageQueue::postQuit() {
    quit_ = true;
}

MessageQueue::Woken MessageQueue::wait(CEvent& event, TimeLimit limit) {
    const Deadline deadline(limit);
    while (true) {
        if (event.take()) return Woken::byEvent;
        if (hasMessage()) return Woken::byMessage;
        if (deadline.passed()) return Woken::byTime;
        pollfd ready[]{{event.descriptor(), POLLIN, 0}, {arrived_.descriptor(), POLLIN, 0}};
        ::poll(ready, 2, deadline.remaining());
    }
}

void MessageQueue::serveUntil(CEvent& event) {
    while (wait(event) != Woken::byEvent) {
        Message message;
        while (take(message)) {
            dispatch(message);
            if (event.take()) return;
        }
    }
}

}  // namespace varnock
