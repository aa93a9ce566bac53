#include "foundation/records/imploded_chunks.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>

#include "foundation/buffers/compression_module.h"
#include "foundation/dates/stopwatch.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

constexpr std::size_t bufferSize = CZChunkFile::maxChunkSize;
constexpr DWORD reportInterval = 500;

std::atomic<DWORD> bytesRead;

// Decompresses one chunk at a time with the compression module. `Output` has `bool write(const char* bytes,
// std::size_t count)`.
template <class Output>
class Exploder {
public:
    explicit Exploder(Output& output) : output_(output) {}

    std::span<BYTE> input() noexcept { return {input_.get(), bufferSize}; }
    bool explode(std::size_t length) {
        left_ = input().first(length);
        return callExplode(read, write, work_.get(), this) == compressionDone;
    }

private:
    static unsigned read(char* buffer, unsigned* size, void* parameter) {
        std::span<BYTE>& left = static_cast<Exploder*>(parameter)->left_;
        const std::size_t count = std::min<std::size_t>(*size, left.size());
        std::memcpy(buffer, left.data(), count);
        left = left.subspan(count);
        return static_cast<unsigned>(count);
    }
    static unsigned write(char* buffer, unsigned* size, void* parameter) {
        return static_cast<Exploder*>(parameter)->output_.write(buffer, *size) ? *size : 0;
    }

    Output& output_;
    std::unique_ptr<BYTE[]> input_ = std::make_unique<BYTE[]>(bufferSize);
    std::unique_ptr<char[]> work_ = std::make_unique<char[]>(explodeWorkSize);
    std::span<BYTE> left_;
};

class FileOutput {
public:
    explicit FileOutput(CZFileBase& file) : file_(file) {}

    bool write(const char* bytes, std::size_t count) {
        if (used_ + count > bufferSize && !flush()) return false;
        if (count > bufferSize) return writeThrough(bytes, count);
        std::memcpy(buffer_.get() + used_, bytes, count);
        used_ += count;
        return true;
    }
    bool flush() { return writeThrough(buffer_.get(), std::exchange(used_, 0)); }

private:
    // Catches exceptions, which must not pass through the compression module.
    bool writeThrough(const char* bytes, std::size_t count) {
        return count == 0 || !guarded([&] { return file_.write(bytes, static_cast<std::uint32_t>(count)); });
    }

    CZFileBase& file_;
    std::unique_ptr<char[]> buffer_ = std::make_unique<char[]>(bufferSize);
    std::size_t used_ = 0;
};

class MemoryOutput {
public:
    explicit MemoryOutput(std::span<BYTE> room) : room_(room) {}

    bool write(const char* bytes, std::size_t count) {
        if (count > room_.size() - used_) return false;
        std::memcpy(room_.data() + used_, bytes, count);
        used_ += count;
        return true;
    }
    std::size_t used() const noexcept { return used_; }

private:
    std::span<BYTE> room_;
    std::size_t used_ = 0;
};

enum class Next { chunk, end, damaged };

Next lookAhead(CZChunkFile& file, WORD wanted) {
    WORD tag = 0;
    WORD length = 0;
    const ErrorNumber error = file.peekChunkHeader(tag, length);
    if (error) return error == errors::endOfFile ? Next::end : Next::damaged;
    return tag == wanted ? Next::chunk : Next::end;
}

}  // namespace

bool readImplodedChunk(CZChunkFile& file, WORD tag, std::span<BYTE> buffer, WORD& length) {
    const std::size_t capacity = std::min<std::size_t>(buffer.size(), std::numeric_limits<WORD>::max());
    return readChunkIfFits(file, tag, buffer.data(), static_cast<WORD>(capacity), length);
}

bool decompressImplodedData(CZChunkFile& file, WORD tag, CZFileBase& output, CZStatusSink* sink,
                            DWORD progressScale, bool resetTotal) {
    if (!loadCompressionLibrary()) return false;
    if (resetTotal) bytesRead = 0;
    FileOutput buffered(output);
    Exploder exploder(buffered);
    CZStopwatch sinceReport;
    for (bool isFirst = true;; isFirst = false) {
        const Next next = lookAhead(file, tag);
        if (next == Next::end) return !isFirst;
        WORD length = 0;
        if (next == Next::damaged || !readImplodedChunk(file, tag, exploder.input(), length)) return false;
        const DWORD total = bytesRead += length;
        if (sink && sinceReport.elapsedMilliseconds() >= reportInterval) {
            sinceReport.start();
            sink->reportScaledProgress(total, 0, progressScale, 0);
        }
        if (length == 0) return true;
        const bool isSound = exploder.explode(length);
        if (!buffered.flush() || !isSound) return false;
    }
}

bool decompressImplodedChunk(CZChunkFile& file, WORD tag, std::span<BYTE> output, WORD& length) {
    length = 0;
    if (!loadCompressionLibrary()) return false;
    MemoryOutput room(output.first(std::min<std::size_t>(output.size(), std::numeric_limits<WORD>::max())));
    Exploder exploder(room);
    WORD compressed = 0;
    if (!readImplodedChunk(file, tag, exploder.input(), compressed) || !exploder.explode(compressed))
        return false;
    length = static_cast<WORD>(room.used());
    return true;
}

}  // namespace varnock
