#include "database/legacy/chunk_list.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/records/chunk_file.h"
#include "platform/base/byte_fields.h"
#include "platform/text/code_page.h"

namespace varnock {

std::span<const BYTE> LegacyChunk::part(std::size_t at, std::size_t most) const noexcept {
    const std::span<const BYTE> rest = std::span(bytes).subspan(std::min(at, bytes.size()));
    return rest.first(std::min(most, rest.size()));
}

WORD LegacyChunk::word(std::size_t at) const noexcept {
    return FieldReader(part(at, sizeof(WORD))).value<WORD>();
}

DWORD LegacyChunk::dword(std::size_t at) const noexcept {
    return FieldReader(part(at, sizeof(DWORD))).value<DWORD>();
}

CString LegacyChunk::text(std::size_t at, std::size_t most) const {
    const std::span<const BYTE> narrow = part(at, most);
    return toWideString(std::string(narrow.begin(), std::ranges::find(narrow, 0)));
}

ChunkList::ChunkList(CZChunkFile& file) {
    const CZErrorInfoPtr before = getCurrentError();
    WORD tag = 0, length = 0;
    for (CZChunkFile::Data data; !file.readChunk(tag, length, data);)
        chunks_.push_back({tag, {data.get(), data.get() + length}});
    setCurrentError(before).ignore();
}

ChunkList::ChunkList(std::span<const BYTE> bytes) {
    for (FieldReader in(bytes);;) {
        const WORD tag = in.value<WORD>();
        const std::span<const BYTE> data = in.bytes(in.value<WORD>());
        if (!in.ok() || tag == 0) break;
        chunks_.push_back({tag, {data.begin(), data.end()}});
    }
}

const LegacyChunk& ChunkList::next() {
    if (position >= chunks_.size()) throw MissingChunk();
    return chunks_[position++];
}

const LegacyChunk& ChunkList::expect(WORD tag) {
    if (nextTag() != tag) throw MissingChunk();
    return next();
}

CString ChunkList::optionalText(WORD tag) {
    const LegacyChunk* chunk = nextIf(tag);
    return chunk ? chunk->text() : CString();
}

const LegacyChunk& ChunkList::seek(WORD tag, std::size_t leastSize) {
    for (;;) {
        if (const LegacyChunk& chunk = next(); chunk.tag == tag && chunk.bytes.size() >= leastSize)
            return chunk;
    }
}

bool ChunkList::moveTo(WORD tag) {
    const auto found = std::ranges::find(chunks_.begin() + static_cast<std::ptrdiff_t>(position),
                                         chunks_.end(), tag, &LegacyChunk::tag);
    if (found != chunks_.end()) position = static_cast<std::size_t>(found - chunks_.begin());
    return found != chunks_.end();
}

}  // namespace varnock
