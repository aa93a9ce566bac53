// Dialogs that are laid out by a template. Each has a built-in template, next to its code.
#pragma once

#include "platform/modules/resources.h"
#include "platform/ui/dialog.h"

namespace varnock {

constexpr DialogItem dialogItem(ControlKind kind, DWORD id, const char16_t* text, LONG left, LONG top,
                                LONG width, LONG height, DWORD style = 0) {
    return {static_cast<DWORD>(kind), id, text, rectAt(left, top, width, height), style};
}

template <std::size_t count>
constexpr DialogTemplate dialogTemplate(DWORD id, const char16_t* caption, LONG width, LONG height,
                                        const DialogItem (&items)[count]) {
    return {id, caption, u"MS Shell Dlg", 8, {0, 0, width, height}, count, items};
}

// Returns the resource module's template with the same id if it has all controls of the built-in one, and
// otherwise the built-in one.
const DialogTemplate& localTemplate(const DialogTemplate& builtIn);

class CZDialog : public Dialog {
public:
    explicit CZDialog(const DialogTemplate& builtIn, Handle hostWindow = 0) : Dialog(hostWindow) {
        applyTemplate(localTemplate(builtIn));
    }

    // Shows a message box with the exclamation icon.
    void complain(TextView text, TextView caption);
};

}  // namespace varnock
