// Calls the objects of the map control. Results free themselves, and failures are thrown.
#pragma once

#include <tuple>

#include "charts/maps/map_control_protocol.h"
#include "foundation/errors/error_chain.h"
#include "platform/storage/read_failures.h"

namespace varnock {

// Thrown if the control refused a call, or if the object to call is missing.
struct MapCallFailure {};

// Throws if a call has failed. Errors such as too little memory are thrown as COleException, because the next
// attempt may succeed.
inline void checkMapCall(HRESULT result) {
    if (isFailureOfMachine(result)) throw COleException(result);
    if (failed(result)) throw MapCallFailure{};
}

// Runs an operation of the host, which ends at the first call that the control refuses. That isn't an error.
template <class Operation>
ErrorNumber guardedMapCall(Operation&& operation) {
    return guarded([&]() -> ErrorNumber {
        try {
            if constexpr (std::is_void_v<decltype(operation())>) {
                operation();
            } else {
                return operation();
            }
        } catch (const MapCallFailure&) {
            // Ignores the failure: the map keeps what it had, and the report continues.
        }
        return errors::none;
    });
}

// A reference to one of the control's objects, or null. Its members are called like this:
//     map.get(&IMapControl::get_Layers).call(&IMapLayers::RemoveAll);
template <class Interface>
class MapPart {
public:
    MapPart() = default;
    // Takes ownership of the reference.
    explicit MapPart(Interface* object) : object_(CountedPtr<Interface>::adopt(object)) {}

    explicit operator bool() const noexcept { return static_cast<bool>(object_); }
    Interface* pointer() const noexcept { return object_.get(); }
    Variant variant() const { return Variant(static_cast<IDispatch*>(object_.get())); }

    template <class... Parameters, class... Arguments>
    void call(HRESULT (Interface::*member)(Parameters...), const Arguments&... arguments) const {
        checkMapCall(object_ ? (object_.get()->*member)(Passed<Parameters>(arguments).value...) : E_POINTER);
    }

    // Calls a member whose last parameter is its result, and returns the result.
    template <class... Parameters, class... Arguments>
    auto get(HRESULT (Interface::*member)(Parameters...), const Arguments&... arguments) const {
        using Result =
            std::remove_pointer_t<std::tuple_element_t<sizeof...(Arguments), std::tuple<Parameters...>>>;
        Result result{};
        call(member, arguments..., &result);
        if constexpr (std::is_same_v<Result, BSTR>) {
            Bstr text;
            *text.out() = result;
            return text.string();
        } else if constexpr (std::is_same_v<Result, VARIANT>) {
            return Variant::adopt(result);
        } else if constexpr (std::is_pointer_v<Result>) {
            return MapPart<std::remove_pointer_t<Result>>(result);
        } else {
            return result;
        }
    }

private:
    // An argument converted to the type of its parameter, for the duration of the call.
    template <class Parameter>
    struct Passed {
        template <class Argument>
        explicit Passed(const Argument& argument) {
            if constexpr (std::is_same_v<Parameter, BSTR>) {
                value = (owned = Variant(argument)).text;
            } else if constexpr (std::is_same_v<Parameter, VARIANT>) {
                value = owned = Variant(argument);
            } else if constexpr (std::is_same_v<Argument, bool>) {
                value = variantBool(argument);
            } else if constexpr (requires { argument.pointer(); }) {
                value = argument.pointer();
            } else {
                value = static_cast<Parameter>(argument);
            }
        }

        Variant owned;
        Parameter value{};
    };

    CountedPtr<Interface> object_;
};

// Returns the module's function that creates objects, or null if there is no such module. The module stays
// loaded, with the layer files that it has read.
map::CreateObject* findMapControlModule();

template <class Interface>
MapPart<Interface> createMapPart() {
    void* made = nullptr;
    map::CreateObject* create = findMapControlModule();
    checkMapCall(create ? create(Interface::iid, &made) : E_POINTER);
    return MapPart<Interface>(static_cast<Interface*>(made));
}

// Rounds toward zero, and limits the value to what the type can store.
LONG truncatedMapNumber(double value);

void setFontSize(const MapPart<IMapLook>& look, double points);

}  // namespace varnock
