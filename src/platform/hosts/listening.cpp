#include "platform/hosts/listening.h"

#include <exception>
#include <memory>

#include "platform/com/interface_object.h"

namespace varnock {

namespace {

thread_local std::exception_ptr thrownByHandler;

// Calls a member by its name. Returns false if the object has no such member or the call fails.
bool invokeByName(IDispatch& object, const char16_t* name, WORD kind, VARIANT* answer) {
    DISPID id = 0;
    DISPPARAMS none;
    return succeeded(object.GetIDsOfNames({}, &name, 1, 0, &id)) &&
           succeeded(object.Invoke(id, {}, 0, kind, &none, answer, nullptr, nullptr));
}

// Cancels the job of the report to which the object belongs. The report is the object itself or one of its
// parents.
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

// Calls the host's handler for an event. If a handler throws, no more handlers are called on its thread until
// `throwIfFailed` has rethrown the exception to the host.
class EventSink final : public InterfaceObject<IDispatch> {
public:
    EventSink(IUnknown* source, DISPID event, std::unique_ptr<EventHandler> handler)
        : source_(source), event_(event), handler_(std::move(handler)) {}

    // Ends the calls to the host's handler. An event that is just being fired may still call `Invoke`, which
    // then does nothing.
    void close() noexcept { source_ = nullptr; }

    HRESULT GetTypeInfoCount(ULONG* count) override {
        *count = 0;
        return S_OK;
    }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo** out) override {
        *out = nullptr;
        return E_NOTIMPL;
    }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const*, ULONG, LCID, DISPID*) override {
        return DISP_E_UNKNOWNNAME;
    }
    HRESULT Invoke(DISPID event, const IID&, LCID, WORD, DISPPARAMS* given, VARIANT*, EXCEPINFO*,
                   ULONG*) override {
        if (event != event_ || !source_ || thrownByHandler) return S_OK;
        // Keeps the source alive, because the handler may stop listening.
        const CountedPtr<IUnknown> source(source_);
        try {
            handler_->handle(given->arguments + given->count - 1);
        } catch (...) {
            thrownByHandler = std::current_exception();
            cancelJobOf(source.get());
        }
        return S_OK;
    }

private:
    // Not a counted reference, because only an existing object fires events. Null after `close`.
    IUnknown* source_;
    const DISPID event_;
    const std::unique_ptr<EventHandler> handler_;
};

host::Value EventHandler::read(const VARIANT& argument) {
    host::Value value;
    throwIfFailed(variantCopyIndirect(*value.out(), argument));
    return value;
}

void EventHandler::write(const VARIANT& reference, const host::Value& value) {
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

Listening::Listening(const Object& source, const IID& events, DISPID event, calling::EventHandler* handler) {
    std::unique_ptr<calling::EventHandler> owned(handler);
    sink_ = new calling::EventSink(source.as<IUnknown>().get(), event, std::move(owned));
    throwIfFailed(source.as<IConnectionPointContainer>()->FindConnectionPoint(events, point_.out()));
    throwIfFailed(point_->Advise(sink_.get(), &cookie_));
}

Listening::Listening(Listening&& other) noexcept = default;

Listening& Listening::operator=(Listening other) noexcept {
    point_.swap(other.point_);
    sink_.swap(other.sink_);
    std::swap(cookie_, other.cookie_);
    return *this;
}

Listening::~Listening() {
    if (!point_) return;
    sink_->close();
    point_->Unadvise(cookie_);
}

}  // namespace host

}  // namespace varnock
