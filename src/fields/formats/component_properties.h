// Exchanges the properties of a format with an object of an outside component. One line per property serves
// both directions:
//
//     properties.move(&IOutsideTimeFormat::get_TimeBase, &IOutsideTimeFormat::put_TimeBase, format.timeBase);
//
// If the component fails to return a value, the format keeps its own.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/variant.h"

namespace varnock {

enum class ExchangeDirection : BYTE { read, write };
// Whether a failed call ends the exchange or only skips its own property.
enum class ExchangeFailure : BYTE { isPassedOver, endsExchange };

template <class Interface>
class ComponentProperties {
public:
    ComponentProperties(Interface& component, ExchangeDirection direction,
                        ExchangeFailure failure = ExchangeFailure::isPassedOver)
        : component_(component),
          isReading_(direction == ExchangeDirection::read),
          endsAtFailure_(failure == ExchangeFailure::endsExchange) {}

    bool isReading() const noexcept { return isReading_; }
    // Returns the result of the last call.
    HRESULT result() const noexcept { return result_; }

    void move(HRESULT (Interface::*get)(VARIANT_BOOL*), HRESULT (Interface::*put)(VARIANT_BOOL), bool& flag) {
        VARIANT_BOOL passed = variantBool(flag);
        if (moveValue(get, put, passed)) flag = passed == VARIANT_TRUE;
    }
    template <class Number>
    void move(HRESULT (Interface::*get)(LONG*), HRESULT (Interface::*put)(LONG), Number& number) {
        LONG passed = static_cast<LONG>(number);
        if (moveValue(get, put, passed)) number = static_cast<Number>(passed);
    }
    void move(HRESULT (Interface::*get)(COLORREF*), HRESULT (Interface::*put)(COLORREF), COLORREF& colour) {
        moveValue(get, put, colour);
    }
    void move(HRESULT (Interface::*get)(double*), HRESULT (Interface::*put)(double), double& number) {
        moveValue(get, put, number);
    }
    void move(HRESULT (Interface::*get)(BSTR*), HRESULT (Interface::*put)(BSTR), CString& text) {
        if (hasEnded()) return;
        if (!isReading_) {
            result_ = (component_.*put)(Bstr(text).get());
            return;
        }
        Bstr passed;
        result_ = (component_.*get)(passed.out());
        if (succeeded(result_)) text = passed.string();
    }

private:
    bool hasEnded() const noexcept { return endsAtFailure_ && failed(result_); }
    // Returns true if it has read a value from the component.
    template <class Passed>
    bool moveValue(HRESULT (Interface::*get)(Passed*), HRESULT (Interface::*put)(Passed), Passed& value) {
        if (hasEnded()) return false;
        Passed passed = value;
        result_ = isReading_ ? (component_.*get)(&passed) : (component_.*put)(passed);
        if (!isReading_ || failed(result_)) return false;
        value = passed;
        return true;
    }

    Interface& component_;
    bool isReading_;
    bool endsAtFailure_;
    HRESULT result_ = S_OK;
};

}  // namespace varnock
