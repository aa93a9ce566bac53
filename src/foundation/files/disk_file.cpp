#include "foundation/files/disk_file.h"

#include "foundation/errors/error_chain.h"
#include "platform/files/native_path.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZFileImpl, CZFileBase)
VARNOCK_CLASS_RECORD(CZFile, CZFileImpl)

template <class Operation>
ErrorNumber CZFileImpl::operate(Operation&& operation) const {
    if (!isOpen()) return setError(errors::invalidFileHandle);
    return guarded(operation);
}

ErrorNumber CZFileImpl::read(void* buffer, std::uint32_t count, std::uint32_t& done) {
    done = 0;
    return operate([&]() -> ErrorNumber {
        done = getFile().read(buffer, count);
        return count > 0 && done == 0 ? setError(errors::endOfFile) : errors::none;
    });
}

ErrorNumber CZFileImpl::write(const void* buffer, std::uint32_t count) {
    return operate([&]() -> ErrorNumber {
        try {
            getFile().write(buffer, count);
            return errors::none;
        } catch (const CFileException& failure) {
            const CString& path = failure.fileName;
            if (failure.cause != CFileException::Cause::diskFull || path.empty()) throw;
            // Adds the file's name, because the error number doesn't tell which disk is full.
            return setError(errors::diskFull, errors::none,
                            path.view().starts_with(unnamedFileStart)
                                ? CString(u"The temporary folder has no space left.")
                                : u"There is no space left for \"" + path + u"\".");
        }
    });
}

ErrorNumber CZFileImpl::close() {
    return operate([&] { getFile().close(); });
}

void CZFileImpl::abort() {
    if (isOpen()) getFile().abort();
}

ErrorNumber CZFileImpl::seek(std::int64_t offset, Origin origin, std::uint32_t& position) {
    return operate([&] { position = getFile().seek(offset, origin); });
}

ErrorNumber CZFileImpl::seekToBegin() {
    std::uint32_t position;
    return seek(0, Origin::begin, position);
}

ErrorNumber CZFileImpl::seekToEnd(std::uint32_t& position) {
    return seek(0, Origin::end, position);
}

std::uint32_t CZFileImpl::getPosition() const {
    if (!isOpen()) return unknownPosition;
    try {
        return getFile().position();
    } catch (const CException&) {
        return unknownPosition;
    }
}

std::uint32_t CZFileImpl::getLength() const {
    if (!isOpen()) return unknownPosition;
    try {
        return getFile().length();
    } catch (const CException&) {
        return unknownPosition;
    }
}

ErrorNumber CZFileImpl::setLength(std::uint32_t length) {
    return operate([&] { getFile().setLength(length); });
}

bool CZFileImpl::lock() {
    lock_.lock();
    return true;
}

bool CZFileImpl::unlock() {
    lock_.unlock();
    return true;
}

ErrorNumber CZFile::open(TextView name, DWORD mode) {
    return guarded([&]() -> ErrorNumber {
        const CFileException::Cause cause = file_.open(name, mode);
        if (cause != CFileException::Cause::none) return setError(fileExceptionCauseToCode(cause));
        name_ = name;
        return errors::none;
    });
}

ErrorNumber CZFile::duplicate(std::unique_ptr<CZFileBase>& out, DWORD mode) {
    out.reset();
    return guarded([&]() -> ErrorNumber {
        auto copy = std::make_unique<CZFile>();
        const ErrorNumber error =
            copy->open(name_, mode ? mode : CFile::modeReadWrite | CFile::shareDenyNone);
        if (!error) out = std::move(copy);
        return error;
    });
}

ErrorNumber setFileError(CFileException::Cause cause, TextView path) {
    using enum CFileException::Cause;
    const CString file = u"\"" + wholePath(path) + u"\"";
    CString text = file;
    if (cause == none) return errors::none;
    if (cause == fileNotFound) text = u"There is no file " + file + u".";
    if (cause == badPath) text = u"There is no folder for " + file + u".";
    if (cause == accessDenied) text += u" can't be used by this user, or is not an ordinary file.";
    return setError(fileExceptionCauseToCode(cause), errors::none, text);
}

}  // namespace varnock
