/*
 * Shows the expanded bytes of a section as a file for reading. `position_` counts expanded bytes,
 * while `fileOffset_` is a place among the compressed ones in the underlying file. Seeking forward
 * expands and drops bytes; seeking backward first calls `start`, which resets both positions
 * together with the expander, because its state fits only one place in the section.
 */
#include "foundation/buffers/section_file.h"

#include <algorithm>

#include "foundation/buffers/decode_buffer.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

// A source of unknown length is refused too, because `unknownPosition` is above the limit.
ErrorNumber CZZFileBufferCompressor::compress(CZFileBase& source, CZFileBase& destination,
                                              const SectionCipher* cipher, std::uint32_t& compressedLength) {
    // Refuses a longer section, because it couldn't be read again.
    if (source.getLength() > maxSectionLength) return setError(errors::memoryFull);
    std::uint32_t position;
    if (ErrorNumber error = destination.seekToEnd(position)) return error;
    return CZDecodeBuffer().compressedStreamWrite(&source, 0, source.getLength(), destination,
                                                  compressedLength, false, cipher);
}

CZZFileBufferCompressor::CZZFileBufferCompressor(CZFileBase& file, std::uint32_t sectionOffset,
                                                 const SectionCipher* cipher)
    : file_(file), sectionOffset_(sectionOffset) {
    // Keeps a copy, because each restart needs the key and the initial vector again.
    if (cipher) cipher_ = *cipher;
    start();
}

void CZZFileBufferCompressor::start() {
    fileOffset_ = sectionOffset_;
    position_ = 0;
    // The function captures `this`, so the object must stay at its address while the expander
    // exists.
    expander_.emplace(cipher_ ? &*cipher_ : nullptr, [this](std::span<BYTE> buffer, std::uint32_t& done) {
        // Seeks for each piece, since other users of the file may have moved it.
        if (ErrorNumber error = file_.seekTo(fileOffset_)) return error;
        const ErrorNumber error = file_.read(buffer.data(), static_cast<std::uint32_t>(buffer.size()), done);
        fileOffset_ += done;
        // The expander expects the end as a count of 0 without an error.
        return error == errors::endOfFile ? errors::none : error;
    });
}

ErrorNumber CZZFileBufferCompressor::read(void* buffer, std::uint32_t count, std::uint32_t& done) {
    const ErrorNumber error = expander_->read({static_cast<BYTE*>(buffer), count}, done);
    position_ += done;
    if (position_ > maxSectionLength) return setError(errors::invalidRecord);
    // A short read succeeds; endOfFile comes only when bytes were wanted and none were left.
    return error || done || !count ? error : setError(errors::endOfFile);
}

ErrorNumber CZZFileBufferCompressor::seek(std::int64_t offset, Origin origin, std::uint32_t& position) {
    if (origin == Origin::end) return errors::notImplemented;
    const std::int64_t target = origin == Origin::current ? position_ + offset : offset;
    if (target < 0 || target >= unknownPosition) return setError(errors::badSeek);
    // From 20000, a seek to 5000 restarts and expands 5000 bytes again. A seek to 30000 goes on
    // with 8192 and then 1808 bytes.
    if (target < position_) start();
    while (position_ < target) {
        BYTE passed[8192];
        std::uint32_t done = 0;
        const auto part =
            static_cast<std::uint32_t>(std::min<std::int64_t>(sizeof passed, target - position_));
        // Also ends the loop for a target past the section's end, where `read` returns endOfFile.
        if (ErrorNumber error = read(passed, part, done)) return error;
    }
    position = position_;
    return errors::none;
}

}  // namespace varnock
