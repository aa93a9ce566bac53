// A file on disk, and the base class of files in memory and in compound files. Failed operations on an open
// file throw CFileException. A forked child process can only close the disk files that its parent has opened,
// because both processes would share one file position.
#pragma once

#include "platform/objects/exceptions.h"
#include "platform/objects/object.h"
#include "platform/threads/forking.h"

namespace varnock {

class CFile : public CObject {
    VARNOCK_RUNTIME_CLASS(CFile)

    // Open modes, to be combined. Share modes apply only among files that this library opens.
    static constexpr DWORD modeRead = 0x0;
    static constexpr DWORD modeWrite = 0x1;
    static constexpr DWORD modeReadWrite = 0x2;
    static constexpr DWORD shareExclusive = 0x10;
    static constexpr DWORD shareDenyWrite = 0x20;
    static constexpr DWORD shareDenyRead = 0x30;
    static constexpr DWORD shareDenyNone = 0x40;
    static constexpr DWORD modeCreate = 0x1000;
    static constexpr DWORD modeNoTruncate = 0x2000;

    enum class Origin : int { begin = 0, current = 1, end = 2 };

    CFile() = default;
    ~CFile() override;
    CFile(const CFile&) = delete;
    CFile& operator=(const CFile&) = delete;

    // Returns Cause::none if the file is open, otherwise the cause of the failure.
    CFileException::Cause open(TextView path, DWORD mode);
    // Takes over an open descriptor and applies the share mode in `mode`. Closes the descriptor after a
    // failure.
    CFileException::Cause adopt(int descriptor, TextView path, DWORD mode);
    bool isOpen() const noexcept { return descriptor_ >= 0; }
    const CString& path() const noexcept { return path_; }

    // Returns the number of bytes read, which is less than `count` only at the end of the file.
    virtual std::uint32_t read(void* buffer, std::uint32_t count);
    virtual void write(const void* buffer, std::uint32_t count);
    virtual std::uint32_t seek(std::int64_t offset, Origin origin);
    virtual std::uint32_t position();
    virtual std::uint32_t length();
    virtual void setLength(std::uint32_t length);
    // Returns once the data is on the disk.
    virtual void flush();
    virtual void close();
    // Closes the file without reporting errors.
    virtual void abort() noexcept;

private:
    CFileException::Cause takeOver(int descriptor, TextView path);
    int checkedDescriptor() const;
    [[noreturn]] void fail() const;

    int descriptor_ = -1;
    ProcessMark process_;
    CString path_;
};

}  // namespace varnock
