#include "platform/pdf/pdf_file.h"

#include <zlib.h>

#include <cinttypes>
#include <cstdio>

namespace varnock::pdf {

namespace {

constexpr std::size_t bytesWithoutThread = 256 << 10;
// The thread is woken for so much work, and the drawing waits for it at four times as much.
constexpr std::size_t bytesInBatch = 256 << 10;
constexpr std::size_t bytesInWrite = 64 << 10;
// The table of objects has ten digits for a place.
constexpr std::uint64_t lastPlace = 9'999'999'999;

}  // namespace

class File::Packer {
public:
    explicit Packer(int level) {
        if (deflateInit(&stream_, level) != Z_OK) throw std::bad_alloc();
    }
    ~Packer() { deflateEnd(&stream_); }
    Packer(const Packer&) = delete;
    Packer& operator=(const Packer&) = delete;

    // Lasts until the next call.
    std::string_view pack(std::string_view data) {
        deflateReset(&stream_);
        packed_.resize(std::max<std::size_t>(packed_.size(), deflateBound(&stream_, data.size())));
        if (packed_.size() > std::numeric_limits<uInt>::max()) throw std::bad_alloc();
        stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
        stream_.avail_in = static_cast<uInt>(data.size());
        stream_.next_out = reinterpret_cast<Bytef*>(packed_.data());
        stream_.avail_out = static_cast<uInt>(packed_.size());
        if (deflate(&stream_, Z_FINISH) != Z_STREAM_END) throw std::bad_alloc();
        return {packed_.data(), stream_.total_out};
    }

private:
    z_stream stream_{};
    std::vector<char> packed_;
};

File::File(const ReplacementFile& output) : output_(output) {
    // The second line tells programs that the file is no text.
    unwritten_ << "%PDF-1.6\n%\xE2\xE3\xCF\xD3\n";
}

File::~File() {
    failed_ = true;  // what still waits is of no use
    endThread();
}

void File::submit(Object object) {
    const std::size_t size = object.text.size() + object.data.size();
    const std::size_t before = std::exchange(submitted_, submitted_ + size);
    if (before < bytesWithoutThread && submitted_ >= bytesWithoutThread) {
        try {
            thread_ = std::thread(&File::serveQueue, this);
        } catch (const std::system_error&) {
            // It takes longer without.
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
    std::deque<Object> batch;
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
            const bool fast = object.packing == Packing::fast;
            std::unique_ptr<Packer>& packer = fast ? fastPacker_ : tightPacker_;
            if (!packer) packer = std::make_unique<Packer>(fast ? Z_BEST_SPEED : Z_DEFAULT_COMPRESSION);
            const std::string_view packed = packer->pack(object.data.view());
            unwritten_ << "<<" << object.text.view() << "/Filter/FlateDecode/Length " << packed.size()
                       << ">>stream\n"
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
    unwritten_ << "xref\n0 " << places_.size() + 1 << "\n0000000000 65535 f \n";
    for (const std::uint64_t place : places_) {
        char line[32];
        std::snprintf(line, sizeof line, "%010" PRIu64 " 00000 n \n", place);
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
