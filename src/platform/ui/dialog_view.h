// The view that shows dialogs to a user. Without a view, no dialog waits for an answer.
#pragma once

#include <functional>
#include <memory>

#include "platform/ui/wire.h"

namespace varnock {

// Shows windows to the user and reports the user's input. Can be used on all threads. No function waits for
// the user.
class DialogView {
public:
    // Receives the events of a window. May be called on any thread.
    using Listener = std::function<void(wire::Event)>;

    virtual ~DialogView() = default;

    // Shows a window. `listener` receives its events until it is closed.
    virtual void open(wire::WindowUpdate window, Listener listener) = 0;
    // Replaces the state of a window and of the controls in `changes`, or closes the window if
    // `changes.isClosed`.
    virtual void update(wire::WindowUpdate changes) = 0;
    virtual bool isHostWindow(LONG window) = 0;
};

// Returns the view of the dialog program, which is started on first use. Returns null without a display or
// the program, and always after the program has failed to start.
std::shared_ptr<DialogView> dialogView();
// Sets a view to use instead of the dialog program. Null restores the program, which may then try to start
// again.
void setDialogView(std::shared_ptr<DialogView> view);

}  // namespace varnock
