/*
 * Pulls pieces from the source function, decrypts them in place and inflates them into the
 * caller's memory. The cipher, the zlib stream and the unused rest of the piece carry over from
 * one `read` to the next, so the source has to deliver the pieces in order.
 */
#include "foundation/buffers/section_expander.h"

#include "foundation/buffers/file_buffer.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

SectionExpander::SectionExpander(const SectionCipher* cipher, Source source)
    : source_(std::move(source)), piece_(CZFileBuffer::defaultCapacity) {
    if (cipher) cipher_.emplace(*cipher);
}

ErrorNumber SectionExpander::read(std::span<BYTE> output, std::uint32_t& done) {
    const std::size_t wanted = output.size();
    done = 0;
    if (!zlib_ && zlibOpenInflate(zlib_) != ZlibResult::goOn) return setError(errors::memoryFull);
    while (!output.empty() && !ended_) {
        // `input_` points into `piece_`, so the piece may be overwritten only once zlib has taken
        // all of it.
        if (input_.empty()) {
            std::uint32_t count = 0;
            if (ErrorNumber error = source_(piece_, count)) return error;
            if (cipher_) (*cipher_)->decrypt(piece_.data(), count);
            input_ = std::span(piece_).first(count);
        }
        // Without input, zlib is still called, since it can hold output that didn't fit before. If
        // it then yields nothing and hasn't ended, the section is incomplete.
        const bool starved = input_.empty();
        const std::size_t left = output.size();
        const ZlibResult result = zlibInflateChunk(*zlib_, input_, output);
        ended_ = result == ZlibResult::ended;
        done = static_cast<std::uint32_t>(wanted - output.size());
        const bool stuck = starved && !ended_ && output.size() == left;
        if (result == ZlibResult::noMemory) return setError(errors::memoryFull);
        if (stuck || result == ZlibResult::failed) return setError(errors::invalidRecord);
    }
    return errors::none;
}

}  // namespace varnock
