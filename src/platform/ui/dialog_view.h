// Whoever shows dialogs to a person. Without a view nothing waits.
#pragma once

#include <functional>
#include <memory>

#include "platform/ui/wire.h"

namespace varnock {

// For all threads. Nothing here waits for the user.
class DialogView {
public:
    // Called on any thread.
    using Listener = std::function<void(wire::Event)>;

    virtual ~DialogView() = default;

    // The listener gets the window's events until the window is closed.
    virtual void open(wire::WindowUpdate window, Listener listener) = 0;
    // Replaces the state of the window and of the controls that it names, or closes it.
    virtual void update(wire::WindowUpdate changes) = 0;
    virtual bool isHostWindow(LONG window) = 0;
};

// The dialog program, which is started when first needed. None without a display or the program, and for the
// rest of the process once the program has failed to start.
std::shared_ptr<DialogView> dialogView();
// In place of the program; none brings that back, with another chance to start.
void setDialogView(std::shared_ptr<DialogView> view);

}  // namespace varnock
