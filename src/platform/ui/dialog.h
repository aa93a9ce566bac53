// Dialogs: windows with controls that a view shows. All their logic runs on the thread that created them,
// where the view's events arrive as messages.
#pragma once

#include <memory>

#include "platform/memory/handle_table.h"
#include "platform/ui/controls.h"

namespace varnock {

class CEvent;
class DialogView;
struct DialogTemplate;

// Buttons with these ids call `onOK` and `onCancel`.
namespace dialogId {
inline constexpr DWORD ok = 1;
inline constexpr DWORD cancel = 2;
inline constexpr DWORD help = 57670;  // always disabled, because there is no help file
inline constexpr DWORD none = 0xFFFF;
}  // namespace dialogId

// A window with controls. It is above the newest open dialog of its thread, or else above the host's window.
// Its text is its caption.
class Dialog : public Window {
public:
    explicit Dialog(Handle hostWindow = 0, wire::WindowKind kind = wire::WindowKind::dialog);
    ~Dialog() override;

    // Shows the dialog, handles the thread's messages until `endDialog`, and returns its result. Returns
    // Cancel if there is no view or the view is lost.
    DWORD doModal();
    // Whether `doModal` returned Cancel because there was no user to ask.
    bool lackedUser() const noexcept { return lackedUser_; }
    // Shows the dialog until it is destroyed, without taking the keyboard focus. The user's events are
    // handled whenever the thread handles messages. Returns false if there is no view.
    bool create() { return open(false); }
    void endDialog(DWORD result);

    // Sets the caption and size, and adds the controls.
    void applyTemplate(const DialogTemplate& layout);
    // Adds a control, which comes last in the tab order. `units` is its place in the parent, in dialog units.
    template <class Kind>
    Kind& add(std::unique_ptr<Kind> control, DWORD id, TextView text, const RECT& units,
              Window* parent = nullptr) {
        Kind& added = *control;
        adopt(std::move(control), id, text, units, parent);
        return added;
    }
    // Adds a control of the class that `kind` requires.
    Control& add(ControlKind kind, DWORD id, TextView text, const RECT& units, DWORD style = 0,
                 Window* parent = nullptr);
    // Adds a pane, which contains controls but isn't a control itself. It must outlive its controls.
    void addPane(Window& pane) noexcept { pane.parent_ = this; }
    // Removes a control. Destroys it only after the current event, because its own callback may be running.
    void remove(Control& control);

    const std::vector<std::unique_ptr<Control>>& controls() const noexcept { return controls_; }
    Control* findItem(DWORD id) const noexcept;
    // Returns the control with this id. Throws if the dialog doesn't have it.
    template <class Kind = Control>
    Kind& item(DWORD id) const {
        return dynamic_cast<Kind&>(requireItem(id));
    }

    void setFocus(const Control& control);
    // Sets whether the dialog looks busy, and sends all changes to the view at once.
    void setBusy(bool busy);
    void beep();

    virtual void onOK() { endDialog(dialogId::ok); }
    // Called for Cancel, Escape and the close button in the window's frame.
    virtual void onCancel() { endDialog(dialogId::cancel); }

protected:
    // Called before the dialog is shown, but not if there is no view.
    virtual void onInitDialog() {}
    // Called for events that don't belong to a control.
    virtual void onWindowEvent(const wire::Event&) {}
    // Called after `doModal` has closed the dialog, but not if there was no view.
    virtual void onClosed() {}

    // Sets the size and position in pixels. Without a position, the view chooses one. The view keeps the
    // dialog on the screen.
    void setSize(SIZE size, std::optional<POINT> position = {});
    // Sets the minimum size, and allows the user to resize the dialog.
    void setLeastSize(SIZE size);
    wire::FileChoice& fileChoice() noexcept { return state_.file; }

private:
    class Inbox;

    bool open(bool asks);
    void adopt(std::unique_ptr<Control> control, DWORD id, TextView text, const RECT& units, Window* parent);
    Control& requireItem(DWORD id) const;
    bool canBeUsed(const Control& control) const noexcept;
    void close();
    void onChange() override;
    wire::WindowUpdate takeChanges();
    void sendChanges();
    void handleWaitingEvents();
    void handle(const wire::Event& event);

    wire::WindowState state_;
    std::vector<std::unique_ptr<Control>> controls_;
    std::vector<std::unique_ptr<Control>> removed_;
    std::vector<DWORD> removedKeys_;
    DWORD lastKey_ = 0;
    bool hasChanges_ = false;

    // The window's number in the view while the dialog is open.
    DWORD window_ = 0;
    std::shared_ptr<DialogView> view_;
    std::unique_ptr<Inbox> inbox_;
    bool isHandlingEvents_ = false;
    std::unique_ptr<CEvent> ended_;
    std::optional<DWORD> result_;
    bool lackedUser_ = false;
};

}  // namespace varnock
