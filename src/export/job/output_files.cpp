#include "export/job/output_files.h"

#include <unistd.h>

#include "export/export_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/temp_file.h"
#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"

namespace varnock {

namespace {

class ModuleOwnedOutput final : public ExportOutputFile {
public:
    explicit ModuleOwnedOutput(ExportText path) { path_ = path; }

    bool isModuleOwned() const override { return true; }
    ErrorNumber write(const void*, DWORD) override { return setError(errors::notSupported); }
    ErrorNumber seek(WORD, std::int64_t, std::uint64_t&) override { return setError(errors::notSupported); }
    ErrorNumber close() override { return errors::none; }
};

class StreamOutput final : public ExportOutputFile {
public:
    StreamOutput(DestinationModuleJob& destination, WORD number)
        : destination_(destination), number_(number) {}
    ~StreamOutput() override {
        if (isOpen_) destination_.module().invoke(entries().abortStream, destination_.context(), 0U);
    }

    ErrorNumber open() {
        const ErrorNumber error = call(entries().openStream, 0U);
        isOpen_ = !error;
        return error;
    }
    ErrorNumber write(const void* bytes, DWORD count) override {
        for (auto* next = static_cast<const BYTE*>(bytes); count > 0;) {
            DWORD written = 0;
            if (ErrorNumber error = call(entries().write, number_, count, &written, next)) return error;
            if (written == 0 || written > count) return setError(errors::diskFull);
            next += written;
            count -= written;
        }
        return errors::none;
    }
    ErrorNumber seek(WORD origin, std::int64_t offset, std::uint64_t& position) override {
        return call(entries().seek, number_, origin, offset, &position);
    }
    ErrorNumber close() override {
        isOpen_ = false;
        return call(entries().closeStream, 0U);
    }

private:
    const ExportDestinationJobInfo& entries() const { return destination_.info(); }

    template <class Entry, class... Arguments>
    ErrorNumber call(const Entry& entry, Arguments... arguments) {
        switch (destination_.module().invoke(entry, destination_.context(), arguments...)) {
            case exportDone:
                return errors::none;
            case exportMessage:
                return setError(errors::exportStreamFailed, errors::none, destination_.errorText());
            case exportNotImplemented:
            case exportFailed:
                return setError(errors::notImplemented);
            case exportOutOfMemory:
                return setError(errors::memoryFull);
            case exportDiskFull:
                return setError(errors::diskFull);
            case exportCancelled:
                return setError(errors::userCancelled);
            default:
                return setError(errors::notSupported);
        }
    }

    DestinationModuleJob& destination_;
    const WORD number_;
    bool isOpen_ = false;
};

class NamedOutput final : public ExportOutputFile {
public:
    explicit NamedOutput(const CString& path) { path_ = path; }

    ErrorNumber open() { return errorOf(file_.create(nativePath(path_))); }
    ErrorNumber write(const void* bytes, DWORD count) override { return errorOf(file_.write(bytes, count)); }
    ErrorNumber seek(WORD origin, std::int64_t offset, std::uint64_t& position) override {
        const off_t reached = ::lseek(file_.descriptor(), offset, origin);
        if (reached < 0) return setError(errors::badSeek, errors::none, path_);
        position = static_cast<std::uint64_t>(reached);
        return errors::none;
    }
    ErrorNumber close() override { return errorOf(file_.replaceTarget()); }

private:
    ErrorNumber errorOf(int systemError) const {
        if (systemError == 0) return errors::none;
        return setError(fileExceptionCauseToCode(CFileException::causeFromErrno(systemError, path_)),
                        errors::none, path_);
    }

    ReplacementFile file_;
};

class TemporaryOutput final : public ExportOutputFile {
public:
    ErrorNumber open() {
        // Lets others open the file, because the destination may pass its name to another process.
        const ErrorNumber error = file_.createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone);
        path_ = file_.name();
        return error;
    }
    ErrorNumber write(const void* bytes, DWORD count) override { return file_.write(bytes, count); }
    ErrorNumber seek(WORD origin, std::int64_t offset, std::uint64_t& position) override {
        std::uint32_t reached = 0;
        const ErrorNumber error = file_.seek(offset, static_cast<CZFileBase::Origin>(origin), reached);
        position = reached;
        return error;
    }
    ErrorNumber close() override { return file_.close(); }

private:
    CZTempFile file_;
};

}  // namespace

ErrorNumber ExportOutputFile::open(const ExportFileEntry& entry, WORD number,
                                   DestinationModuleJob& destination,
                                   std::unique_ptr<ExportOutputFile>& file) {
    const auto opened = [&file](auto made) {
        const ErrorNumber error = made->open();
        if (!error) file = std::move(made);
        return error;
    };
    if (entry.isWrittenByModule) {
        file = std::make_unique<ModuleOwnedOutput>(entry.fileName);
        return errors::none;
    }
    if (destination.info().openStream) return opened(std::make_unique<StreamOutput>(destination, number));
    const CString name = destination.fileName(number);
    return name.empty() ? opened(std::make_unique<TemporaryOutput>())
                        : opened(std::make_unique<NamedOutput>(name));
}

ExportStatus exportStatusOf(ErrorNumber error) {
    if (!error) return exportDone;
    if (error == errors::notImplemented) return exportNotImplemented;
    if (error == errors::memoryFull || error == errors::resourcesExhausted) return exportOutOfMemory;
    if (error == errors::diskFull) return exportDiskFull;
    if (error == errors::notSupported) return exportInvalid;
    return error == errors::userCancelled ? exportCancelled : exportFailed;
}

}  // namespace varnock
