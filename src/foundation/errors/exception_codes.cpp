// Conversion between error numbers and exceptions, most of which are derived from `CException`.
#include <new>
#include <stdexcept>

#include "foundation/errors/error_chain.h"
#include "platform/storage/read_failures.h"

namespace varnock {

namespace {

// A range of error numbers for the causes of one exception class. The first number is cause 0.
struct CauseGroup {
    LONG first;
    LONG end;

    template <class Cause>
    ErrorNumber code(Cause cause) const {
        return first + static_cast<LONG>(cause);
    }
    bool holds(ErrorNumber code) const { return code.value() >= first && code.value() < end; }
};
constexpr CauseGroup fileCauses{errors::fileGroup.value() + 1, errors::fileGroup.value() + 36};
constexpr CauseGroup archiveCauses{errors::archiveGroup.value() + 1, errors::oleFailed.value()};

CZErrorInfoPtr newChain(ErrorNumber code) {
    clearCurrentError();
    return createErrorInfo(code, {}, {});
}

}  // namespace

CZErrorInfoPtr CZErrorInfoPtr::fromException(const CException& exception) {
    if (dynamic_cast<const CMemoryException*>(&exception)) return sharedErrorInfo(errors::memoryFull);
    if (dynamic_cast<const CResourceException*>(&exception)) {
        return sharedErrorInfo(errors::resourcesExhausted);
    }
    if (dynamic_cast<const CNotSupportedException*>(&exception))
        return sharedErrorInfo(errors::notImplemented);
    if (const auto* archive = dynamic_cast<const CArchiveException*>(&exception)) {
        return newChain(archiveCauses.code(archive->cause));
    }
    if (const auto* file = dynamic_cast<const CFileException*>(&exception)) {
        return newChain(fileCauses.code(file->cause));
    }
    if (const auto* ole = dynamic_cast<const COleException*>(&exception)) {
        if (ole->status == STG_E_INSUFFICIENTMEMORY || ole->status == E_OUTOFMEMORY)
            return sharedErrorInfo(errors::memoryFull);
        if (isFailureOfMachine(ole->status))
            return newChain(fileCauses.code(CFileException::causeFromResult(ole->status)));
        return CZErrorInfoPtr(new CZOleErrorInfo(ole->status));
    }
    if (const auto* carried = dynamic_cast<const CZReturnException*>(&exception); carried && carried->error) {
        return carried->error;
    }
    // Other exceptions have no number of their own, but 0 would mean success.
    return newChain(errors::notSupported);
}

CString CZReturnException::message() const {
    CString text;
    getErrorMessageText(error, text).ignore();
    return text;
}

ErrorNumber errorCodeFromException(const CException& exception) {
    try {
        return setCurrentError(CZErrorInfoPtr::fromException(exception));
    } catch (const std::bad_alloc&) {
        return setCurrentError(sharedErrorInfo(errors::memoryFull));
    }
}

ErrorNumber errorCodeFromCurrentException() {
    try {
        throw;
    } catch (const CException& exception) {
        return errorCodeFromException(exception);
    } catch (const std::bad_alloc&) {
        return errorCodeFromException(CMemoryException());
    } catch (const std::length_error&) {
        return errorCodeFromException(CMemoryException());
    } catch (...) {
        return errorCodeFromException(CException());
    }
}

void throwError(const CZErrorInfoPtr& error) {
    if (!error) return;
    if (error->hasCode(errors::memoryFull)) throw CMemoryException();
    if (error->hasCode(errors::resourcesExhausted)) throw CResourceException();
    if (error->hasCode(errors::notImplemented)) throw CNotSupportedException();
    // Throws the error itself if it has a detail text, which the exceptions below can't contain.
    if (!error->detail().empty() && !objectCast<CZOleErrorInfo>(error.get())) throw CZReturnException(error);
    const ErrorNumber code = error->code();
    if (archiveCauses.holds(code)) {
        throw CArchiveException(static_cast<CArchiveException::Cause>(code.value() - archiveCauses.first));
    }
    if (code == errors::oleFailed) {
        const auto* ole = objectCast<CZOleErrorInfo>(error.get());
        throw COleException(ole ? ole->status() : E_FAIL);
    }
    if (fileCauses.holds(code)) {
        throw CFileException(static_cast<CFileException::Cause>(code.value() - fileCauses.first));
    }
    throw CZReturnException(error);
}

void throwCurrentError() {
    throwError(getCurrentError());
}

void throwErrorCode(ErrorNumber code) {
    throwError(ensureCurrentError(code));
}

}  // namespace varnock
