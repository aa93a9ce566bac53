#include "platform/hosts/listening.h"

#include <exception>

#include "platform/com/error_info.h"

namespace varnock {

namespace {

thread_local std::exception_ptr thrownByHandler;

// False when the object has no such member.
bool invokeByName(IDispatch& object, const char16_t* name, WORD kind, VARIANT* answer) {
    DISPID id = 0;
    DISPPARAMS none;
    return succeeded(object.GetIDsOfNames({}, &name, 1, 0, &id)) &&
           succeeded(object.Invoke(id, {}, 0, kind, &none, answer, nullptr, nullptr));
}

// The report is the object itself, or one of its parents.
void cancelJobOf(IUnknown* object) {
    CountedPtr<IDispatch> asked = queryInterface<IDispatch>(object);
    while (asked && !invokeByName(*asked, u"CancelPrinting", DISPATCH_METHOD, nullptr)) {
        Variant parent;
        invokeByName(*asked, u"Parent", DISPATCH_PROPERTYGET, parent.out());
        asked = parent.vt == VT_DISPATCH ? CountedPtr<IDispatch>(parent.dispatch) : nullptr;
    }
}

}  // namespace

void throwIfFailed(HRESULT result) {
    if (thrownByHandler) std::rethrow_exception(std::exchange(thrownByHandler, nullptr));
    if (failed(result)) throw host::Error(result);
}

namespace calling {

HRESULT EventSink::GetTypeInfoCount(ULONG* count) {
    *count = 0;
    return S_OK;
}

HRESULT EventSink::GetTypeInfo(ULONG, LCID, ITypeInfo** out) {
    *out = nullptr;
    return E_NOTIMPL;
}

HRESULT EventSink::GetIDsOfNames(const IID&, const char16_t* const*, ULONG, LCID, DISPID*) {
    return DISP_E_UNKNOWNNAME;
}

HRESULT EventSink::Invoke(DISPID event, const IID&, LCID, WORD, DISPPARAMS* given, VARIANT*, EXCEPINFO*,
                          ULONG*) {
    if (event != heard || !source || thrownByHandler) return S_OK;
    try {
        handle(given->arguments + given->count - 1);
    } catch (...) {
        thrownByHandler = std::current_exception();
        cancelJobOf(source);
    }
    return S_OK;
}

host::Value EventSink::read(const VARIANT& argument) {
    host::Value value;
    throwIfFailed(variantCopyIndirect(*value.out(), argument));
    return value;
}

void EventSink::write(const VARIANT& reference, const host::Value& value) {
    const auto type = static_cast<VARTYPE>(reference.vt & ~VT_BYREF);
    if (type == VT_VARIANT) {
        throwIfFailed(variantCopy(*static_cast<VARIANT*>(reference.reference), value.variant()));
    } else {
        Variant plain;
        throwIfFailed(variantChangeType(plain, value.variant(), 0, type));
        std::memcpy(reference.reference, &plain.ui8, storedSize(type));
    }
}

}  // namespace calling

namespace host {

Listening::Listening(const Object& source, const IID& events, DISPID event,
                     CountedPtr<calling::EventSink> sink)
    : sink_(std::move(sink)) {
    throwIfFailed(source.as<IConnectionPointContainer>()->FindConnectionPoint(events, point_.out()));
    throwIfFailed(point_->Advise(sink_.get(), &cookie_));
    sink_->heard = event;
    sink_->source = source.as<IUnknown>().get();
}

Listening& Listening::operator=(Listening other) noexcept {
    point_.swap(other.point_);
    sink_.swap(other.sink_);
    std::swap(cookie_, other.cookie_);
    return *this;
}

Listening::~Listening() {
    if (!point_) return;
    // The event that is on its way may still come.
    sink_->source = nullptr;
    point_->Unadvise(cookie_);
}

}  // namespace host

}  // namespace varnock
