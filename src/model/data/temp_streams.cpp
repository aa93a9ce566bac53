/*
 * Hands out temporary files, or streams in one shared temporary storage, optionally behind a
 * buffer. createStream opens the target and files its entry under the pointer it returns.
 * releaseStream needs that same pointer to close it, and the destructor releases whatever is left.
 */
#include "model/data/temp_streams.h"

#include "foundation/files/disk_file.h"
#include "foundation/files/stream_file.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

constexpr std::uint32_t bufferSize = 65536;

}  // namespace

TempStreamFactory::~TempStreamFactory() {
    while (!streams_.empty()) releaseStream(streams_.begin()->first, false);
}

CZFileBase* TempStreamFactory::createStream(Kind kind, bool buffered) {
    Entry entry;
    entry.kind = kind;
    if (kind == Kind::file ? !openFile(entry) : !openStream(entry)) return nullptr;
    if (buffered) entry.buffer = std::make_unique<CZFileBuffer>(entry.file.get(), bufferSize);
    // With a buffer, the caller gets the buffer, and the file's own pointer won't find the entry.
    CZFileBase* handedOut = entry.buffer ? static_cast<CZFileBase*>(entry.buffer.get()) : entry.file.get();
    streams_.emplace(handedOut, std::move(entry));
    return handedOut;
}

bool TempStreamFactory::openFile(Entry& entry) {
    auto file = std::make_unique<CZFile>();
    if (file->createUnnamedFile()) return false;
    entry.file = std::move(file);
    return true;
}

bool TempStreamFactory::openStream(Entry& entry) {
    constexpr DWORD ownMode = stgm::create | stgm::readWrite | stgm::shareExclusive;
    // The first stream creates the storage, and later ones share it.
    if (!storage_ && failed(StgCreateDocfile({}, ownMode | stgm::deleteOnRelease, storage_.out())))
        return false;
    entry.name = numberedName(u"Binary Data ", ++streamCount_);
    auto file = std::make_unique<CZOleStreamFile>();
    if (file->createStream(*storage_, entry.name, ownMode)) return false;
    entry.file = std::move(file);
    return true;
}

bool TempStreamFactory::releaseStream(const CZFileBase* stream, bool destroy) {
    const auto found = streams_.find(stream);
    if (found == streams_.end()) return false;
    Entry entry = std::move(found->second);
    streams_.erase(found);
    // The buffer was built on the file, so it goes first.
    entry.buffer.reset();
    entry.file->close().ignore();
    entry.file.reset();
    // `destroy` matters only for streams, whose element is removed after closing.
    return entry.kind == Kind::file || !destroy || storage_->DestroyElement(entry.name) == S_OK;
}

}  // namespace varnock
