/*
 * Carries file operations over to a stream in a compound file and turns failures into error
 * numbers. Opening and creating report a file cause, while copying and duplicating call the stream
 * itself and pass its HRESULT through storageErrorToCode. The object needs a stream before either
 * of those two, or they return invalidFileHandle.
 */
#include "foundation/files/stream_file.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZOleStreamFile, CZFileImpl)

ErrorNumber CZOleStreamFile::openStream(IStorage& storage, TextView name, DWORD mode) {
    return guarded([&]() -> ErrorNumber {
        const CFileException::Cause cause = file_.openStream(storage, name, mode);
        if (cause == CFileException::Cause::none) return errors::none;
        return setError(fileExceptionCauseToCode(cause));
    });
}

ErrorNumber CZOleStreamFile::createStream(IStorage& storage, TextView name, DWORD mode) {
    return guarded([&]() -> ErrorNumber {
        const CFileException::Cause cause = file_.createStream(storage, name, mode);
        if (cause == CFileException::Cause::none) return errors::none;
        return setError(fileExceptionCauseToCode(cause));
    });
}

ErrorNumber CZOleStreamFile::copyTo(CZOleStreamFile& target, std::uint64_t count, std::uint64_t& read,
                                    std::uint64_t& written) {
    // Set before the checks, so both counts are 0 even if one of the files isn't open.
    read = written = 0;
    if (!isOpen() || !target.isOpen()) return setError(errors::invalidFileHandle);
    const ErrorNumber error =
        storageErrorToCode(getStream()->CopyTo(target.getStream(), count, &read, &written));
    return error ? setError(error) : error;
}

// Copies from this stream's present position, not from its start. The count is the largest
// possible, so CopyTo stops at the end of the source.
ErrorNumber CZOleStreamFile::copyAllTo(CZOleStreamFile& target) {
    constexpr std::uint64_t toTheEnd = ~std::uint64_t{0};
    std::uint64_t read;
    std::uint64_t written;
    return copyTo(target, toTheEnd, read, written);
}

ErrorNumber CZOleStreamFile::duplicate(std::unique_ptr<CZFileBase>& out, DWORD) {
    // Drops the old file first, so `out` is empty after a failure.
    out.reset();
    if (!isOpen()) return setError(errors::invalidFileHandle);
    return guarded([&]() -> ErrorNumber {
        CountedPtr<IStream> copy;
        if (ErrorNumber error = storageErrorToCode(getStream()->Clone(copy.out()))) return setError(error);
        out = std::make_unique<CZOleStreamFile>(std::move(copy));
        return errors::none;
    });
}

ErrorNumber storageErrorToCode(HRESULT result) {
    // These results get their own error numbers and so must be picked out before the rest is
    // reduced to a file cause.
    if (result == STG_E_UNIMPLEMENTEDFUNCTION) return errors::notImplemented;
    if (result == STG_E_INSUFFICIENTMEMORY || result == E_OUTOFMEMORY) return errors::memoryFull;
    const CFileException::Cause cause = CFileException::causeFromResult(result);
    return cause == CFileException::Cause::none ? errors::none : fileExceptionCauseToCode(cause);
}

// When the result is false, `name` keeps its old text.
bool getStreamName(IStream* stream, CString& name) {
    ElementInfo info;
    if (!stream || failed(stream->Stat(&info))) return false;
    name = info.name;
    return true;
}

}  // namespace varnock
