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

    // Returns the error for a caught exception.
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
    // Whether the cause is a failure of the machine (`isFailureOfMachine`) or a cancelled job, so that the
    // error says nothing about the report or its data.
    bool isOfMachine() const noexcept;

    // Returns the message of the innermost record, even if it is empty.
    CString getMessage() const;
    // Returns the message of this record alone. Derived classes may have texts of their own.
    virtual CString formatMessage() const;
    // Gets the message of the innermost record that has one, and returns that record's code.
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
// Returns the current error's code if it is a failure of the machine (`isFailureOfMachine`), else none.
ErrorNumber currentFailureOfMachine();
// Records the error with its cause (0: none) as the current error, and returns its code.
ErrorNumber setError(ErrorNumber code, ErrorNumber cause = 0, const CString& detail = {});
ErrorNumber setErrorWithCause(ErrorNumber code, const CZErrorInfoPtr& cause, const CString& detail = {});
CZErrorInfoPtr createErrorInfo(ErrorNumber code, const CZErrorInfoPtr& cause, const CString& detail);
// Returns the shared record of `notImplemented`, `memoryFull` or `resourcesExhausted`, which needs no memory.
// None for other codes.
CZErrorInfoPtr sharedErrorInfo(ErrorNumber code);
// Gets the message of the chain, and returns the code that it belongs to. Empty and 0 if `error` is null.
ErrorNumber getErrorMessageText(const CZErrorInfoPtr& error, CString& text);

// Records the error for a caught exception and returns its code, which is never 0.
ErrorNumber errorCodeFromException(const CException& exception);
void throwError(const CZErrorInfoPtr& error);
void throwCurrentError();
void throwErrorCode(ErrorNumber code);
inline void orThrow(ErrorNumber error) {
    if (error) throwErrorCode(error);
}
ErrorNumber hresultToErrorCode(HRESULT result);
// Records the error for the exception that is being handled, and returns its code. Only for catch clauses.
ErrorNumber errorCodeFromCurrentException();

// Runs the operation and turns any exception into an error number, as no exception may leave the engine. The
// operation returns an ErrorNumber or nothing.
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
