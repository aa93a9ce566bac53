#include "platform/files/stream_file.h"

namespace varnock {

namespace {

// Returns the cause of a failed result. Throws a CMemoryException if memory is exhausted, because file
// exceptions have no cause for it.
CFileException::Cause causeOfResult(HRESULT result) {
    if (result == STG_E_INSUFFICIENTMEMORY || result == E_OUTOFMEMORY) throw CMemoryException();
    return failed(result) ? CFileException::causeFromResult(result) : CFileException::Cause::none;
}

void check(HRESULT result) {
    const CFileException::Cause cause = causeOfResult(result);
    if (cause != CFileException::Cause::none) throw CFileException(cause, result);
}

std::uint32_t narrowed(std::uint64_t position) {
    if (position >= 0xFFFFFFFF) throw CFileException(CFileException::Cause::badSeek);
    return static_cast<std::uint32_t>(position);
}

}  // namespace

VARNOCK_CLASS_RECORD(COleStreamFile, CFile)

COleStreamFile::~COleStreamFile() = default;

IStream& COleStreamFile::checkedStream() const {
    if (!stream_) throw CFileException(CFileException::Cause::invalidFile);
    return *stream_;
}

CFileException::Cause COleStreamFile::openStream(IStorage& storage, TextView name, DWORD mode) {
    const HRESULT result = storage.OpenStream(name, mode, stream_.out());
    return causeOfResult(result);
}

CFileException::Cause COleStreamFile::createStream(IStorage& storage, TextView name, DWORD mode) {
    const HRESULT result = storage.CreateStream(name, mode, stream_.out());
    return causeOfResult(result);
}

std::uint32_t COleStreamFile::read(void* buffer, std::uint32_t count) {
    ULONG done = 0;
    check(checkedStream().Read(buffer, count, &done));
    return done;
}

void COleStreamFile::write(const void* buffer, std::uint32_t count) {
    if (count == 0) return;
    ULONG done = 0;
    check(checkedStream().Write(buffer, count, &done));
    if (done != count) throw CFileException(CFileException::Cause::diskFull);
}

std::uint32_t COleStreamFile::seek(std::int64_t offset, Origin origin) {
    std::uint64_t position = 0;
    check(checkedStream().Seek(offset, static_cast<SeekOrigin>(origin), &position));
    return narrowed(position);
}

std::uint32_t COleStreamFile::position() {
    return seek(0, Origin::current);
}

std::uint32_t COleStreamFile::length() {
    ElementInfo info;
    check(checkedStream().Stat(&info));
    return narrowed(info.size);
}

void COleStreamFile::setLength(std::uint32_t length) {
    check(checkedStream().SetSize(length));
    if (position() > length) seek(length, Origin::begin);
}

void COleStreamFile::flush() {
    check(checkedStream().Commit(commitDefault));
}

void COleStreamFile::close() {
    // Commits first, because releasing the stream wouldn't report whether the data was written.
    if (stream_) {
        const CountedPtr<IStream> closing = std::move(stream_);
        check(closing->Commit(commitDefault));
    }
}

void COleStreamFile::abort() noexcept {
    stream_.reset();
}

}  // namespace varnock
