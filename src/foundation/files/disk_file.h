// Files that wrap a file object of the class library, such as files on disk.
#pragma once

#include "foundation/files/file_base.h"

namespace varnock {

// The names of files from `CZFile::createUnnamedFile` begin with this.
inline constexpr TextView unnamedFileStart = u"/proc/self/fd/";

// A file that wraps a `CFile`. Its operations record errors and throw no exceptions. If the file isn't open,
// they fail with invalidFileHandle.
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
    // Locks the file object. Threads that share one must lock it for each use.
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
    // Creates and opens an empty file that only its owner may read, in the folder of `folderHint` or, if that
    // fails, in the temporary folder. Only three characters of the prefix are used; if it is empty, a
    // default.
    ErrorNumber createTempFile(TextView folderHint, DWORD mode, TextView prefix = {});
    // Creates and opens an empty file that is in no folder. The system deletes it when it is no longer open,
    // even after a crash. Only this process can open it again, by the path in `name`.
    ErrorNumber createUnnamedFile();
    const CString& name() const noexcept { return name_; }

    // Opens the file a second time, by its name. Mode 0 means `modeReadWrite | shareDenyNone`.
    ErrorNumber duplicate(std::unique_ptr<CZFileBase>& out, DWORD mode) override;
    CFile& getFile() const override { return file_; }
    bool isOpen() const override { return file_.isOpen(); }

private:
    mutable CFile file_;
    CString name_;
};

constexpr ErrorNumber fileExceptionCauseToCode(CFileException::Cause cause) {
    return errors::fileGroup.value() + 1 + static_cast<LONG>(cause);
}
// Records the error for the cause, with the file's name and what is wrong with the file.
ErrorNumber setFileError(CFileException::Cause cause, TextView path);

}  // namespace varnock
