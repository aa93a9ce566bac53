// Error records, chained from the newest to its innermost cause, and the last error of each thread.
#pragma once

#include <atomic>
#include <type_traits>

#include "foundation/errors/error_number.h"
#include "foundation/objects/object_root.h"
#include "platform/base/counted_ptr.h"
#include "platform/objects/exceptions.h"

namespace varnock {

class CZErrorInfo;

class CZErrorInfoPtr : public CountedPtr<CZErrorInfo> {
public:
    using CountedPtr::CountedPtr;
    CZErrorInfoPtr() = default;
    CZErrorInfoPtr(const CountedPtr<CZErrorInfo>& other) : CountedPtr(other) {}

    // The error that a caught exception stands for.
    static CZErrorInfoPtr fromException(const CException& exception);
};

class CZErrorInfo : public CZObject {
    VARNOCK_RUNTIME_CLASS(CZErrorInfo)

    CZErrorInfo(ErrorNumber code, CZErrorInfoPtr cause, CString detail);
    ~CZErrorInfo() override;

    ErrorNumber code() const noexcept { return code_; }
    const CZErrorInfoPtr& cause() const noexcept { return cause_; }
    const CString& detail() const noexcept { return detail_; }

    bool hasCode(ErrorNumber code) const noexcept;
    bool chainContains(const CZErrorInfo* other) const noexcept;
    ErrorNumber rootCode() const noexcept;
    // `isFailureOfMachine` holds for a record of the chain. What a cancelled job fails with says nothing of
    // the report or its data either.
    bool isOfMachine() const noexcept;

    // The message of the innermost record, of this record alone, and of the innermost record that has one.
    // Kinds of errors with texts of their own override formatMessage.
    CString getMessage() const;
    virtual CString formatMessage() const;
    ErrorNumber formatChainMessage(CString& text) const;

    void addRef() noexcept;
    void release() noexcept;

private:
    ErrorNumber code_;
    CZErrorInfoPtr cause_;
    CString detail_;
    std::atomic<LONG> count_{0};
};

class CZOleErrorInfo : public CZErrorInfo {
    VARNOCK_RUNTIME_CLASS(CZOleErrorInfo)

    explicit CZOleErrorInfo(HRESULT status);
    HRESULT status() const noexcept { return status_; }

private:
    HRESULT status_;
};

// Carries an error through code that unwinds with the class library's exceptions.
class CZReturnException : public CException {
public:
    explicit CZReturnException(CZErrorInfoPtr error) : error(std::move(error)) {}
    CString message() const override;

    CZErrorInfoPtr error;
};

CZErrorInfoPtr getCurrentError();
ErrorNumber setCurrentError(const CZErrorInfoPtr& error);
void clearCurrentError();
CZErrorInfoPtr ensureCurrentError(ErrorNumber code);
// The current error's code if it is a failure of the machine (`isFailureOfMachine`), else none.
ErrorNumber currentFailureOfMachine();
// Records the error on top of its cause (0: none) and answers its code.
ErrorNumber setError(ErrorNumber code, ErrorNumber cause = 0, const CString& detail = {});
ErrorNumber setErrorWithCause(ErrorNumber code, const CZErrorInfoPtr& cause, const CString& detail = {});
CZErrorInfoPtr createErrorInfo(ErrorNumber code, const CZErrorInfoPtr& cause, const CString& detail);
// One of the records of 14593, 14594 and 14595 that exist once in the process and need no memory.
CZErrorInfoPtr sharedErrorInfo(ErrorNumber code);
// Message and code of a chain; empty and 0 for none.
ErrorNumber getErrorMessageText(const CZErrorInfoPtr& error, CString& text);

// Records the error that a caught exception stands for and answers its code; never 0.
ErrorNumber errorCodeFromException(const CException& exception);
void throwError(const CZErrorInfoPtr& error);
void throwCurrentError();
void throwErrorCode(ErrorNumber code);
inline void orThrow(ErrorNumber error) {
    if (error) throwErrorCode(error);
}
ErrorNumber hresultToErrorCode(HRESULT result);
// The error that the exception now being handled stands for; call it in a catch clause only.
ErrorNumber errorCodeFromCurrentException();

// The guarded boundary: runs the operation and turns whatever it throws into an error number.
// The operation answers an ErrorNumber or nothing.
template <class Operation>
ErrorNumber guarded(Operation&& operation) {
    try {
        if constexpr (std::is_void_v<decltype(operation())>) {
            operation();
            return errors::none;
        } else {
            return operation();
        }
    } catch (...) {
        return errorCodeFromCurrentException();
    }
}

}  // namespace varnock
