/*
 * Wraps a text in an automation object, whose get_Text gives each caller a newly allocated copy.
 * The argument binder creates one when a host passes a text where any object is accepted.
 */
#include "platform/com/field_name.h"

#include <new>

#include "platform/com/automates.h"
#include "platform/com/stock_objects_interfaces.h"

namespace varnock {

namespace {

class FieldName final : public Automates<CCmdTarget, IFieldName> {
public:
    explicit FieldName(TextView name) : name_(name) {}

    HRESULT get_Text(BSTR* out) override {
        if (!out) return E_POINTER;
        *out = allocateBstr(name_);
        return *out ? S_OK : E_OUTOFMEMORY;
    }

private:
    CString name_;
};

}  // namespace

CountedPtr<IDispatch> createFieldName(TextView name) noexcept {
    // The function is noexcept, so a failed allocation has to end here as an empty pointer.
    try {
        return CountedPtr<IDispatch>(new FieldName(name));
    } catch (const std::bad_alloc&) {
        return {};
    }
}

}  // namespace varnock
