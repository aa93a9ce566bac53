// The argument types of the host classes, which reject wrong arguments at compile time.
#pragma once

#include "platform/hosts/value.h"

namespace varnock::host {

// Accepts only a bool, because a text or a number would otherwise silently become true.
class Flag {
public:
    template <std::same_as<bool> Bool>
    Flag(Bool value) noexcept : value_(variantBool(value)) {}
    operator VARIANT_BOOL() const noexcept { return value_; }

private:
    VARIANT_BOOL value_;
};

// Accepts an object of `Class`, or of any other class with the same interface.
template <class Class>
class Given {
public:
    using Interface = typename Class::Interface;

    Given(const Object& object) {
        if (object) object_ = object.as<Interface>();
    }
    operator Interface*() const noexcept { return object_.get(); }

private:
    CountedPtr<Interface> object_;
};

// Accepts a field of the report, or its name as formulas write it: "{Orders.Region}".
class GivenField {
public:
    GivenField(const Object& field);
    template <calling::Text Name>
    GivenField(const Name& name) : field_(named(name)) {}
    operator IDispatch*() const noexcept { return field_.get(); }

private:
    static CountedPtr<IDispatch> named(std::string_view name);

    CountedPtr<IDispatch> field_;
};

}  // namespace varnock::host

namespace varnock::calling {

// Converts a text to a BSTR for a call. A text whose `data()` is null counts as an omitted argument.
class SentText {
public:
    explicit SentText(std::string_view text);
    operator BSTR() const noexcept { return text_.get(); }

private:
    Bstr text_;
};

CY currency(double amount);

}  // namespace varnock::calling
