// Files that wrap a stream of a compound file.
#pragma once

#include "foundation/files/disk_file.h"
#include "platform/files/stream_file.h"

namespace varnock {

class CZOleStreamFile : public CZFileImpl {
    VARNOCK_RUNTIME_CLASS(CZOleStreamFile)

    explicit CZOleStreamFile(CountedPtr<IStream> stream = {}) : file_(std::move(stream)) {}

    ErrorNumber openStream(IStorage& storage, TextView name, DWORD mode);
    ErrorNumber createStream(IStorage& storage, TextView name, DWORD mode);
    IStream* getStream() const noexcept { return file_.stream(); }

    // Copies bytes from this stream's position to the target's.
    ErrorNumber copyTo(CZOleStreamFile& target, std::uint64_t count, std::uint64_t& read,
                       std::uint64_t& written);
    ErrorNumber copyAllTo(CZOleStreamFile& target);

    // Opens a second file on the same stream, with its own position. Ignores the mode.
    ErrorNumber duplicate(std::unique_ptr<CZFileBase>& out, DWORD mode) override;
    CFile& getFile() const override { return file_; }
    bool isOpen() const override { return file_.stream() != nullptr; }

private:
    mutable COleStreamFile file_;
};

// Returns the error number for an HRESULT from a storage.
ErrorNumber storageErrorToCode(HRESULT result);
// False when the stream can't tell its name.
bool getStreamName(IStream* stream, CString& name);

}  // namespace varnock
