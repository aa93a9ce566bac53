// Long reports have their pages taken on a thread of the module's own, while the system makes the next ones.
#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>

#include "kit/format_job.h"
#include "kit/output.h"
#include "kit/page_content.h"

namespace varnock::kit {

class PageThread {
public:
    // Writes one page into `bytes`. What else it uses must outlive this object, and be left alone until
    // `finish`.
    using Work = std::function<void(const ExportedPage& page, const PageContent& content)>;

    explicit PageThread(Work work, bool withEmptyCells = false)
        : work_(std::move(work)), withEmptyCells_(withEmptyCells) {}
    // What still waits is dropped.
    ~PageThread();
    PageThread(const PageThread&) = delete;
    PageThread& operator=(const PageThread&) = delete;

    Output& bytes() noexcept { return bytes_; }
    // Both hand on what is ready, in the order of the pages, and throw what the work has thrown.
    void process(ExportedPage page, Output& out);
    void finish(Output& out);

private:
    bool hasThread();
    void work(const ExportedPage& page);
    void serve();
    void end(bool dropsPages);

    const Work work_;
    const bool withEmptyCells_;
    Output bytes_;  // the thread's, while there is one
    std::uint32_t pagesWithoutThread_ = 0;

    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<ExportedPage> waiting_;
    std::size_t waitingBytes_ = 0;
    std::string ready_;
    std::exception_ptr failure_;
    bool isEnding_ = false;
    std::thread thread_;
};

}  // namespace varnock::kit
