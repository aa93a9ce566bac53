#include "platform/ui/window.h"

namespace varnock {

void Window::setText(TextView text) {
    if (text_ == text) return;
    text_ = text;
    changed();
}

void Window::changed() {
    isChanged_ = true;
    Window* outermost = this;
    while (outermost->parent_) outermost = outermost->parent_;
    outermost->onChange();
}

}  // namespace varnock
