#include "platform/ui/controls.h"

#include <algorithm>

namespace varnock {

void Control::setText(TextView text) {
    if (text_ == text) return;
    text_ = text;
    selectText({0, text_.length()});
}

void Control::selectText(TextRange range) {
    selectedText_ = range;
    valueChanged();
}

void Control::valueChanged() {
    ++valueVersion_;
    changed();
}

void Control::describe(wire::ControlState& state) {
    state.key = key_;
    state.id = id();
    state.kind = kind_;
    state.style = style_;
    state.icon = icon_;
    state.png = png_;
    state.valueVersion = valueVersion_;
    state.text = text_.view();
    state.selectionStart = selectedText_.start;
    state.selectionEnd = selectedText_.end;
}

void Control::handle(const wire::Event& event) {
    using enum wire::EventKind;
    const TextView text = event.text;
    switch (event.kind) {
        case clicked:
            return tell(onClicked);
        case textChanged:
            if (hasStyle(controlStyle::readOnly | controlStyle::listOnly)) return valueChanged();
            text_ = text;
            selectedText_ = {0, text_.length()};
            return tell(onTextChanged);
        case focused:
            return tell(onFocused);
        case key:
            return tell(onKey, static_cast<wire::Key>(event.first), event.second != 0, text);
        case pasted:
            return tell(onPasted, text);
        case textSelected:
            return tell(onTextSelected, TextRange{event.first, event.second});
        default:
            return;
    }
}

void CheckBox::setChecked(bool checked) {
    if (std::exchange(isChecked_, checked) != checked) valueChanged();
}

void CheckBox::describe(wire::ControlState& state) {
    Control::describe(state);
    state.number = isChecked_;
}

void CheckBox::handle(const wire::Event& event) {
    if (event.kind == wire::EventKind::clicked) setChecked(kind() == ControlKind::radio || !isChecked_);
    Control::handle(event);
}

void DateTimePicker::setValue(LONG value) {
    value = std::clamp(value, least_, most_);
    if (std::exchange(value_, value) != value) valueChanged();
}

void DateTimePicker::setRange(LONG least, LONG most) {
    least_ = least;
    most_ = std::max(least, most);
    value_ = std::clamp(value_, least_, most_);
    valueChanged();
}

void DateTimePicker::describe(wire::ControlState& state) {
    Control::describe(state);
    state.number = value_;
    state.least = least_;
    state.most = most_;
}

void DateTimePicker::handle(const wire::Event& event) {
    if (event.kind != wire::EventKind::picked) return Control::handle(event);
    value_ = std::clamp(event.first, least_, most_);
    tell(onPicked);
}

}  // namespace varnock
