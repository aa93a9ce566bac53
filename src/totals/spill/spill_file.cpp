#include "totals/spill/spill_file.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "foundation/buffers/imploder.h"
#include "foundation/files/memory_files.h"
#include "model/data/temp_streams.h"
#include "model/document/report_document.h"
#include "saved/batches/batch_codec.h"
#include "totals/spill/totaller_errors.h"

namespace varnock {

namespace {

constexpr std::size_t maxSpillInMemory = 1 << 20;
constexpr std::uint32_t maxOlderSpillSize = 1 << 30;
constexpr DWORD spillWindowSize = 1 << 14;

}  // namespace

SpillFile::~SpillFile() {
    clear();
}

void SpillFile::clear() noexcept {
    if (file_) document_->getTempStreamFactory().releaseStream(std::exchange(file_, nullptr), true);
    writtenSize_ = 0;
    tail_.clear();
    window_.clear();
}

ErrorNumber SpillFile::append(std::span<const BYTE> bytes) {
    if (bytes.size() >= std::numeric_limits<DWORD>::max() - size()) return setError(errors::diskFull);
    if (document_ && tail_.size() + bytes.size() > maxSpillInMemory) {
        if (ErrorNumber error = writeTail()) return error;
    }
    tail_.insert(tail_.end(), bytes.begin(), bytes.end());
    return errors::none;
}

ErrorNumber SpillFile::append(SpillFile& source, DWORD offset, DWORD length) {
    for (std::span<const BYTE> piece; length > 0;) {
        const DWORD count = std::min(length, spillWindowSize);
        if (ErrorNumber error = source.view(offset, count, piece)) return error;
        if (ErrorNumber error = append(piece)) return error;
        offset += count;
        length -= count;
    }
    return errors::none;
}

ErrorNumber SpillFile::writeTail() {
    if (!file_) file_ = document_->getTempStreamFactory().createStream(TempStreamFactory::Kind::file, false);
    if (!file_) return setError(totallerErrors::noSpillStream, errors::fileFailed);
    if (ErrorNumber error = file_->seekTo(writtenSize_)) return error;
    if (ErrorNumber error = file_->write(tail_.data(), static_cast<DWORD>(tail_.size()))) return error;
    writtenSize_ = size();
    tail_.clear();
    return errors::none;
}

ErrorNumber SpillFile::view(DWORD offset, DWORD length, std::span<const BYTE>& bytes) {
    if (offset > size() || length > size() - offset) return setError(errors::endOfFile);
    if (offset >= writtenSize_) {
        bytes = std::span(tail_).subspan(offset - writtenSize_, length);
        return errors::none;
    }
    if (offset < windowOffset_ || std::size_t{offset} + length > windowOffset_ + window_.size()) {
        if (offset + length > writtenSize_) {
            if (ErrorNumber error = writeTail()) return error;
        }
        const DWORD count = std::min(std::max(length, spillWindowSize), writtenSize_ - offset);
        window_.resize(count);
        DWORD done = 0;
        ErrorNumber error = file_->seekTo(offset);
        if (!error) error = file_->read(window_.data(), count, done);
        windowOffset_ = offset;
        window_.resize(done);
        if (done < count) return error ? error : setError(errors::endOfFile);
    }
    bytes = std::span(window_).subspan(offset - windowOffset_, length);
    return errors::none;
}

// --- In report files

ErrorNumber SpillFile::compressTo(CZFileBase& stream, DWORD& length, CZStatusSink* sink) {
    const std::optional<SectionCipher> cipher = document_ ? wholeStreamCipher(*document_) : std::nullopt;
    const auto source = [this](DWORD offset, std::span<BYTE> buffer) {
        std::span<const BYTE> bytes;
        const ErrorNumber error = view(offset, static_cast<DWORD>(buffer.size()), bytes);
        std::ranges::copy(bytes, buffer.begin());
        return error;
    };
    CZBatchStreamCodec codec(sink, 0);
    codec.setOverallTotal(size());
    return totallerErrors::because(
        totallerErrors::compressionFailed,
        codec.compress(size(), source, stream, length, cipher ? &*cipher : nullptr));
}

ErrorNumber SpillFile::expandFrom(CZFileBase& stream, DWORD offset, DWORD length) {
    assert(size() == 0);
    const std::optional<SectionCipher> cipher = document_ ? wholeStreamCipher(*document_) : std::nullopt;
    const auto sink = [this](std::span<const BYTE> bytes) { return append(bytes); };
    if (cipher) {
        const ErrorNumber error = CZBatchStreamCodec::expand(stream, offset, length, &*cipher, sink);
        // Expanding fails if the stream isn't enciphered, so reads it again without the cipher. Returns the
        // error if the job was cancelled or the machine failed, for instance because memory ran out.
        if (!error || ensureCurrentError(error)->isOfMachine())
            return totallerErrors::because(totallerErrors::expansionFailed, error);
    }
    clear();
    return totallerErrors::because(totallerErrors::expansionFailed,
                                   CZBatchStreamCodec::expand(stream, offset, length, nullptr, sink));
}

ErrorNumber SpillFile::explodeFrom(CZFileBase& stream, DWORD offset) {
    LengthLimited<CZMemoryFile> exploded(maxOlderSpillSize);
    if (ErrorNumber error = stream.seekTo(offset)) return setError(totallerErrors::expansionFailed, error);
    if (!CZImploder(&stream, &exploded).explode())
        return setErrorWithCause(totallerErrors::expansionFailed, getCurrentError());
    return append(exploded.detach());
}

// --- Reading fields

SpillReader::SpillReader(SpillFile& file, DWORD offset, DWORD end) : file_(file) {
    if (!check(offset <= end && end <= file.size())) return;
    position_ = offset;
    end_ = end;
}

bool SpillReader::check(bool sound) {
    if (!sound && !error_) error_ = setError(errors::invalidRecord);
    return !error_;
}

void SpillReader::skipTo(std::uint64_t position) {
    if (check(position >= position_ && position <= end_)) position_ = static_cast<DWORD>(position);
}

std::span<const BYTE> SpillReader::bytes(std::uint64_t count) {
    std::span<const BYTE> taken;
    if (!check(count <= remaining())) return {};
    error_ = file_.view(position_, static_cast<DWORD>(count), taken);
    position_ += static_cast<DWORD>(taken.size());
    return taken;
}

}  // namespace varnock
