// A window with controls that a view shows. All its logic is here, on the thread that made it; the view's
// events reach it as messages of that thread.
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
inline constexpr DWORD help = 57670;  // always disabled: there is no help file
inline constexpr DWORD none = 0xFFFF;
}  // namespace dialogId

// It stands above the newest open dialog of its thread, or else above the host's window. Its text is its
// caption.
class Dialog : public Window {
public:
    explicit Dialog(Handle hostWindow = 0, wire::WindowKind kind = wire::WindowKind::dialog);
    ~Dialog() override;

    // Handles the thread's messages until `endDialog`, and answers its result. Cancel when the view is lost,
    // and at once without a view.
    DWORD doModal();
    // Whether `doModal` answered Cancel because nobody could be asked.
    bool lackedUser() const noexcept { return lackedUser_; }
    // Shown until it is destroyed; the user's events are handled whenever the thread handles messages. False
    // without a view. It never takes the keyboard from what the user is doing.
    bool create() { return open(false); }
    void endDialog(DWORD result);

    // Caption, size and controls.
    void applyTemplate(const DialogTemplate& layout);
    // The order in which controls are added is their tab order. The place is in dialog units, in the parent.
    template <class Kind>
    Kind& add(std::unique_ptr<Kind> control, DWORD id, TextView text, const RECT& units,
              Window* parent = nullptr) {
        Kind& added = *control;
        adopt(std::move(control), id, text, units, parent);
        return added;
    }
    // A control of the class that the kind needs.
    Control& add(ControlKind kind, DWORD id, TextView text, const RECT& units, DWORD style = 0,
                 Window* parent = nullptr);
    // A window inside the dialog that is no control but has some, and that outlives them.
    void addPane(Window& pane) noexcept { pane.parent_ = this; }
    // The control lives on until the present event is handled: its own call-back may be running.
    void remove(Control& control);

    const std::vector<std::unique_ptr<Control>>& controls() const noexcept { return controls_; }
    Control* findItem(DWORD id) const noexcept;
    // As `findItem`, for an id that the dialog is known to have.
    template <class Kind = Control>
    Kind& item(DWORD id) const {
        return dynamic_cast<Kind&>(requireItem(id));
    }

    void setFocus(const Control& control);
    // The view shows this at once, with all else that has changed.
    void setBusy(bool busy);
    void beep();

    virtual void onOK() { endDialog(dialogId::ok); }
    // Also for Escape and the button in the window's frame.
    virtual void onCancel() { endDialog(dialogId::cancel); }

protected:
    // Before the dialog is shown, and only when it will be.
    virtual void onInitDialog() {}
    // For events that name no control.
    virtual void onWindowEvent(const wire::Event&) {}
    // After the dialog was closed, if the user has seen it.
    virtual void onClosed() {}

    // In pixels. The view chooses the position unless there is one, and keeps it on the screen.
    void setSize(SIZE size, std::optional<POINT> position = {});
    // The user may resize it from now on.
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

    // While it is open.
    DWORD window_ = 0;
    std::shared_ptr<DialogView> view_;
    std::unique_ptr<Inbox> inbox_;
    bool isHandlingEvents_ = false;
    std::unique_ptr<CEvent> ended_;
    std::optional<DWORD> result_;
    bool lackedUser_ = false;
};

}  // namespace varnock
