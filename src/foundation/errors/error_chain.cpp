/*
 * Builds error records, links each to its cause and finds codes and messages along the chain.
 * Setting an error first makes sure that the cause is the thread's current error, then puts a new
 * record on top of it and makes that one current. Records are reference counted and their code,
 * cause and detail stay as created, so several chains can share a tail. When memory runs out, a
 * record that already exists takes the place of a new one.
 */
#include "foundation/errors/error_chain.h"

#include <algorithm>
#include <new>

#include "foundation/errors/machine_failures.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/text/message_texts.h"
#include "platform/threads/job_cancel.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZErrorInfo, CZObject)
VARNOCK_CLASS_RECORD(CZOleErrorInfo, CZErrorInfo)

namespace {

// An error record that is created before memory runs short, and is never freed.
class SharedRecord {
public:
    // The record lives in `storage_`, not on the heap. This extra reference keeps its count above
    // 0, so that `release` never deletes it.
    explicit SharedRecord(ErrorNumber code) : record_(new (storage_) CZErrorInfo(code, {}, {})) {
        record_->addRef();
    }
    // A copy's `record_` would point into the storage of the original.
    SharedRecord(const SharedRecord&) = delete;
    CZErrorInfo* get() const noexcept { return record_; }

private:
    alignas(CZErrorInfo) std::byte storage_[sizeof(CZErrorInfo)];
    CZErrorInfo* record_;
};

// Errors that aren't logged: they only tell that a file or a search has ended, or that another reader must
// read the file.
constexpr ErrorNumber unlogged[] = {errors::endOfFile, errors::noMoreFiles, errors::invalidRecord,
                                    errors::recordNotFound, errors::notOldestReport};

void logNewError(ErrorNumber code, const CString& detail) {
    if (std::ranges::find(unlogged, code) != std::end(unlogged)) return;
    DiagnosticsEvent event(u"Creating new error object", true);
    // Formats the message only if the event is written.
    if (!event.isWritten()) return;
    CString message;
    loadFormattedMessage(message, code.value(), detail);
    event.logInt(u"Code", code.value());
    event.logString(u"Error message", message);
}

CString oleDetail(HRESULT status) {
    constexpr TextView prefix = u"OLE Error 0x";
    CString text(prefix);
    // Takes four bits at a time from the top, so leading zeros are kept: 0x80004005 gives "OLE
    // Error 0x80004005".
    for (int shift = 28; shift >= 0; shift -= 4) {
        text += u"0123456789ABCDEF"[(static_cast<DWORD>(status) >> shift) & 0xF];
    }
    return text;
}

}  // namespace

CZErrorInfo::CZErrorInfo(ErrorNumber code, CZErrorInfoPtr cause, CString detail)
    : code_(code), cause_(std::move(cause)), detail_(std::move(detail)) {}

// Each record in the loop loses its cause before it is freed, so its own destructor finds nothing
// left to walk.
CZErrorInfo::~CZErrorInfo() {
    // Frees the causes one by one, up to the first that is still used elsewhere, because recursion through a
    // long chain could exhaust the stack.
    CZErrorInfoPtr next = std::move(cause_);
    while (next && next->count_ == 1) next = std::move(next->cause_);
}

void CZErrorInfo::addRef() noexcept {
    ++count_;
}

void CZErrorInfo::release() noexcept {
    if (--count_ == 0) delete this;
}

bool CZErrorInfo::hasCode(ErrorNumber code) const noexcept {
    for (const CZErrorInfo* record = this; record; record = record->cause_.get()) {
        if (record->code_ == code) return true;
    }
    return false;
}

// Compares codes, not records: true if the two chains have any code in common. False for null.
bool CZErrorInfo::chainContains(const CZErrorInfo* other) const noexcept {
    for (; other; other = other->cause_.get()) {
        if (hasCode(other->code_)) return true;
    }
    return false;
}

ErrorNumber CZErrorInfo::rootCode() const noexcept {
    const CZErrorInfo* record = this;
    while (record->cause_) record = record->cause_.get();
    return record->code_;
}

bool CZErrorInfo::isOfMachine() const noexcept {
    const CZErrorInfo* record = this;
    while (record && !isFailureOfMachine(record->code_)) record = record->cause_.get();
    // A cancelled job counts whatever the chain contains.
    return record || isJobCancelled();
}

CString CZErrorInfo::getMessage() const {
    const CZErrorInfo* record = this;
    while (record->cause_) record = record->cause_.get();
    return record->formatMessage();
}

CString CZErrorInfo::formatMessage() const {
    constexpr LONG detailsMessage = 4445;
    CString text;
    loadFormattedMessage(text, code_.value(), detail_);
    // Adds the detail on a second line only if the message doesn't show it already. An empty
    // message stays empty, by which `formatChainMessage` knows to try the next record.
    if (!text.empty() && !detail_.empty() && text.find(detail_) < 0) {
        CString details;
        loadFormattedMessage(details, detailsMessage, detail_);
        text += u'\n';
        text += details;
    }
    return text;
}

ErrorNumber CZErrorInfo::formatChainMessage(CString& text) const {
    std::vector<const CZErrorInfo*> records;
    // Collected from newest to innermost and then taken from the back, so the innermost message
    // wins. If all are empty, the text stays empty and the code is this record's.
    for (const CZErrorInfo* record = this; record; record = record->cause_.get()) records.push_back(record);
    for (; !records.empty(); records.pop_back()) {
        text = records.back()->formatMessage();
        if (!text.empty()) return records.back()->code_;
    }
    return code_;
}

CZOleErrorInfo::CZOleErrorInfo(HRESULT status)
    : CZErrorInfo(errors::oleFailed, {}, oleDetail(status)), status_(status) {}

CZErrorInfoPtr sharedErrorInfo(ErrorNumber code) {
    static const SharedRecord records[]{SharedRecord(errors::notImplemented),
                                        SharedRecord(errors::memoryFull),
                                        SharedRecord(errors::resourcesExhausted)};
    for (const SharedRecord& record : records) {
        if (record.get()->code() == code) return CZErrorInfoPtr(record.get());
    }
    return {};
}

// Returns null only for code 0 or if no shared record fits. Logging is inside the `try` because it
// builds texts, which can run out of memory too. The record returned then is the cause or
// `memoryFull`, so its code may differ from `code`.
CZErrorInfoPtr createErrorInfo(ErrorNumber code, const CZErrorInfoPtr& cause, const CString& detail) {
    if (!code) return {};
    try {
        logNewError(code, detail);
        return CZErrorInfoPtr(new CZErrorInfo(code, cause, detail));
    } catch (const std::bad_alloc&) {
        return cause ? cause : sharedErrorInfo(errors::memoryFull);
    }
}

// Code 0 clears the current error. A current error with this code is kept together with its
// causes; any other becomes the cause of a new record.
CZErrorInfoPtr ensureCurrentError(ErrorNumber code) {
    if (!code) {
        clearCurrentError();
        return {};
    }
    CZErrorInfoPtr current = getCurrentError();
    if (!current || current->code() != code) {
        current = createErrorInfo(code, current, {});
        setCurrentError(current).ignore();
    }
    return current;
}

ErrorNumber currentFailureOfMachine() {
    const CZErrorInfoPtr current = getCurrentError();
    // Looks at the newest record only, whereas `isOfMachine` searches the causes too.
    return current && isFailureOfMachine(current->code()) ? current->code() : errors::none;
}

ErrorNumber setError(ErrorNumber code, ErrorNumber cause, const CString& detail) {
    // If the current error is C, setting A with cause B gives the chain A, B, C. With cause 0, the
    // current error is cleared first and A stands alone.
    return setErrorWithCause(code, ensureCurrentError(cause), detail);
}

ErrorNumber setErrorWithCause(ErrorNumber code, const CZErrorInfoPtr& cause, const CString& detail) {
    setCurrentError(createErrorInfo(code, cause, detail)).ignore();
    // Returns the requested code even if a substitute record was stored for lack of memory.
    return code;
}

ErrorNumber getErrorMessageText(const CZErrorInfoPtr& error, CString& text) {
    text.clear();
    return error ? error->formatChainMessage(text) : errors::none;
}

ErrorNumber hresultToErrorCode(HRESULT result) {
    if (result == S_OK) return errors::none;
    const bool noMemory = result == STG_E_INSUFFICIENTMEMORY || result == E_OUTOFMEMORY;
    // Results other than `S_OK` and the two for lack of memory share one code.
    return noMemory ? errors::memoryFull : errors::notSupported;
}

}  // namespace varnock
