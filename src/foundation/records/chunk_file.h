// The flat chunks of old report files: a tag, a length and the data, one after another.
#pragma once

#include "foundation/buffers/counted_buffer.h"
#include "foundation/files/file_base.h"

namespace varnock {

class IStorage;

// A file of chunks. If a chunk can't be read, the position stays before it, so that another attempt is
// possible. The error is endOfFile after the last chunk, and invalidRecord if the next bytes aren't a chunk.
class CZChunkFile : public CObject {
public:
    using Origin = CZFileBase::Origin;
    using Data = std::unique_ptr<BYTE[]>;

    static constexpr WORD maxChunkSize = 65520;

    virtual ErrorNumber close() { return errors::none; }
    // `data` is empty for a chunk without data.
    virtual ErrorNumber readChunkToBuffer(WORD& tag, WORD& length, CountedBuffer& data);
    virtual ErrorNumber readChunk(WORD& tag, WORD& length, Data& data);
    // Returns endOfFile if there are fewer bytes than requested.
    virtual ErrorNumber readBytes(DWORD count, DWORD& done, void* buffer) = 0;
    virtual ErrorNumber writeChunk(WORD tag, WORD length, const void* data);
    virtual ErrorNumber writeChunkFromBuffer(WORD tag, WORD length, const CountedBuffer& data);
    // Skips chunks until the next one has the tag.
    virtual ErrorNumber findChunk(WORD tag);
    virtual ErrorNumber seek(Origin origin, LONG offset, DWORD& position) = 0;
    virtual ErrorNumber peekChunkHeader(WORD& tag, WORD& length);
    virtual ErrorNumber skipChunk();
    virtual ErrorNumber writeBytes(DWORD count, const void* buffer) = 0;

protected:
    static constexpr DWORD headerSize = 4;
    // Returns false if a chunk can't begin like this.
    static bool readHeader(const BYTE* header, WORD& tag, WORD& length) noexcept;

private:
    template <class Allocate>
    ErrorNumber readNext(WORD& tag, WORD& length, Allocate&& allocate);
};

using ChunkFilePtr = std::unique_ptr<CZChunkFile>;

// Opens a stream of a compound file for reading.
ErrorNumber openChunkFile(IStorage& storage, TextView streamName, ChunkFilePtr& out);
// Opens a file on disk that consists of chunks. `openMode` has the flags of `CFile`.
ErrorNumber createChunkFile(TextView fileName, DWORD openMode, ChunkFilePtr& out);
// Reads chunks that were the data of another chunk; writing fails.
ErrorNumber makeMemoryChunkReader(CountedBuffer buffer, ChunkFilePtr& out);

// Copies `size` bytes of the next chunk, which must have the tag and at least this length.
ErrorNumber readChunkInto(CZChunkFile& file, WORD tag, void* destination, WORD size);
// Copies at most `size` bytes of the next chunk, and sets `size` to its length.
ErrorNumber readChunkIntoSized(CZChunkFile& file, WORD tag, void* destination, WORD& size);
// Copies the next chunk if it has the tag and fits. Otherwise returns false, without an error.
bool readChunkIfFits(CZChunkFile& file, WORD tag, void* destination, WORD capacity, WORD& length);

}  // namespace varnock
