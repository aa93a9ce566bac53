// The flat chunks of old report files: a tag, a length and the data, one after another.
#pragma once

#include "foundation/buffers/counted_buffer.h"
#include "foundation/files/file_base.h"

namespace varnock {

class IStorage;

// What fails leaves the file before the chunk, so that it can be read again. The end of the chunks is
// endOfFile, anything that is no chunk invalidRecord.
class CZChunkFile : public CObject {
public:
    using Origin = CZFileBase::Origin;
    using Data = std::unique_ptr<BYTE[]>;

    static constexpr WORD largestChunk = 65520;

    virtual ErrorNumber close() { return errors::none; }
    // `data` is empty for a chunk without data.
    virtual ErrorNumber readChunkToBuffer(WORD& tag, WORD& length, CountedBuffer& data);
    virtual ErrorNumber readChunk(WORD& tag, WORD& length, Data& data);
    // Fewer bytes than asked are endOfFile.
    virtual ErrorNumber readBytes(DWORD count, DWORD& done, void* buffer) = 0;
    virtual ErrorNumber writeChunk(WORD tag, WORD length, const void* data);
    virtual ErrorNumber writeChunkFromBuffer(WORD tag, WORD length, const CountedBuffer& data);
    // Passes chunks until the next one has the tag.
    virtual ErrorNumber findChunk(WORD tag);
    virtual ErrorNumber seek(Origin origin, LONG offset, DWORD& position) = 0;
    virtual ErrorNumber peekChunkHeader(WORD& tag, WORD& length);
    virtual ErrorNumber skipChunk();
    virtual ErrorNumber writeBytes(DWORD count, const void* buffer) = 0;

protected:
    static constexpr DWORD headerSize = 4;
    // False for what can't begin a chunk.
    static bool readHeader(const BYTE* header, WORD& tag, WORD& length) noexcept;

private:
    template <class Allocate>
    ErrorNumber readNext(WORD& tag, WORD& length, Allocate&& allocate);
};

using ChunkFilePtr = std::unique_ptr<CZChunkFile>;

// A stream of a compound file, for reading.
ErrorNumber openChunkFile(IStorage& storage, TextView streamName, ChunkFilePtr& out);
// A file by itself.
ErrorNumber createChunkFile(TextView fileName, DWORD openMode, ChunkFilePtr& out);
// Reads chunks that were the data of another chunk; writing fails.
ErrorNumber makeMemoryChunkReader(CountedBuffer buffer, ChunkFilePtr& out);

// The next chunk into fixed memory. It must have the tag and at least `size` bytes, which are copied.
ErrorNumber readChunkInto(CZChunkFile& file, WORD tag, void* destination, WORD size);
// Copies at most `size` bytes; `size` becomes the chunk's length.
ErrorNumber readChunkIntoSized(CZChunkFile& file, WORD tag, void* destination, WORD& size);
// False, without an error, when the next chunk is another one or too long.
bool readChunkIfFits(CZChunkFile& file, WORD tag, void* destination, WORD capacity, WORD& length);

}  // namespace varnock
