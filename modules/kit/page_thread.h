// A thread that writes the pages of a long report while the system makes the next ones.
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
    // Writes one page into `bytes`. Everything else that it uses must outlive this object, and nobody else
    // may use it until `finish`.
    using Work = std::function<void(const ExportedPage& page, const PageContent& content)>;

    explicit PageThread(Work work, bool withEmptyCells = false)
        : work_(std::move(work)), withEmptyCells_(withEmptyCells) {}
    // Drops the pages that are still waiting.
    ~PageThread();
    PageThread(const PageThread&) = delete;
    PageThread& operator=(const PageThread&) = delete;

    Output& bytes() noexcept { return bytes_; }
    // `process` and `finish` write finished pages to `out`, in page order, and rethrow exceptions of the
    // work.
    void process(ExportedPage page, Output& out);
    void finish(Output& out);

private:
    bool hasThread();
    void work(const ExportedPage& page);
    void serve();
    void end(bool dropsPages);

    const Work work_;
    const bool withEmptyCells_;
    Output bytes_;  // used only by the thread while there is one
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
