// The chunks of an older database description or query file, in memory. Never reads beyond the end of a
// chunk.
#pragma once

#include <span>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class CZChunkFile;

// Thrown if a required chunk is missing, and caught inside this folder.
struct MissingChunk {};

struct LegacyChunk {
    // This and the next two functions return 0 or nothing beyond the end of the chunk.
    WORD word(std::size_t at) const noexcept;
    DWORD dword(std::size_t at) const noexcept;
    std::span<const BYTE> part(std::size_t at, std::size_t most) const noexcept;
    // Returns a text with one byte per character, up to its first zero.
    CString text(std::size_t at = 0, std::size_t most = 0xFFFF) const;

    WORD tag = 0;
    std::vector<BYTE> bytes;
};

class ChunkList {
public:
    // Reads the chunks of a file or of bytes, up to the first data that isn't a chunk.
    explicit ChunkList(CZChunkFile& file);
    explicit ChunkList(std::span<const BYTE> bytes);

    // Returns 0 at the end.
    WORD nextTag() const noexcept { return position < chunks_.size() ? chunks_[position].tag : 0; }
    // Return the next chunk. If it doesn't have the given tag, `expect` throws `MissingChunk`, and `nextIf`
    // returns null.
    const LegacyChunk& next();
    const LegacyChunk& expect(WORD tag);
    const LegacyChunk* nextIf(WORD tag) { return nextTag() == tag ? &next() : nullptr; }
    // Returns an empty text if the next chunk has another tag.
    CString optionalText(WORD tag);
    // Returns the next chunk with the tag and at least this size. Throws if there is none.
    const LegacyChunk& seek(WORD tag, std::size_t leastSize = 0);
    // Moves to the next chunk with the tag. If there is none, returns false and doesn't move.
    bool moveTo(WORD tag);

    std::size_t position = 0;

private:
    std::vector<LegacyChunk> chunks_;
};

}  // namespace varnock
