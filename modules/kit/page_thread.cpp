#include "kit/page_thread.h"

#include <system_error>

#include "platform/threads/thread_memory.h"

namespace varnock::kit {

namespace {

// Starting a thread isn't worthwhile for a few pages.
constexpr std::uint32_t maxPagesWithoutThread = 8;
// Waking the thread takes time, so it gets the data of about ten pages of text at once, or of one with
// pictures.
constexpr std::size_t bytesInBatch = 128 << 10;
// Limits the data that waits for the thread. With the batch that is being written, this is up to half a
// megabyte.
constexpr std::size_t maxBytesWaiting = 2 * bytesInBatch;

}  // namespace

PageThread::~PageThread() {
    end(true);
}

bool PageThread::hasThread() {
    if (thread_.joinable()) return true;
    if (pagesWithoutThread_ < maxPagesWithoutThread) {
        ++pagesWithoutThread_;
        return false;
    }
    try {
        thread_ = std::thread(&PageThread::serve, this);
        return true;
    } catch (const std::system_error&) {
        // Continues without a thread, which only takes longer.
        return false;
    }
}

void PageThread::work(const ExportedPage& page) {
    const std::span<const BYTE> data = page.data ? page.data->bytes() : std::span<const BYTE>();
    work_(page, readPageData(data, withEmptyCells_));
}

void PageThread::process(ExportedPage page, Output& out) {
    if (!hasThread()) {
        work(page);
        out << bytes_.take();
        return;
    }
    std::string ready;
    {
        std::unique_lock guard(lock_);
        changed_.wait(guard, [this] { return failure_ || waitingBytes_ < maxBytesWaiting; });
        if (failure_) std::rethrow_exception(failure_);
        waitingBytes_ += page.data ? page.data->size() : 0;
        waiting_.push_back(std::move(page));
        ready.swap(ready_);
        if (waitingBytes_ >= bytesInBatch) changed_.notify_all();
    }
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
    reserveThreadMemory();
    try {
        std::deque<ExportedPage> batch;
        for (bool isLastBatch = false; !isLastBatch; batch.clear()) {
            {
                std::unique_lock guard(lock_);
                ready_ += bytes_.take();
                changed_.wait(guard, [this] { return isEnding_ || waitingBytes_ >= bytesInBatch; });
                batch.swap(waiting_);
                waitingBytes_ = 0;
                isLastBatch = isEnding_;
            }
            changed_.notify_all();
            for (const ExportedPage& page : batch) work(page);
        }
    } catch (...) {
        const std::lock_guard guard(lock_);
        failure_ = std::current_exception();
    }
    changed_.notify_all();
}

}  // namespace varnock::kit
