// Windows without their appearance: they store their state, which a view shows.
#pragma once

#include "platform/fonts/device_font.h"
#include "platform/text/string.h"

namespace varnock {

// Converts dialog units to pixels. A unit is a quarter of a character's width and an eighth of its height; a
// character has 6 by 13 pixels.
constexpr RECT dialogUnitsToPixels(const RECT& units) noexcept {
    return {units.left * 6 / 4, units.top * 13 / 8, units.right * 6 / 4, units.bottom * 13 / 8};
}
constexpr RECT rectAt(LONG left, LONG top, LONG width, LONG height) noexcept {
    return {left, top, left + width, top + height};
}

// A dialog, a control or a pane. May be used only on the thread that created it.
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
    // In pixels, from the top left corner of the parent.
    const RECT& place() const noexcept { return place_; }
    void move(const RECT& rect) { change(place_, rect); }
    bool isVisible() const noexcept { return isVisible_; }
    void show(bool visible) { change(isVisible_, visible); }
    bool isEnabled() const noexcept { return isEnabled_; }
    void enable(bool enabled) { change(isEnabled_, enabled); }

    // Null means the system's font.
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
    // Called for the outermost window when it or a window inside it has changed.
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
