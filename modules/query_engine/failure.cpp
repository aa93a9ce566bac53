#include "query_engine/failure.h"

#include <new>
#include <vector>

#include "platform/com/error_info.h"
#include "platform/com/interface_object.h"
#include "platform/text/code_page.h"

namespace varnock::engine {

namespace {

// The error records of a failure. `databaseFailed` comes first, because only its message has a place for the
// reason. A more specific result follows.
class ErrorRecords final : public InterfaceObject<QEErrorRecords> {
public:
    explicit ErrorRecords(const Failure& failure) {
        records_.push_back({engine_result::databaseFailed, failure.reason});
        if (failure.result != engine_result::databaseFailed) records_.push_back({failure.result, {}});
    }
    std::span<const QEErrorRecord> records() override { return records_; }

private:
    std::vector<QEErrorRecord> records_;
};

class ErrorObject final : public InterfaceObject<IErrorInfo> {
public:
    explicit ErrorObject(const Failure& failure) : records_(new ErrorRecords(failure)) {}

    HRESULT QueryInterface(const IID& id, void** out) override {
        return id == QEErrorRecords::iid ? records_->QueryInterface(id, out)
                                         : InterfaceObject::QueryInterface(id, out);
    }
    HRESULT GetGUID(GUID* out) override { return answer(out, GUID{}); }
    HRESULT GetSource(BSTR* out) override { return answerText(out, u"Query Engine"); }
    HRESULT GetDescription(BSTR* out) override {
        return answerText(out, records_->records().front().description);
    }
    HRESULT GetHelpFile(BSTR* out) override { return answer(out, BSTR{}); }
    HRESULT GetHelpContext(DWORD* out) override { return answer(out, DWORD{0}); }

private:
    template <class T>
    static HRESULT answer(T* out, T value) {
        if (!out) return E_POINTER;
        *out = value;
        return S_OK;
    }
    static HRESULT answerText(BSTR* out, TextView text) {
        return out ? answering([&] { *out = Variant(text).detach().text; }) : E_POINTER;
    }

    CountedPtr<QEErrorRecords> records_;
};

}  // namespace

HRESULT resultOfCurrentException() noexcept {
    setErrorInfo(nullptr);
    try {
        Failure failure{E_UNEXPECTED, {}};
        try {
            throw;
        } catch (const Failure& thrown) {
            failure = thrown;
        } catch (const std::bad_alloc&) {
            return E_OUTOFMEMORY;
        } catch (const std::exception& thrown) {
            failure = {engine_result::databaseFailed, fromUtf8(thrown.what())};
        }
        setErrorInfo(CountedPtr<IErrorInfo>(new ErrorObject(failure)).get());
        return failure.result;
    } catch (...) {
        return E_UNEXPECTED;
    }
}

}  // namespace varnock::engine
