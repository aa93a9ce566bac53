#include "database/engine/engine_errors.h"

#include "database/engine/engine_results.h"
#include "foundation/errors/error_chain.h"
#include "platform/com/error_info.h"

namespace varnock {

namespace {

struct EngineResultRange {
    DWORD first;
    DWORD last;
    ErrorNumber error;
};

// The first range that contains the result is used.
constexpr EngineResultRange engineResults[] = {
    {0x80004001, 0x80004001, errors::notImplemented},
    {0x8000FFFF, 0x8000FFFF, errors::notSupported},
    {0x8007000E, 0x8007000E, errors::memoryFull},
    {0x80070057, 0x80070057, errors::engineError},
    {0x80049000, 0x80049000, errors::logonFailed},
    {0x80049002, 0x80049002, errors::rowsetNotOpened},
    {0x80049024, 0x80049024, errors::rowsetNotOpened},
    {0x80049005, 0x80049005, errors::databaseNotLoaded},
    {0x80049100, 0x80049100, errors::dataObjectNotOpened},
    {0x80049204, 0x80049206, errors::dataObjectNotOpened},
    {0x80049003, 0x80049009, errors::engineError},
    {0x80049010, 0x80049019, errors::engineError},
    {0x80049020, 0x80049023, errors::engineError},
    {0x80049101, 0x80049106, errors::engineError},
    {0x80049200, 0x80049209, errors::engineError},
    {0x80049210, 0x80049210, errors::engineError},
};

// Chooses between the two general errors: `engineError`, whose message contains the text, or
// `unknownEngineError` if the text is empty. Returns any other error unchanged.
ErrorNumber generalErrorFor(const CString& text, ErrorNumber error) {
    if (error != errors::engineError && error != errors::unknownEngineError) return error;
    return text.empty() ? errors::unknownEngineError : errors::engineError;
}

CString textOfErrorInfo(IErrorInfo& info, HRESULT (IErrorInfo::*get)(BSTR*)) {
    Variant text;
    if (succeeded((info.*get)(&text.text))) text.vt = VT_BSTR;
    return text.textView();
}

}  // namespace

ErrorNumber mapQueryEngineErrorToMessage(HRESULT result) {
    if (succeeded(result)) return errors::none;
    const auto code = static_cast<DWORD>(result);
    for (const EngineResultRange& range : engineResults) {
        if (code >= range.first && code <= range.last) return range.error;
    }
    return errors::unknownEngineError;
}

ErrorNumber reportQueryEngineError(HRESULT result) {
    if (succeeded(result)) return errors::none;
    if (result == E_ABORT) return setError(errors::userCancelled);
    ErrorNumber answer = mapQueryEngineErrorToMessage(result);
    const CountedPtr<IErrorInfo> info = getErrorInfo();
    if (!info) return setError(generalErrorFor({}, answer));

    ErrorNumber recorded;
    if (const auto collection = queryInterface<QEErrorRecords>(info.get())) {
        for (const QEErrorRecord& record : collection->records()) {
            const ErrorNumber mapped = mapQueryEngineErrorToMessage(record.result);
            const ErrorNumber error = generalErrorFor(record.description, mapped);
            if (answer == mapped) answer = error;
            if (error) recorded = setError(error, recorded, record.description);
        }
    }
    // Makes `answer` the outermost error, with the recorded ones as its causes, because callers pass the
    // returned error on as the cause of their own.
    if (recorded) return recorded == answer ? answer : setError(answer, recorded);

    const CString description = textOfErrorInfo(*info, &IErrorInfo::GetDescription);
    const CString source = description.empty() ? CString() : textOfErrorInfo(*info, &IErrorInfo::GetSource);
    return setError(answer, errors::none, source.empty() ? description : source + u": " + description);
}

}  // namespace varnock
