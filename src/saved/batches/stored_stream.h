// One object's part of a numbered stream in the report's file, and the writer that replaces it during a save.
#pragma once

#include "rows/context/stream_caches.h"
#include "saved/batches/batch_codec.h"
#include "saved/batches/batch_state.h"

namespace varnock {

class DSReportContext;

// Stores only the stream's number and name, and opens it for each use, because every save closes it.
// `context` must outlive this object.
class StoredStream {
public:
    StoredStream(DSReportContext& context, CString name, WORD version);
    ~StoredStream() { discard(); }
    StoredStream(const StoredStream&) = delete;
    StoredStream& operator=(const StoredStream&) = delete;

    const SavedStreamLocator& locator() const noexcept { return locator_; }
    bool isStored() const noexcept { return locator_.storageNumber != 0; }
    // Returns the locator of a stream with this name that has no data.
    SavedStreamLocator emptyLocator() const { return {.name = locator_.name, .version = writtenVersion_}; }

    // Make this object use another part of a file: `attachLoaded` in the file that is being read,
    // `attachWritten` in the file that was just written.
    void attachLoaded(const SavedStreamLocator& locator);
    void attachWritten(const SavedStreamLocator& locator);
    // Releases the stream. When its last user does so, the stream is deleted from the file, unless the report
    // is being closed.
    void discard();

    // Expands a piece that was compressed separately. `vector` is the initialisation vector of its cipher.
    ErrorNumber expand(StoredExtent piece, const CipherBlock& vector,
                       const CZBatchStreamCodec::Sink& sink) const;
    // Expands the whole part, which was compressed in one piece. Calls `restart` if the bytes that the sink
    // has received so far must be dropped.
    ErrorNumber expandWhole(const CZBatchStreamCodec::Sink& sink, const std::function<void()>& restart) const;
    // Like `expandWhole`, but for the oldest files, where each object has its own stream, compressed by the
    // old "implode" method.
    ErrorNumber explodeWhole(const CZBatchStreamCodec::Sink& sink) const;

    // `canBeCopied` returns whether the current save can copy pieces unchanged, because new ones would be
    // enciphered in the same way; `canStay` whether it can even leave them where they are.
    bool canBeCopied() const;
    bool canStay() const;

private:
    friend class StoredStreamWriter;

    CZDoc& document() const;
    void attach(const SavedStreamLocator& locator, bool enciphered);
    ErrorNumber open(CZFileBase*& file) const;

    DSReportContext& context_;
    SavedStreamLocator locator_;
    WORD writtenVersion_;
    bool enciphered_ = false;
};

// Writes the new version of a saved stream to the file that is being saved. The old stream isn't changed,
// because the save may fail or write only a copy.
class StoredStreamWriter {
public:
    StoredStreamWriter(const StoredStream& old, CZBatchStreamCodec& codec)
        : old_(old), codec_(codec), locator_(old.emptyLocator()) {}

    ErrorNumber compress(DWORD size, const CZBatchStreamCodec::Source& source, const CipherBlock& vector,
                         StoredExtent& written);
    // Writes all data in one piece, which `expandWhole` can read.
    ErrorNumber compressWhole(DWORD size, const CZBatchStreamCodec::Source& source);
    // Copies a piece of the old stream unchanged.
    ErrorNumber copy(StoredExtent piece, StoredExtent& written);

    // Returns where the data was written. `storageNumber` is 0 until something is written.
    const SavedStreamLocator& locator() const noexcept { return locator_; }

private:
    ErrorNumber write(StoredExtent& written, const std::function<ErrorNumber(CZFileBase&)>& writePiece);

    const StoredStream& old_;
    CZBatchStreamCodec& codec_;
    SavedStreamLocator locator_;
};

// A function to call when the document continues with the file that is being saved. It is dropped if this
// object is destroyed or `cancel` is called before.
class SaveAdoption {
public:
    void expect(CZDoc& document, std::function<void()> adopt);
    void cancel() noexcept { adopt_.reset(); }

private:
    std::shared_ptr<std::function<void()>> adopt_;
};

}  // namespace varnock
