// Windows as the library knows them: their state without a picture, which is the matter of a view.
#pragma once

#include "platform/fonts/device_font.h"

namespace varnock {

class Window {
public:
    Window() = default;
    virtual ~Window() = default;
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    // None stands for the system's own font.
    const DeviceFontPtr& font() const noexcept { return font_; }
    virtual void setFont(DeviceFontPtr font) { font_ = std::move(font); }

private:
    DeviceFontPtr font_;
};

}  // namespace varnock
