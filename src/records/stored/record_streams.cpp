#include "records/stored/record_streams.h"

#include "foundation/archives/side_archives.h"
#include "foundation/document/document.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/stream_file.h"
#include "foundation/logs/diagnostics_log.h"

namespace varnock {

namespace {

// Deletes a stream that has been read. Ignores errors, because a file that was opened only for reading keeps
// it.
void removeReadStream(CZDoc& document, TextView name, DWORD number) {
    const CZErrorInfoPtr recorded = getCurrentError();
    document.destroyBinaryData(number, name);
    setCurrentError(recorded).ignore();
}

}  // namespace

ErrorNumber writeRecordStream(CZDoc& document, const RecordStreamName& name, const RecordStreamUse& write) {
    auto file = document.openBinaryData(name.number, stgm::create | stgm::readWrite | stgm::shareExclusive,
                                        name.name);
    if (!file) return setError(errors::fileFailed);
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        TslvStream stream(std::move(file), name.version, name.format);
        stream.setDocument(&document);
        if (ErrorNumber failed = stream.writeFileHeader()) return failed;
        if (ErrorNumber failed = write(stream)) return failed;
        if (ErrorNumber failed = stream.commitCompressed()) return failed;
        return stream.flush();
    });
    if (error) document.destroyBinaryData(name.number, name.name);
    return error;
}

ErrorNumber readRecordStream(CZDoc& document, const RecordStreamName& name, const RecordStreamUse& read,
                             bool& found) {
    auto file = document.openBinaryData(name.number, stgm::read | stgm::shareExclusive, name.name);
    found = file != nullptr;
    if (!found) return currentFailureOfMachine();
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        TslvStream stream(std::move(file), name.version, name.format);
        stream.setDocument(&document);
        bool compressed = false;
        if (ErrorNumber failed = stream.isFileHeaderNext(compressed)) return failed;
        DiagnosticsEvent(name.name).logBool(u"Compressed", compressed);
        if (ErrorNumber failed = compressed ? stream.readFileHeader() : errors::none) return failed;
        if (ErrorNumber failed = read(stream)) return failed;
        return compressed ? stream.endCompressedRead() : errors::none;
    });
    removeReadStream(document, name.name, name.number);
    return error;
}

ErrorNumber readArchiveStream(CZDoc& document, TextView name, DWORD number,
                              const std::function<ErrorNumber(CArchive&)>& read) {
    auto file = document.openBinaryData(number, stgm::read | stgm::shareExclusive, name);
    if (!file) {
        const ErrorNumber failure = currentFailureOfMachine();
        return failure ? failure : setError(errors::fileNotFound);
    }
    const ErrorNumber error = guarded([&] {
        CZSlipStream stream(std::move(file), CArchive::Mode::load);
        stream.archive().m_pDocument = &document;
        return read(stream.archive());
    });
    removeReadStream(document, name, number);
    return error;
}

}  // namespace varnock
