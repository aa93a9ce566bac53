// The controls of a dialog. Their callbacks report what the user did, but no changes that code has made.
#pragma once

#include <functional>

#include "platform/ui/window.h"
#include "platform/ui/wire.h"

namespace varnock {

using wire::ControlKind;
namespace controlStyle = wire::style;

// A label, group, frame, picture, button or edit field. Other kinds have their own classes.
class Control : public Window {
public:
    // Selected text. The caret is at `end`, which may be before `start`.
    struct TextRange {
        LONG start = 0;
        LONG end = 0;
    };

    explicit Control(ControlKind kind) : kind_(kind) {}

    ControlKind kind() const noexcept { return kind_; }
    bool hasStyle(DWORD style) const noexcept { return (style_ & style) != 0; }
    void setStyle(DWORD style, bool on = true) { change(style_, on ? style_ | style : style_ & ~style); }
    bool takesFocus() const noexcept { return kind_ >= ControlKind::button; }

    // Sets the text and, if it is new, selects all of it.
    void setText(TextView text) override;
    void selectText(TextRange range);
    void setIcon(wire::Icon icon) { change(icon_, icon); }
    void setPicture(const std::vector<BYTE>& png) { change(png_, png); }

    std::function<void()> onClicked;
    std::function<void()> onTextChanged;
    std::function<void()> onFocused;
    // `onKey`, `onPasted` and `onTextSelected` are called only with the style `keysToModel`.
    std::function<void(wire::Key key, bool withShift, TextView characters)> onKey;
    std::function<void(TextView text)> onPasted;
    std::function<void(TextRange range)> onTextSelected;

protected:
    friend class Dialog;

    virtual void describe(wire::ControlState& state);
    virtual void handle(const wire::Event& event);
    // Must be called after code has changed the value that the user edits, so that the view replaces it.
    void valueChanged();
    template <class CallBack, class... Arguments>
    static void tell(const CallBack& callBack, const Arguments&... arguments) {
        if (callBack) callBack(arguments...);
    }

private:
    const ControlKind kind_;
    DWORD key_ = 0;
    DWORD style_ = 0;
    DWORD valueVersion_ = 1;
    TextRange selectedText_;
    wire::Icon icon_ = wire::Icon::none;
    std::vector<BYTE> png_;
};

// A check box or a radio button. A click on a radio button clears the others with the same parent.
class CheckBox : public Control {
public:
    using Control::Control;

    bool isChecked() const noexcept { return isChecked_; }
    void setChecked(bool checked);

protected:
    void describe(wire::ControlState& state) override;
    void handle(const wire::Event& event) override;

private:
    bool isChecked_ = false;
};

// A small button with which the user picks a date (in days since 1970) or a time (in seconds since midnight).
class DateTimePicker : public Control {
public:
    using Control::Control;

    LONG value() const noexcept { return value_; }
    void setValue(LONG value);
    void setRange(LONG least, LONG most);

    std::function<void()> onPicked;

protected:
    void describe(wire::ControlState& state) override;
    void handle(const wire::Event& event) override;

private:
    LONG value_ = 0;
    LONG least_ = 0;
    LONG most_ = 0;
};

}  // namespace varnock
