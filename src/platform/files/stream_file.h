// Files whose content is a stream of a compound file.
#pragma once

#include "platform/files/file.h"
#include "platform/storage/storage.h"

namespace varnock {

class COleStreamFile : public CFile {
    VARNOCK_RUNTIME_CLASS(COleStreamFile)

    explicit COleStreamFile(CountedPtr<IStream> stream = {}) : stream_(std::move(stream)) {}
    ~COleStreamFile() override;

    CFileException::Cause openStream(IStorage& storage, TextView name, DWORD mode);
    CFileException::Cause createStream(IStorage& storage, TextView name, DWORD mode);
    IStream* stream() const noexcept { return stream_.get(); }

    std::uint32_t read(void* buffer, std::uint32_t count) override;
    void write(const void* buffer, std::uint32_t count) override;
    std::uint32_t seek(std::int64_t offset, Origin origin) override;
    std::uint32_t position() override;
    std::uint32_t length() override;
    void setLength(std::uint32_t length) override;
    void flush() override;
    void close() override;
    void abort() noexcept override;

private:
    IStream& checkedStream() const;

    CountedPtr<IStream> stream_;
};

}  // namespace varnock
