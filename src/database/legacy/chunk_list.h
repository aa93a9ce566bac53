// The chunks of an older description or query file, in memory. Nothing is ever read from beyond a chunk.
#pragma once

#include <span>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class CZChunkFile;

// Thrown where a chunk that must be there isn't; it doesn't leave this folder.
struct MissingChunk {};

struct LegacyChunk {
    // 0 and empty beyond the end.
    WORD word(std::size_t at) const noexcept;
    DWORD dword(std::size_t at) const noexcept;
    std::span<const BYTE> part(std::size_t at, std::size_t most) const noexcept;
    // A text of single bytes, up to its first zero.
    CString text(std::size_t at = 0, std::size_t most = 0xFFFF) const;

    WORD tag = 0;
    std::vector<BYTE> bytes;
};

class ChunkList {
public:
    // From a file or from bytes, up to the first thing that is no chunk.
    explicit ChunkList(CZChunkFile& file);
    explicit ChunkList(std::span<const BYTE> bytes);

    // 0 at the end.
    WORD nextTag() const noexcept { return position < chunks_.size() ? chunks_[position].tag : 0; }
    // The next one, whatever its tag; or only one with the tag.
    const LegacyChunk& takeAny();
    const LegacyChunk& take(WORD tag);
    const LegacyChunk* takeIf(WORD tag) { return nextTag() == tag ? &takeAny() : nullptr; }
    // Empty where the next chunk is another.
    CString optionalText(WORD tag);
    // Skips chunks that have another tag or are too short. Throws when no chunk is left.
    const LegacyChunk& seek(WORD tag, std::size_t leastSize = 0);
    // Goes to the next one with the tag, or stays.
    bool moveTo(WORD tag);

    std::size_t position = 0;

private:
    std::vector<LegacyChunk> chunks_;
};

}  // namespace varnock
