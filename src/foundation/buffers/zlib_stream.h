// Compresses and expands data with zlib, piece by piece.
#pragma once

#include <zlib.h>

#include <memory>
#include <span>

#include "platform/base/types.h"

namespace varnock {

enum class ZlibResult : int { goOn = 0, ended = 1, failed = 2, noMemory = 3 };

// Ends and frees the zlib stream when it is deleted.
using ZlibStream = std::unique_ptr<z_stream, void (*)(z_stream*)>;

// The compression level of all sections (see `CZDecodeBuffer`).
inline constexpr int compressionLevel = 3;

// Both leave the stream empty on failure.
ZlibResult zlibOpenDeflate(ZlibStream& stream, int level = compressionLevel);
ZlibResult zlibOpenInflate(ZlibStream& stream);

// Read input and write output until one of them is used up. The spans then cover the remaining parts. Set
// `finish` when no more input follows.
ZlibResult zlibDeflateChunk(z_stream& stream, bool finish, std::span<const BYTE>& input,
                            std::span<BYTE>& output);
ZlibResult zlibInflateChunk(z_stream& stream, std::span<const BYTE>& input, std::span<BYTE>& output);

}  // namespace varnock
