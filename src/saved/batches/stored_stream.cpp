/*
 * Reads and replaces one object's range of bytes in a numbered stream of the report's file. A
 * stored stream keeps a counted use of its storage number and opens the file anew for each read,
 * with a cipher where one applies. During a save, a writer starts with an empty locator, appends
 * pieces to the target file and extends the locator to cover them. The old stream takes over that
 * locator through `attachWritten`, which gives up the old range, so this must wait until the
 * document really continues with the new file.
 */
#include "saved/batches/stored_stream.h"

#include <algorithm>

#include "foundation/buffers/imploder.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "model/document/report_document.h"
#include "rows/context/report_context.h"
#include "saved/batches/batch_basics.h"

namespace varnock {

namespace {

constexpr DWORD copiedPieceSize = 64 << 10;

// Passes `length` bytes to `sink`, from the file's current position on.
ErrorNumber passBytes(CZFileBase& file, DWORD length, const CZBatchStreamCodec::Sink& sink) {
    std::vector<BYTE> piece(std::min(length, copiedPieceSize));
    // Counts down by what was really read, not by what was requested. For example, 150,000 bytes
    // pass as 65,536, 65,536 and 18,928 if each read is complete. With a length of 0, the sink
    // isn't called.
    for (std::uint32_t done = 0; length > 0; length -= done) {
        if (ErrorNumber error = file.read(piece.data(), std::min(length, copiedPieceSize), done))
            return error;
        if (ErrorNumber error = sink({piece.data(), done})) return error;
    }
    return errors::none;
}

}  // namespace

StoredStream::StoredStream(DSReportContext& context, CString name, WORD version)
    : context_(context), locator_{.name = std::move(name), .version = version}, writtenVersion_(version) {}

CZDoc& StoredStream::document() const {
    return *context_.getDocument();
}

void StoredStream::attachLoaded(const SavedStreamLocator& locator) {
    attach(locator, document().fileFormat().headerVersion != 0);
}

void StoredStream::attachWritten(const SavedStreamLocator& locator) {
    attach(locator, document().writtenHeaderVersion() != 0);
}

void StoredStream::attach(const SavedStreamLocator& locator, bool enciphered) {
    // Keeps its own stream name, so that a file can't refer to another stream of the document.
    SavedStreamLocator taken = locator;
    taken.name = locator_.name;
    // Adds the new use before `discard` gives up the old one. If both locators name the same
    // storage, the other order could drop its last use and delete the data that is about to be
    // attached.
    if (taken.storageNumber != 0)
        context_.getSubStorageCache().addUse(taken.storageNumber, taken.name, document().homeStorage());
    discard();
    locator_ = std::move(taken);
    enciphered_ = enciphered;
}

void StoredStream::discard() {
    if (isStored()) {
        context_.getSubStorageCache()
            .closeStorage(locator_.storageNumber, locator_.name, document().homeStorage(), true)
            .ignore();
    }
    // Sets the storage number back to 0, so that another call, such as the destructor's, doesn't
    // give up the same use twice.
    locator_ = emptyLocator();
}

ErrorNumber StoredStream::open(CZFileBase*& file) const {
    // A part that was never stored has no file to open, and fails here in the same way as a stream
    // that can't be found.
    file = !isStored() ? nullptr
                       : context_.getSubStorageCache().openStorage(locator_.storageNumber, locator_.name,
                                                                   SubStorageCache::Mode::open,
                                                                   document().homeStorage());
    return file ? errors::none : setError(batchErrors::missingStream, errors::fileNotFound);
}

ErrorNumber StoredStream::expand(StoredExtent piece, const CipherBlock& vector,
                                 const CZBatchStreamCodec::Sink& sink) const {
    CZFileBase* file = nullptr;
    if (ErrorNumber error = open(file)) return error;
    std::optional<SectionCipher> cipher;
    if (enciphered_ && document().sectionKey()) cipher = SectionCipher{*document().sectionKey(), vector};
    return CZBatchStreamCodec::expand(*file, piece.offset, piece.length, cipher ? &*cipher : nullptr, sink);
}

ErrorNumber StoredStream::expandWhole(const CZBatchStreamCodec::Sink& sink,
                                      const std::function<void()>& restart) const {
    CZFileBase* file = nullptr;
    if (ErrorNumber error = open(file)) return error;
    if (const std::optional<SectionCipher> cipher = wholeStreamCipher(document())) {
        const ErrorNumber error =
            CZBatchStreamCodec::expand(*file, locator_.baseOffset, locator_.length, &*cipher, sink);
        // Reads the stream again without the cipher, because it may not be enciphered. Doesn't try this if
        // the job was cancelled or the system failed, for instance for lack of memory.
        if (!error || ensureCurrentError(error)->isOfMachine()) return error;
        // The failed attempt may already have passed wrongly deciphered bytes to the sink, and the
        // second attempt starts again from the beginning of the part.
        restart();
    }
    return CZBatchStreamCodec::expand(*file, locator_.baseOffset, locator_.length, nullptr, sink);
}

ErrorNumber StoredStream::explodeWhole(const CZBatchStreamCodec::Sink& sink) const {
    CZFileBase* file = nullptr;
    if (ErrorNumber error = open(file)) return error;
    // Ignores the locator's offset and length, because the object has the whole stream to itself.
    if (ErrorNumber error = file->seekToBegin()) return error;
    // The imploder writes to a file and not to a sink, so the data takes a detour through a
    // temporary file.
    CZFile exploded;
    if (ErrorNumber error = exploded.createUnnamedFile()) return error;
    if (!CZImploder(file, &exploded).explode()) {
        // `explode` only tells whether it succeeded. If the system didn't fail, the data itself is
        // taken to be invalid.
        const ErrorNumber failure = currentFailureOfMachine();
        return failure ? failure : setError(errors::invalidRecord);
    }
    if (ErrorNumber error = exploded.seekToBegin()) return error;
    return passBytes(exploded, exploded.getLength(), sink);
}

bool StoredStream::canBeCopied() const {
    return isStored() && enciphered_ == (document().writtenHeaderVersion() != 0);
}

bool StoredStream::canStay() const {
    // New data goes to the root storage. Pieces can stay only if the document's present data is in
    // that same storage; otherwise, they must be copied there.
    return canBeCopied() && document().homeStorage() == document().rootStorage();
}

// --- Writing

ErrorNumber StoredStreamWriter::write(StoredExtent& written,
                                      const std::function<ErrorNumber(CZFileBase&)>& writePiece) {
    SubStorageCache& streams = old_.context_.getSubStorageCache();
    IStorage* target = old_.document().rootStorage();
    // The first piece gets a storage number, and later pieces of this writer are appended to the
    // same stream.
    const bool isFirst = locator_.storageNumber == 0;
    if (isFirst) locator_.storageNumber = streams.assignStorageNumber(0, locator_.name, target);
    CZFileBase* file =
        streams.openStorage(locator_.storageNumber, locator_.name, SubStorageCache::Mode::create, target);
    if (!file) return setError(batchErrors::missingStream, errors::fileFailed);

    // Other objects may already have written to this stream, so the part begins at its current end
    // and not at 0.
    if (ErrorNumber error = file->seekToEnd(written.offset)) return error;
    if (isFirst) locator_.baseOffset = written.offset;
    if (ErrorNumber error = writePiece(*file)) return error;
    const DWORD end = file->getPosition();
    // An end before the start means that the 32-bit position has wrapped around.
    if (end == unknownPosition || end < written.offset) return setError(errors::diskFull);
    written.length = end - written.offset;
    // The locator covers all pieces so far, while `written` describes only this one. If the stream
    // has 1,000 bytes and pieces of 300 and 200 follow, the second piece has offset 1,300 and
    // length 200, and the locator has base offset 1,000 and length 500.
    locator_.length = end - locator_.baseOffset;
    return errors::none;
}

ErrorNumber StoredStreamWriter::compress(DWORD size, const CZBatchStreamCodec::Source& source,
                                         const CipherBlock& vector, StoredExtent& written) {
    const CZDoc& document = old_.document();
    std::optional<SectionCipher> cipher;
    // Requires that the document has a section key whenever the written header version isn't 0.
    if (document.writtenHeaderVersion() != 0) cipher = SectionCipher{*document.sectionKey(), vector};
    return write(written, [&](CZFileBase& file) {
        return codec_.compress(size, source, file, written.length, cipher ? &*cipher : nullptr);
    });
}

ErrorNumber StoredStreamWriter::compressWhole(DWORD size, const CZBatchStreamCodec::Source& source) {
    const std::optional<SectionCipher> cipher = wholeStreamCipher(old_.document());
    // The extent isn't returned, because the locator describes the same range if this is the
    // writer's only piece.
    StoredExtent written;
    return write(written, [&](CZFileBase& file) {
        return codec_.compress(size, source, file, written.length, cipher ? &*cipher : nullptr);
    });
}

// Copies the bytes as they are, still compressed and perhaps enciphered, so it is only useful if
// `canBeCopied` returns true for the old stream.
ErrorNumber StoredStreamWriter::copy(StoredExtent piece, StoredExtent& written) {
    CZFileBase* source = nullptr;
    if (ErrorNumber error = old_.open(source)) return error;
    if (ErrorNumber error = source->seekTo(piece.offset)) return error;
    return write(written, [&](CZFileBase& file) {
        return passBytes(*source, piece.length, [&](std::span<const BYTE> bytes) {
            return file.write(bytes.data(), static_cast<DWORD>(bytes.size()));
        });
    });
}

void SaveAdoption::expect(CZDoc& document, std::function<void()> adopt) {
    adopt_ = std::make_shared<std::function<void()>>(std::move(adopt));
    // The document gets only a weak pointer. Thus destroying this object, cancelling, or expecting
    // another function drops the old one without telling the document.
    document.whenSaveIsKept([expected = std::weak_ptr(adopt_)] {
        // Moves the function out before the call, so that it stays alive while it runs, even if it
        // cancels or replaces this adoption.
        if (const auto adoption = expected.lock()) std::exchange(*adoption, nullptr)();
    });
}

}  // namespace varnock
