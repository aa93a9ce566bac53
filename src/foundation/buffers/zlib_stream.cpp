/*
 * Wraps zlib so that a stream ends itself when its owner drops it, and zlib's status codes become
 * a ZlibResult. Each chunk function runs one step and shrinks the caller's spans to what is left,
 * so callers repeat it with the same spans until it returns `ended`.
 */
#include "foundation/buffers/zlib_stream.h"

namespace varnock {

namespace {

ZlibStream noStream() {
    return {nullptr, nullptr};
}

// Leaves the stream null after a failure, so a null test tells whether it is open.
ZlibResult opened(ZlibStream& stream, int status) {
    if (status == Z_OK) return ZlibResult::goOn;
    stream = noStream();
    return status == Z_MEM_ERROR ? ZlibResult::noMemory : ZlibResult::failed;
}

template <class Step>
ZlibResult moveChunk(z_stream& stream, std::span<const BYTE>& input, std::span<BYTE>& output, Step step) {
    // zlib declares its input as non-const but doesn't write to it. The pointers are set anew for
    // each chunk, so the caller's memory may change between calls.
    stream.next_in = const_cast<BYTE*>(input.data());
    stream.avail_in = static_cast<uInt>(input.size());
    stream.next_out = output.data();
    stream.avail_out = static_cast<uInt>(output.size());
    const int status = step();
    // If 30 of 100 input bytes remain, the span becomes those last 30.
    input = input.last(stream.avail_in);
    output = output.last(stream.avail_out);
    if (status == Z_STREAM_END) return ZlibResult::ended;
    // Z_BUF_ERROR only tells that there was nothing to do.
    if (status == Z_OK || status == Z_BUF_ERROR) return ZlibResult::goOn;
    return status == Z_MEM_ERROR ? ZlibResult::noMemory : ZlibResult::failed;
}

}  // namespace

ZlibResult zlibOpenDeflate(ZlibStream& stream, int level) {
    // The zeroed structure makes zlib use its default memory functions.
    stream = ZlibStream(new z_stream{}, [](z_stream* ending) {
        deflateEnd(ending);
        delete ending;
    });
    return opened(stream, deflateInit(stream.get(), level));
}

ZlibResult zlibOpenInflate(ZlibStream& stream) {
    stream = ZlibStream(new z_stream{}, [](z_stream* ending) {
        inflateEnd(ending);
        delete ending;
    });
    return opened(stream, inflateInit(stream.get()));
}

ZlibResult zlibDeflateChunk(z_stream& stream, bool finish, std::span<const BYTE>& input,
                            std::span<BYTE>& output) {
    // With `finish`, full output still gives `goOn`; repeat the call with `finish` and new space
    // until it returns `ended`.
    return moveChunk(stream, input, output, [&] { return deflate(&stream, finish ? Z_FINISH : Z_NO_FLUSH); });
}

ZlibResult zlibInflateChunk(z_stream& stream, std::span<const BYTE>& input, std::span<BYTE>& output) {
    return moveChunk(stream, input, output, [&] { return inflate(&stream, Z_NO_FLUSH); });
}

}  // namespace varnock
