// One user's part of a numbered stream in the report's file, and how a save writes its successor.
#pragma once

#include "rows/context/stream_caches.h"
#include "saved/batches/batch_codec.h"
#include "saved/batches/batch_state.h"

namespace varnock {

class DSReportContext;

// Keeps only number and name, and opens the stream on use: every save closes it. The context outlives it.
class StoredStream {
public:
    StoredStream(DSReportContext& context, CString name, WORD version);
    ~StoredStream() { discard(); }
    StoredStream(const StoredStream&) = delete;
    StoredStream& operator=(const StoredStream&) = delete;

    const SavedStreamLocator& locator() const noexcept { return locator_; }
    bool isStored() const noexcept { return locator_.storageNumber != 0; }
    // That of a stream with this name of which nothing is stored.
    SavedStreamLocator emptyLocator() const { return {.name = locator_.name, .version = writtenVersion_}; }

    // Replace what was stored, by a part of the file that is being read or of the one just written.
    void attachLoaded(const SavedStreamLocator& locator);
    void attachWritten(const SavedStreamLocator& locator);
    // The stream leaves the file with its last user, unless the report is being closed.
    void discard();

    // A piece that was compressed by itself, with its own initial vector.
    ErrorNumber expand(StoredExtent piece, const CipherBlock& vector,
                       const CZBatchStreamCodec::Sink& sink) const;
    // All of it, compressed in one piece. `restart` is called when what the sink got so far doesn't count.
    ErrorNumber expandWhole(const CZBatchStreamCodec::Sink& sink, const std::function<void()>& restart) const;
    // Like `expandWhole`, for the oldest files, which have a stream for each user and implode it.
    ErrorNumber explodeWhole(const CZBatchStreamCodec::Sink& sink) const;

    // During a save: whether pieces can be copied, being enciphered as new ones would be, and whether they
    // can stay in their file.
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

// Appends to the stream of that name in the file that is being saved. The stored stream stays as it is, for
// the save may fail or be a copy.
class StoredStreamWriter {
public:
    StoredStreamWriter(const StoredStream& old, CZBatchStreamCodec& codec)
        : old_(old), codec_(codec), locator_(old.emptyLocator()) {}

    ErrorNumber compress(DWORD size, const CZBatchStreamCodec::Source& source, const CipherBlock& vector,
                         StoredExtent& written);
    // The only piece, in the form that `expandWhole` reads.
    ErrorNumber compressWhole(DWORD size, const CZBatchStreamCodec::Source& source);
    // A piece of the old stream, as it is.
    ErrorNumber copy(StoredExtent piece, StoredExtent& written);

    // Without a number while nothing is written.
    const SavedStreamLocator& locator() const noexcept { return locator_; }

private:
    ErrorNumber write(StoredExtent& written, const std::function<ErrorNumber(CZFileBase&)>& writePiece);

    const StoredStream& old_;
    CZBatchStreamCodec& codec_;
    SavedStreamLocator locator_;
};

// What its owner does when the save that is under way is kept. It is dropped when the owner ends or changes
// first.
class SaveAdoption {
public:
    void expect(CZDoc& document, std::function<void()> adopt);
    void cancel() noexcept { adopt_.reset(); }

private:
    std::shared_ptr<std::function<void()>> adopt_;
};

}  // namespace varnock
