// Windows as the library knows them: their state without a picture, which is the matter of a view.
#pragma once

#include "platform/fonts/device_font.h"
#include "platform/text/string.h"

namespace varnock {

// Dialogs are laid out in quarters of a character's width and eighths of its height, at 6 by 13 pixels.
constexpr RECT dialogUnitsToPixels(const RECT& units) noexcept {
    return {units.left * 6 / 4, units.top * 13 / 8, units.right * 6 / 4, units.bottom * 13 / 8};
}
constexpr RECT rectAt(LONG left, LONG top, LONG width, LONG height) noexcept {
    return {left, top, left + width, top + height};
}

// Belongs to the thread that made it.
class Window {
public:
    Window() = default;
    virtual ~Window() = default;
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    DWORD id() const noexcept { return id_; }
    Window* parent() const noexcept { return parent_; }

    const CString& text() const noexcept { return text_; }
    virtual void setText(TextView text);
    // In pixels, from the corner of the parent.
    const RECT& place() const noexcept { return place_; }
    void move(const RECT& place) { change(place_, place); }
    bool isVisible() const noexcept { return isVisible_; }
    void show(bool visible) { change(isVisible_, visible); }
    bool isEnabled() const noexcept { return isEnabled_; }
    void enable(bool enabled) { change(isEnabled_, enabled); }

    // None stands for the system's own font.
    const DeviceFontPtr& font() const noexcept { return font_; }
    virtual void setFont(DeviceFontPtr font) { font_ = std::move(font); }

protected:
    template <class T>
    void change(T& member, const T& value) {
        if (member == value) return;
        member = value;
        changed();
    }
    // Tells the view of a change.
    void changed();
    // Called for the outermost window when it, or one inside it, has changed.
    virtual void onChange() {}

    CString text_;
    RECT place_;

private:
    friend class Dialog;

    DWORD id_ = 0;
    Window* parent_ = nullptr;
    bool isVisible_ = true;
    bool isEnabled_ = true;
    bool isChanged_ = true;
    DeviceFontPtr font_;
};

}  // namespace varnock
