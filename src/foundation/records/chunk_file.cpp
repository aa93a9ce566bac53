#include "foundation/records/chunk_file.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/files/stream_file.h"
#include "platform/base/byte_order.h"

namespace varnock {

bool CZChunkFile::readHeader(const BYTE* header, WORD& tag, WORD& length) noexcept {
    tag = loadLittle<WORD>(header);
    length = loadLittle<WORD>(header + sizeof(WORD));
    return tag != 0 && length <= maxChunkSize;
}

ErrorNumber CZChunkFile::peekChunkHeader(WORD& tag, WORD& length) {
    DWORD start;
    if (ErrorNumber error = seek(Origin::current, 0, start)) return error;
    BYTE header[headerSize];
    DWORD done = 0;
    const ErrorNumber error = readBytes(headerSize, done, header);
    DWORD position;
    const ErrorNumber back = seek(Origin::begin, static_cast<LONG>(start), position);
    if (error || back) return error ? error : back;
    return readHeader(header, tag, length) ? errors::none : setError(errors::invalidRecord);
}

template <class Allocate>
ErrorNumber CZChunkFile::readNext(WORD& tag, WORD& length, Allocate&& allocate) {
    if (ErrorNumber error = peekChunkHeader(tag, length)) return error;
    DWORD position;
    if (ErrorNumber error = seek(Origin::current, headerSize, position)) return error;
    if (length == 0) return errors::none;

    const DWORD start = position - headerSize;
    ErrorNumber error = errors::memoryFull;
    if (void* data = allocate()) {
        DWORD done = 0;
        error = readBytes(length, done, data);
        if (error == errors::endOfFile) error = setError(errors::invalidRecord);
    }
    if (error) seek(Origin::begin, static_cast<LONG>(start), position).ignore();
    return error;
}

ErrorNumber CZChunkFile::readChunk(WORD& tag, WORD& length, Data& data) {
    data.reset();
    const ErrorNumber error = readNext(tag, length, [&] {
        data.reset(new (std::nothrow) BYTE[length]);
        return data.get();
    });
    if (error) data.reset();
    return error;
}

ErrorNumber CZChunkFile::readChunkToBuffer(WORD& tag, WORD& length, CountedBuffer& data) {
    freeCountedBuffer(data);
    const ErrorNumber error =
        readNext(tag, length, [&] { return allocCountedBuffer(data, length) ? data.data() : nullptr; });
    if (error) freeCountedBuffer(data);
    return error;
}

ErrorNumber CZChunkFile::writeChunk(WORD tag, WORD length, const void* data) {
    // Refuses chunks that no reader accepts.
    if (tag == 0 || length > maxChunkSize) return setError(errors::invalidRecord);
    BYTE header[headerSize];
    storeLittle(header, tag);
    storeLittle(header + sizeof(WORD), length);
    const ErrorNumber error = writeBytes(headerSize, header);
    return error || !length ? error : writeBytes(length, data);
}

ErrorNumber CZChunkFile::writeChunkFromBuffer(WORD tag, WORD length, const CountedBuffer& data) {
    if (!data) return errors::memoryFull;
    return length <= data.size() ? writeChunk(tag, length, data.data()) : setError(errors::invalidRecord);
}

ErrorNumber CZChunkFile::findChunk(WORD tag) {
    for (;;) {
        WORD found;
        WORD length;
        if (ErrorNumber error = peekChunkHeader(found, length)) return error;
        if (found == tag) return errors::none;
        if (ErrorNumber error = skipChunk()) return error;
    }
}

ErrorNumber CZChunkFile::skipChunk() {
    WORD tag;
    WORD length;
    if (ErrorNumber error = peekChunkHeader(tag, length)) return error;
    DWORD position;
    return seek(Origin::current, static_cast<LONG>(headerSize + length), position);
}

namespace {

// Chunks in any kind of file. Derived classes only open it.
template <class File>
class FileChunks : public CZChunkFile {
public:
    ErrorNumber close() override { return file_.close(); }
    ErrorNumber readBytes(DWORD count, DWORD& done, void* buffer) override {
        const ErrorNumber error = file_.read(buffer, count, done);
        return error || done == count ? error : setError(errors::endOfFile);
    }
    ErrorNumber seek(Origin origin, LONG offset, DWORD& position) override {
        // Treats offsets from the beginning as unsigned, because positions use all 32 bits.
        const std::int64_t wide = origin == Origin::begin ? static_cast<DWORD>(offset) : offset;
        return file_.seek(wide, origin, position);
    }
    ErrorNumber writeBytes(DWORD count, const void* buffer) override { return file_.write(buffer, count); }

protected:
    File file_;
};

class CZStreamChunkFile : public FileChunks<CZOleStreamFile> {
public:
    ErrorNumber open(IStorage& storage, TextView streamName) {
        return file_.openStream(storage, streamName, stgm::read | stgm::shareExclusive);
    }
};

class CZFileChunkFile : public FileChunks<CZFile> {
public:
    ErrorNumber open(TextView fileName, DWORD mode) { return file_.open(fileName, mode); }
};

class CZMemoryChunkReader : public CZChunkFile {
public:
    explicit CZMemoryChunkReader(CountedBuffer buffer) : buffer_(std::move(buffer)) {}

    ErrorNumber readBytes(DWORD count, DWORD& done, void* buffer) override {
        done = std::min(count, size() - position_);
        if (done) std::memcpy(buffer, buffer_.data() + position_, done);
        position_ += done;
        return done == count ? errors::none : setError(errors::endOfFile);
    }
    ErrorNumber peekChunkHeader(WORD& tag, WORD& length) override {
        const DWORD left = size() - position_;
        if (!left) return setError(errors::endOfFile);
        const bool sound = left >= headerSize && readHeader(buffer_.data() + position_, tag, length) &&
                           headerSize + length <= left;
        return sound ? errors::none : setError(errors::invalidRecord);
    }
    ErrorNumber seek(Origin origin, LONG offset, DWORD& position) override {
        if (origin == Origin::end) return errors::notSupported;
        const std::int64_t target = (origin == Origin::current ? std::int64_t{position_} : 0) + offset;
        if (target < 0 || target > size()) return setError(errors::invalidRecord);
        position = position_ = static_cast<DWORD>(target);
        return errors::none;
    }
    ErrorNumber writeChunk(WORD, WORD, const void*) override { return errors::notImplemented; }
    ErrorNumber writeBytes(DWORD, const void*) override { return errors::notImplemented; }

private:
    DWORD size() const noexcept { return buffer_ ? buffer_.size() : 0; }

    CountedBuffer buffer_;
    DWORD position_ = 0;
};

template <class File, class... Place>
ErrorNumber openFile(ChunkFilePtr& out, Place&&... place) {
    auto file = std::make_unique<File>();
    const ErrorNumber error = file->open(place...);
    out = error ? nullptr : std::move(file);
    return error;
}

// Copies as much of the next chunk as fits. Returns invalidRecord if it has another tag, or a length outside
// the bounds.
ErrorNumber readNextInto(CZChunkFile& file, WORD tag, void* destination, WORD shortest, WORD longest,
                         WORD capacity, WORD& length) {
    WORD found;
    if (ErrorNumber error = file.peekChunkHeader(found, length)) return error;
    if (found != tag || length < shortest || length > longest) return errors::invalidRecord;
    CZChunkFile::Data data;
    if (ErrorNumber error = file.readChunk(found, length, data)) return error;
    if (data) std::memcpy(destination, data.get(), std::min(length, capacity));
    return errors::none;
}

}  // namespace

ErrorNumber openChunkFile(IStorage& storage, TextView streamName, ChunkFilePtr& out) {
    return openFile<CZStreamChunkFile>(out, storage, streamName);
}

ErrorNumber createChunkFile(TextView fileName, DWORD openMode, ChunkFilePtr& out) {
    return openFile<CZFileChunkFile>(out, fileName, openMode);
}

ErrorNumber makeMemoryChunkReader(CountedBuffer buffer, ChunkFilePtr& out) {
    out = std::make_unique<CZMemoryChunkReader>(std::move(buffer));
    return errors::none;
}

ErrorNumber readChunkInto(CZChunkFile& file, WORD tag, void* destination, WORD size) {
    WORD length;
    const ErrorNumber error =
        readNextInto(file, tag, destination, size, CZChunkFile::maxChunkSize, size, length);
    return error ? setError(errors::invalidRecord, error) : error;
}

ErrorNumber readChunkIntoSized(CZChunkFile& file, WORD tag, void* destination, WORD& size) {
    WORD length;
    const ErrorNumber error =
        readNextInto(file, tag, destination, 0, CZChunkFile::maxChunkSize, size, length);
    if (error) return setError(errors::invalidRecord, error);
    size = length;
    return errors::none;
}

bool readChunkIfFits(CZChunkFile& file, WORD tag, void* destination, WORD capacity, WORD& length) {
    const CZErrorInfoPtr before = getCurrentError();
    WORD found = 0;
    if (!readNextInto(file, tag, destination, 0, capacity, capacity, found)) {
        length = found;
        return true;
    }
    setCurrentError(before).ignore();
    return false;
}

}  // namespace varnock
