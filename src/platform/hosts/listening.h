// Events of the library's objects, which functions of the host handle.
#pragma once

#include "platform/hosts/value.h"

namespace varnock {

namespace calling {

class EventHandler {
public:
    virtual ~EventHandler() = default;
    // Calls the host's function with the event's arguments. They are stored in reverse order: the second
    // argument is at `first - 1`.
    virtual void handle(const VARIANT* first) = 0;

protected:
    static host::Value read(const VARIANT& argument);
    static void write(const VARIANT& reference, const host::Value& value);
};

// Whether the function can handle an event with these parameters. It may also have no parameters at all.
template <class Function, class... Parameters>
concept Hears = std::invocable<Function&, Parameters...> || std::invocable<Function&>;

template <class Function, class... Parameters>
class FunctionHandler : public EventHandler {
public:
    explicit FunctionHandler(Function function) : function_(std::move(function)) {}

private:
    // An argument of the function. If the function takes it by reference, its new value is passed back to the
    // library.
    template <class Parameter>
    struct Argument {
        explicit Argument(const VARIANT& argument)
            : given(argument), value(read(argument).template as<std::remove_cvref_t<Parameter>>()) {}
        void writeBack() const {
            if constexpr (std::is_lvalue_reference_v<Parameter>) write(given, value);
        }

        const VARIANT& given;
        std::remove_cvref_t<Parameter> value;
    };

    void handle(const VARIANT* first) override {
        if constexpr (std::invocable<Function&, Parameters...>) {
            const auto call = [this](Argument<Parameters>... arguments) {
                function_(arguments.value...);
                (arguments.writeBack(), ...);
            };
            [&]<int... place>(std::integer_sequence<int, place...>) {
                call(Argument<Parameters>(first[-place])...);
            }
            (std::make_integer_sequence<int, sizeof...(Parameters)>());
        } else {
            function_();
        }
    }

    Function function_;
};

class EventSink;

}  // namespace calling

namespace host {

// Calls the handler of an event for as long as this object exists. An exception from the handler cancels the
// running job, and the host's call that started the job rethrows it.
class [[nodiscard("the handler is called only while this object exists")]] Listening {
public:
    // Takes ownership of the handler.
    Listening(const Object& source, const IID& events, DISPID event, calling::EventHandler* handler);
    Listening(Listening && other) noexcept;
    Listening& operator=(Listening other) noexcept;
    ~Listening();

private:
    CountedPtr<IConnectionPoint> point_;
    CountedPtr<calling::EventSink> sink_;
    DWORD cookie_ = 0;
};

}  // namespace host

namespace calling {

template <class... Parameters, class Function>
host::Listening listen(const host::Object& source, const IID& events, DISPID event, Function function) {
    return {source, events, event, new FunctionHandler<Function, Parameters...>(std::move(function))};
}

}  // namespace calling

}  // namespace varnock
