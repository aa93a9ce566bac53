#include "kit/page_thread.h"

#include <system_error>

namespace varnock::kit {

namespace {

// A thread doesn't pay for a few pages.
constexpr std::uint32_t mostPagesWithoutThread = 8;
// The data of some 20 pages of texts, or of one with pictures.
constexpr std::size_t mostBytesWaiting = 512 << 10;

}  // namespace

PageThread::~PageThread() {
    end(true);
}

bool PageThread::hasThread() {
    if (thread_.joinable()) return true;
    if (pagesWithoutThread_ < mostPagesWithoutThread) {
        ++pagesWithoutThread_;
        return false;
    }
    try {
        thread_ = std::thread(&PageThread::serve, this);
        return true;
    } catch (const std::system_error&) {
        // Without a thread the export only takes longer.
        return false;
    }
}

void PageThread::process(std::uint32_t number, bool isLast, std::span<const BYTE> data, Output& out) {
    if (!hasThread()) {
        work_(number, isLast, data);
        out << bytes_.take();
        return;
    }
    Page page{number, isLast, KeptVector<BYTE>(data.size())};
    std::copy_n(data.data(), data.size(), page.data.data());
    std::string ready;
    {
        std::unique_lock guard(lock_);
        changed_.wait(guard, [this] { return failure_ || waitingBytes_ < mostBytesWaiting; });
        if (failure_) std::rethrow_exception(failure_);
        waiting_.push_back(std::move(page));
        waitingBytes_ += data.size();
        ready.swap(ready_);
    }
    changed_.notify_all();
    out << ready;
}

void PageThread::finish(Output& out) {
    end(false);
    if (failure_) std::rethrow_exception(failure_);
    out << std::exchange(ready_, {}) << bytes_.take();
}

void PageThread::end(bool dropsPages) {
    if (!thread_.joinable()) return;
    {
        const std::lock_guard guard(lock_);
        if (dropsPages) waiting_.clear();
        isEnding_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

void PageThread::serve() {
    try {
        while (true) {
            std::unique_lock guard(lock_);
            changed_.wait(guard, [this] { return isEnding_ || !waiting_.empty(); });
            if (waiting_.empty()) return;
            const Page page = std::move(waiting_.front());
            waiting_.pop_front();
            waitingBytes_ -= page.data.size();
            guard.unlock();
            changed_.notify_all();
            work_(page.number, page.isLast, page.data);
            guard.lock();
            ready_ += bytes_.take();
        }
    } catch (...) {
        const std::lock_guard guard(lock_);
        failure_ = std::current_exception();
    }
    changed_.notify_all();
}

}  // namespace varnock::kit
