// All that a C++ host needs of the Varnock report run-time library; docs/hosts.md tells how it is used.
//
// The interfaces can be called as they are. Ref::call spares a host what every call would repeat:
//
//     const auto report = varnock::createApplication().call(&IApplication::OpenReport, "sales.rpt");
//     report.call(&IReport::put_RecordSelectionFormula, "{Orders.Amount} > 100");
//     const std::string title = report.call(&IReport::get_ReportTitle);
#pragma once

#include <string>
#include <tuple>
#include <utility>

#include "automation/host_classes.h"
#include "automation/server/create_object.h"
#include "platform/com/error_info.h"
#include "platform/com/persistence.h"
#include "platform/com/safe_array.h"
#include "platform/com/stock_objects.h"
#include "platform/hosts/arguments.h"
#include "platform/hosts/elements.h"
#include "platform/hosts/listening.h"
#include "platform/text/code_page.h"

namespace varnock {

// The former way to call, until everything uses the classes of varnock::host.
using CallError = host::Error;
using host::Omitted;
using host::omitted;

template <class Interface>
class Ref;

namespace calling {

template <class T>
concept Object = std::is_base_of_v<IUnknown, T>;

// What stands for a parameter of that type while the call lasts.
template <class Parameter>
struct Passed {
    Passed(Omitted = {}) {}
    template <class Given>
    Passed(Given given) : value(static_cast<Parameter>(given)) {}
    Passed(bool given) : value(static_cast<Parameter>(variantBool(given))) {}
    Parameter get() const { return value; }

    Parameter value{};
};

template <>
struct Passed<CY> {
    Passed(double given) : value{static_cast<std::int64_t>(given * 10000 + (given < 0 ? -0.5 : 0.5))} {}
    CY get() const { return value; }

    CY value;
};

template <>
struct Passed<BSTR> {
    Passed(Omitted = {}) {}
    Passed(std::string_view given) : value(fromUtf8(given)) {}
    Passed(TextView given) : value(given) {}
    BSTR get() const { return value.get(); }

    Bstr value;
};

template <Object Interface>
struct Passed<Interface*> {
    template <class Given>
    Passed(const CountedPtr<Given>& given) : value(queryInterface<Interface>(given.get())) {}
    Interface* get() const { return value.get(); }

    CountedPtr<Interface> value;
};

template <>
struct Passed<VARIANT> {
    Passed(Omitted = {}) : value(Variant::missing()) {}
    Passed(const VARIANT& given) : value(given) {}
    template <std::same_as<host::Value> Given>
    Passed(const Given& given) : value(given.variant()) {}
    Passed(const char* given) : value(fromUtf8(given)) {}
    Passed(std::string_view given) : value(fromUtf8(given)) {}
    Passed(const char16_t* given) : value(given) {}
    Passed(bool given) : value(given) {}
    Passed(LONG given) : value(given) {}
    Passed(double given) : value(given) {}
    template <class Given>
    Passed(const CountedPtr<Given>& given) : value(queryInterface<IDispatch>(given.get()).get()) {}
    VARIANT get() const { return value; }

    Variant value;
};

// What a host gets for a member's result.
template <class Result>
Result adopted(Result result) {
    return result;
}
template <Object Interface>
Ref<Interface> adopted(Interface* result) {
    return CountedPtr<Interface>::adopt(result);
}
inline std::string adopted(BSTR result) {
    Bstr owned;
    *owned.out() = result;
    return toUtf8(owned.view());
}
inline Variant adopted(VARIANT result) {
    return Variant::adopt(result);
}

template <class Parameter>
inline constexpr bool isResult = std::is_pointer_v<Parameter> && !std::is_same_v<Parameter, BSTR> &&
                                 !Object<std::remove_pointer_t<Parameter>>;

}  // namespace calling

// A counted reference to an object of the library.
template <class Interface>
class Ref : public CountedPtr<Interface> {
public:
    Ref(CountedPtr<Interface> object = {}) noexcept : CountedPtr<Interface>(std::move(object)) {}

    // The same object by another of its interfaces.
    template <class Other>
    Ref<Other> as() const {
        const Ref<Other> other = queryInterface<Other>(this->get());
        if (!other) throw CallError(E_NOINTERFACE);
        return other;
    }

    // Takes texts as UTF-8 or UTF-16, and plain values and objects for variants; optional arguments at the
    // end may be left out. Answers the member's result: an object as a Ref, a text as UTF-8. A member without
    // a result answers this object, for the next call. Throws CallError.
    template <class Owner, class... Parameters, class... Given>
    auto call(HRESULT (Owner::*member)(Parameters...), const Given&... given) const {
        constexpr std::size_t count = sizeof...(Parameters);
        static_assert(sizeof...(Given) <= count, "too many arguments");
        using Last = std::tuple_element_t<count, std::tuple<void, Parameters...>>;
        if constexpr (calling::isResult<Last> && sizeof...(Given) < count) {
            std::remove_pointer_t<Last> result{};
            pass(member, std::make_index_sequence<count - 1>(), std::tie(given...), &result);
            return calling::adopted(result);
        } else {
            pass(member, std::make_index_sequence<count>(), std::tie(given...));
            return *this;
        }
    }

private:
    template <class Owner, class... Parameters, std::size_t... place, class Given, class... Result>
    void pass(HRESULT (Owner::*member)(Parameters...), std::index_sequence<place...>, const Given& given,
              Result... result) const {
        if (!*this) throw CallError(E_POINTER);
        throwIfFailed((this->get()->*member)(
            argument<std::tuple_element_t<place, std::tuple<Parameters...>>, place>(given).get()...,
            result...));
    }
    template <class Parameter, std::size_t place, class Given>
    static calling::Passed<Parameter> argument(const Given& given) {
        if constexpr (place < std::tuple_size_v<Given>) {
            return calling::Passed<Parameter>(std::get<place>(given));
        } else {
            return omitted;
        }
    }
};

// A host's first object. The last one unloads the library's modules, so a server keeps one for its lifetime.
inline Ref<IApplication> createApplication() {
    return createObject<IApplication>(CLSID_Application);
}

using host::arrayOf;

}  // namespace varnock
