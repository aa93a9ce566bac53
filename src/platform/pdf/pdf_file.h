// The numbered objects of a PDF file. They are written one after the other, and only their positions stay in
// memory.
// Specified in ISO 32000-1.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/files/replacement_file.h"
#include "platform/pdf/pdf_syntax.h"

namespace varnock::pdf {

// A PDF file that is being written. Compression takes longer than drawing, so a separate thread compresses
// and writes the objects of all but short files.
class File {
public:
    enum class Packing { none, fast, tight, jpeg };  // JPEG data is already packed

    explicit File(const ReplacementFile& output);
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    // Returns the number for a new object, which must be written before `finish` is called.
    Reference reserve() { return Reference{++objectCount_}; }
    void put(Reference number, Syntax object) { submit({number, std::move(object), {}, Packing::none}); }
    // Writes a stream. `entries` are those of its dictionary, except for length and filter.
    void putStream(Reference number, Syntax entries, Syntax data, Packing packing) {
        submit({number, std::move(entries), std::move(data), packing});
    }

    // Whether writing has failed. This may become true only some objects later, at the latest in `finish`.
    bool hasFailed() const noexcept { return failed_; }
    bool finish(Reference catalogue, Reference information);

private:
    struct Object {
        Reference number;
        Syntax text;
        Syntax data;
        Packing packing;  // `none` for objects that aren't streams
    };
    class Packer;

    void submit(Object object);
    void serveQueue();
    void endThread();
    void write(const Object& object) noexcept;
    void flush();

    std::uint32_t objectCount_ = 0;
    std::size_t submitted_ = 0;  // size of all objects so far, in bytes
    std::atomic<bool> failed_{false};

    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Object> queue_;
    std::size_t queuedBytes_ = 0;
    bool ending_ = false;
    std::thread thread_;

    // While `thread_` runs, only that thread uses the members from here on.
    const ReplacementFile& output_;
    KeptVector<char> packingRoom_;
    Syntax unwritten_;
    std::uint64_t written_ = 0;
    std::vector<std::uint64_t> places_;
};

}  // namespace varnock::pdf
