// zlib, piece by piece.
#pragma once

#include <zlib.h>

#include <memory>
#include <span>

#include "platform/base/types.h"

namespace varnock {

enum class ZlibResult : int { goOn = 0, ended = 1, failed = 2, noMemory = 3 };

// Ends and frees the stream when it goes.
using ZlibStream = std::unique_ptr<z_stream, void (*)(z_stream*)>;

// The level of everything that the system compresses.
inline constexpr int compressionLevel = 3;

// Both leave the stream empty on failure.
ZlibResult zlibOpenDeflate(ZlibStream& stream, int level = compressionLevel);
ZlibResult zlibOpenInflate(ZlibStream& stream);

// Take input and fill output as far as both last; the spans become what is left of them. Once `finish` is
// set, the input is the last one.
ZlibResult zlibDeflateChunk(z_stream& stream, bool finish, std::span<const BYTE>& input,
                            std::span<BYTE>& output);
ZlibResult zlibInflateChunk(z_stream& stream, std::span<const BYTE>& input, std::span<BYTE>& output);

}  // namespace varnock
