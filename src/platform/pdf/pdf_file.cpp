#include "platform/pdf/pdf_file.h"

#include <libdeflate.h>

#include <algorithm>
#include <cassert>
#include <cinttypes>
#include <cstdio>

#include "platform/threads/thread_memory.h"

namespace varnock::pdf {

namespace {

constexpr std::size_t bytesWithoutThread = 256 << 10;
// The thread starts packing when this much data is queued. At four times as much, drawing waits for the
// thread.
constexpr std::size_t bytesInBatch = 256 << 10;
constexpr std::size_t bytesInWrite = 64 << 10;
// The largest position in a file, because the table of objects has ten digits for it.
constexpr std::uint64_t lastPlace = 9'999'999'999;

}  // namespace

// A compressor. Each thread reuses one for each kind of data, because creating one takes as long as packing a
// page.
class File::Packer {
public:
    using OfThread = std::unique_ptr<Packer>[2];

    static OfThread& ofThread() {
        thread_local OfThread packers;
        return packers;
    }
    static Packer& forThread(Packing packing) {
        constexpr int fastLevel = 1;
        constexpr int tightLevel = 6;
        const bool fast = packing == Packing::fast;
        std::unique_ptr<Packer>& packer = ofThread()[fast];
        if (!packer) packer.reset(new Packer(fast ? fastLevel : tightLevel));
        return *packer;
    }
    ~Packer() { libdeflate_free_compressor(compressor_); }
    Packer(const Packer&) = delete;
    Packer& operator=(const Packer&) = delete;

    // Returns the packed data, which is stored in `room`.
    std::string_view pack(std::string_view data, KeptVector<char>& room) {
        room.resize(std::max(room.size(), libdeflate_zlib_compress_bound(compressor_, data.size())));
        const std::size_t size =
            libdeflate_zlib_compress(compressor_, data.data(), data.size(), room.data(), room.size());
        if (size == 0) throw std::bad_alloc();
        return {room.data(), size};
    }

private:
    explicit Packer(int level) : compressor_(libdeflate_alloc_compressor(level)) {
        if (!compressor_) throw std::bad_alloc();
    }

    libdeflate_compressor* compressor_;
};

File::File(const ReplacementFile& output) : output_(output) {
    // The second line has bytes that aren't ASCII, which tells programs that the file is not text.
    unwritten_ << "%PDF-1.6\n%\xE2\xE3\xCF\xD3\n";
}

File::~File() {
    failed_ = true;  // makes the thread skip the objects that are still queued
    endThread();
}

void File::submit(Object object) {
    const std::size_t size = object.text.size() + object.data.size();
    const std::size_t before = std::exchange(submitted_, submitted_ + size);
    if (before < bytesWithoutThread && submitted_ >= bytesWithoutThread) {
        try {
            thread_ = std::thread(&File::serveQueue, this);
        } catch (const std::system_error&) {
            // Continues without a thread, which only takes longer.
        }
    }
    if (!thread_.joinable()) return write(object);
    std::unique_lock guard(lock_);
    changed_.wait(guard, [this] { return queuedBytes_ < 4 * bytesInBatch; });
    queue_.push_back(std::move(object));
    queuedBytes_ += size;
    if (queuedBytes_ >= bytesInBatch) changed_.notify_all();
}

void File::serveQueue() {
    reserveThreadMemory();
    // Registers the destructors of the thread's packers at its start, because the system ends the process if
    // there is no memory for that later.
    Packer::ofThread();
    std::vector<Object> batch;
    for (bool last = false; !last; batch.clear()) {
        {
            std::unique_lock guard(lock_);
            changed_.wait(guard, [this] { return ending_ || queuedBytes_ >= bytesInBatch; });
            batch.swap(queue_);
            queuedBytes_ = 0;
            last = ending_;
        }
        changed_.notify_all();
        for (const Object& object : batch) write(object);
    }
}

void File::endThread() {
    if (!thread_.joinable()) return;
    {
        const std::lock_guard guard(lock_);
        ending_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

void File::write(const Object& object) noexcept {
    if (failed_) return;
    try {
        const auto number = static_cast<std::uint32_t>(object.number);
        if (places_.size() < number) places_.resize(number);
        places_[number - 1] = written_ + unwritten_.size();
        unwritten_ << number << "0 obj\n";
        if (object.packing == Packing::none) {
            unwritten_ << object.text.view();
        } else {
            const bool isJpeg = object.packing == Packing::jpeg;
            const std::string_view packed =
                isJpeg ? object.data.view()
                       : Packer::forThread(object.packing).pack(object.data.view(), packingRoom_);
            unwritten_ << "<<" << object.text.view() << "/Filter" << (isJpeg ? "/DCTDecode" : "/FlateDecode")
                       << "/Length " << packed.size() << ">>stream\n"
                       << packed << "\nendstream";
        }
        unwritten_ << "\nendobj\n";
        if (unwritten_.size() >= bytesInWrite) flush();
    } catch (const std::bad_alloc&) {
        failed_ = true;
    }
}

void File::flush() {
    if (!failed_ && output_.write(unwritten_.view().data(), unwritten_.size()) != 0) failed_ = true;
    written_ += unwritten_.size();
    unwritten_.clear();
}

bool File::finish(Reference catalogue, Reference information) {
    endThread();
    const std::uint64_t table = written_ + unwritten_.size();
    if (failed_ || table > lastPlace) return false;
    assert(places_.size() == objectCount_ && std::ranges::count(places_, 0U) == 0);
    unwritten_ << "xref\n0 " << places_.size() + 1 << "\n0000000000 65535 f \n";
    for (const std::uint64_t offset : places_) {
        char line[32];
        std::snprintf(line, sizeof line, "%010" PRIu64 " 00000 n \n", offset);
        unwritten_ << line;
        if (unwritten_.size() >= bytesInWrite) flush();
    }
    unwritten_ << "trailer\n<</Size " << places_.size() + 1 << "/Root " << catalogue << "/Info "
               << information << ">>\nstartxref\n"
               << std::to_string(table) << "\n%%EOF\n";
    flush();
    return !failed_;
}

}  // namespace varnock::pdf
