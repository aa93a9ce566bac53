// Events of the library's objects, as functions of the host hear them.
#pragma once

#include "platform/com/interface_object.h"
#include "platform/hosts/value.h"

namespace varnock {

namespace calling {

// Hears one event. What the handler throws ends the job that runs and comes out of the host's call that ran
// it; until then no handler of the thread hears anything more.
class EventSink : public InterfaceObject<IDispatch> {
public:
    HRESULT GetTypeInfoCount(ULONG* count) override;
    HRESULT GetTypeInfo(ULONG index, LCID locale, ITypeInfo** out) override;
    HRESULT GetIDsOfNames(const IID& reserved, const char16_t* const* names, ULONG count, LCID locale,
                          DISPID* ids) override;
    HRESULT Invoke(DISPID event, const IID& reserved, LCID locale, WORD flags, DISPPARAMS* given,
                   VARIANT* result, EXCEPINFO* exception, ULONG* argumentError) override;

    // None while nobody listens.
    IUnknown* source = nullptr;
    DISPID heard = 0;

protected:
    static host::Value read(const VARIANT& argument);
    static void write(const VARIANT& reference, const host::Value& value);

private:
    // The first argument stands last.
    virtual void handle(const VARIANT* first) = 0;
};

template <class Handler, class... Parameters>
class HandlerSink : public EventSink {
public:
    explicit HandlerSink(Handler handler) : handler_(std::move(handler)) {}

private:
    template <class Parameter>
    struct Argument {
        explicit Argument(const VARIANT& argument)
            : given(argument), value(read(argument).template as<std::remove_cvref_t<Parameter>>()) {}
        void writeBack() const {
            if constexpr (!std::is_const_v<std::remove_reference_t<Parameter>> &&
                          std::is_reference_v<Parameter>)
                write(given, value);
        }

        const VARIANT& given;
        std::remove_cvref_t<Parameter> value;
    };

    void handle(const VARIANT* first) override {
        const auto pass = [this](Argument<Parameters>... arguments) {
            handler_(arguments.value...);
            (arguments.writeBack(), ...);
        };
        [&]<std::ptrdiff_t... place>(std::integer_sequence<std::ptrdiff_t, place...>) {
            pass(Argument<Parameters>(first[-place])...);
        }
        (std::make_integer_sequence<std::ptrdiff_t, sizeof...(Parameters)>());
    }

    Handler handler_;
};

}  // namespace calling

namespace host {

// The handler of an event hears it for as long as this lives.
class [[nodiscard("the handler hears nothing once this is gone")]] Listening {
public:
    Listening(const Object& source, const IID& events, DISPID event, CountedPtr<calling::EventSink> sink);
    Listening(Listening && other) noexcept = default;
    Listening& operator=(Listening other) noexcept;
    ~Listening();

private:
    CountedPtr<IConnectionPoint> point_;
    CountedPtr<calling::EventSink> sink_;
    DWORD cookie_ = 0;
};

}  // namespace host

namespace calling {

template <class... Parameters, class Handler>
host::Listening listen(const host::Object& source, const IID& events, DISPID event, Handler handler) {
    return {source, events, event, new HandlerSink<Handler, Parameters...>(std::move(handler))};
}

}  // namespace calling

}  // namespace varnock
