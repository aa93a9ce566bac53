// Files over a file object of the class library, and the disk file among them.
#pragma once

#include "foundation/files/file_base.h"

namespace varnock {

// The names of open files that stand in no folder begin so.
inline constexpr TextView unnamedFileStart = u"/proc/self/fd/";

// Every operation answers invalidFileHandle when the file is not open, records its error and lets no
// exception pass.
class CZFileImpl : public CZFileBase {
    VARNOCK_RUNTIME_CLASS(CZFileImpl)

    ErrorNumber read(void* buffer, std::uint32_t count, std::uint32_t& done) override;
    ErrorNumber write(const void* buffer, std::uint32_t count) override;
    ErrorNumber close() override;
    void abort() override;
    ErrorNumber seek(std::int64_t offset, Origin origin, std::uint32_t& position) override;
    ErrorNumber seekToBegin() override;
    ErrorNumber seekToEnd(std::uint32_t& position) override;
    std::uint32_t getPosition() const override;
    std::uint32_t getLength() const override;
    ErrorNumber setLength(std::uint32_t length) override;
    // For threads that share one file object: around each use.
    bool lock() override;
    bool unlock() override;
    CFile* getMfcFile() override { return &getFile(); }

    virtual CFile& getFile() const = 0;
    virtual bool isOpen() const = 0;

private:
    template <class Operation>
    ErrorNumber operate(Operation&& operation) const;

    std::recursive_mutex lock_;
};

class CZFile : public CZFileImpl {
    VARNOCK_RUNTIME_CLASS(CZFile)

    ErrorNumber open(TextView name, DWORD mode);
    // Creates a new, empty file that only its owner may read, in the folder of the hint or else in the
    // temporary folder, and opens it. The prefix has at most three characters; none stands for the default.
    ErrorNumber createTempFile(TextView folderHint, DWORD mode, TextView prefix = {});
    // A new, empty file without a place in any folder, for reading and writing: it goes with the last that
    // has it open, however the process ends. Its name serves this process to open it again.
    ErrorNumber createUnnamedFile();
    const CString& name() const noexcept { return name_; }

    // With mode 0 the new file reads and writes and denies others nothing.
    ErrorNumber duplicate(std::unique_ptr<CZFileBase>& out, DWORD mode) override;
    CFile& getFile() const override { return file_; }
    bool isOpen() const override { return file_.isOpen(); }

private:
    mutable CFile file_;
    CString name_;
};

// 14529 plus the cause.
constexpr ErrorNumber fileExceptionCauseToCode(CFileException::Cause cause) {
    return errors::fileGroup.value() + 1 + static_cast<LONG>(cause);
}
// Records the error for the cause, with the file's name and what is wrong with the file.
ErrorNumber setFileError(CFileException::Cause cause, TextView path);

}  // namespace varnock
