// The exceptions derived from CException, which are thrown by value. They never leave the engine: `guarded`
// turns them into error numbers.
#pragma once

#include "platform/base/results.h"
#include "platform/text/string.h"

namespace varnock {

class CException {
public:
    virtual ~CException() = default;
    // The text shown to a user; empty if the exception has none.
    virtual CString message() const { return {}; }
};

class CMemoryException : public CException {};
class CResourceException : public CException {};
class CNotSupportedException : public CException {};

class CFileException : public CException {
public:
    enum class Cause : int {
        none = 0,
        generic,
        fileNotFound,
        badPath,
        tooManyOpenFiles,
        accessDenied,
        invalidFile,
        removeCurrentDirectory,
        directoryFull,
        badSeek,
        hardwareError,
        sharingViolation,
        lockViolation,
        diskFull,
        endOfFile,
        // Errors that only compound files have.
        fileExists = 32,
        noMoreFiles = 33,
        // The file was opened before a `fork`.
        ofParentProcess = 40,
    };

    explicit CFileException(Cause cause, int systemError = -1, CString fileName = {})
        : cause(cause), systemError(systemError), fileName(std::move(fileName)) {}
    // Returns the cause for the `errno` value of an operation on the path.
    static Cause causeFromErrno(int systemError, TextView path = {});
    // Returns the cause for the result of a storage operation.
    static Cause causeFromResult(HRESULT result);

    Cause cause;
    int systemError;
    CString fileName;
};

class CArchiveException : public CException {
public:
    enum class Cause : int {
        none = 0,
        generic,
        readOnly,
        endOfFile,
        writeOnly,
        badIndex,
        badClass,
        badSchema
    };

    explicit CArchiveException(Cause cause) : cause(cause) {}

    Cause cause;
};

class COleException : public CException {
public:
    explicit COleException(HRESULT status) : status(status) {}
    static void throwIfFailed(HRESULT status) {
        if (failed(status)) throw COleException(status);
    }

    HRESULT status;
};

}  // namespace varnock
