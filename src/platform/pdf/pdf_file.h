// The numbered objects of a PDF file, written as they come; only their places are kept.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/files/replacement_file.h"
#include "platform/pdf/pdf_syntax.h"

namespace varnock::pdf {

// Packing takes longer than drawing, so in all but short files a thread of its own packs and writes.
class File {
public:
    enum class Packing { none, fast, tight, jpeg };  // the last is done already

    explicit File(const ReplacementFile& output);
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    // Every number must get its object before the end.
    Reference reserve() { return Reference{++objectCount_}; }
    void put(Reference number, Syntax object) { submit({number, std::move(object), {}, Packing::none}); }
    // `entries` are those of the stream's dictionary but for length and filter.
    void putStream(Reference number, Syntax entries, Syntax data, Packing packing) {
        submit({number, std::move(entries), std::move(data), packing});
    }

    // A failed write may show only some objects later, at the latest in `finish`.
    bool hasFailed() const noexcept { return failed_; }
    bool finish(Reference catalogue, Reference information);

private:
    struct Object {
        Reference number;
        Syntax text;
        Syntax data;
        Packing packing;  // none: it is no stream
    };
    class Packer;

    void submit(Object object);
    void serveQueue();
    void endThread();
    void write(const Object& object) noexcept;
    void flush();

    std::uint32_t objectCount_ = 0;
    std::size_t submitted_ = 0;  // bytes
    std::atomic<bool> failed_{false};

    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<Object> queue_;
    std::size_t queuedBytes_ = 0;
    bool ending_ = false;
    std::thread thread_;

    // Used only by the thread, while there is one.
    const ReplacementFile& output_;
    KeptVector<char> packingRoom_;
    Syntax unwritten_;
    std::uint64_t written_ = 0;
    std::vector<std::uint64_t> places_;
};

}  // namespace varnock::pdf
