// Message boxes. All messages of the library to a user go through `showMessageBox`.
#pragma once

#include <functional>

#include "platform/text/string.h"

namespace varnock {

class Window;

enum class MessageBoxButton : int { none = 0, ok, cancel, abort, retry, ignore, yes, no };

// Styles, added together: the buttons in the low four bits, the icon, the default button, the owner.
namespace messageBoxStyle {
inline constexpr DWORD ok = 0, okCancel = 1, abortRetryIgnore = 2, yesNoCancel = 3, yesNo = 4,
                       retryCancel = 5;
inline constexpr DWORD question = 0x20, exclamation = 0x30;
inline constexpr DWORD secondButton = 0x100, thirdButton = 0x200;
inline constexpr DWORD taskModal = 0x2000;
}  // namespace messageBoxStyle

using MessageBoxHook =
    std::function<MessageBoxButton(Window* owner, TextView text, TextView caption, DWORD style)>;

// Shows a message and returns the user's answer. Calls the hook if there is one, else asks the view. Without
// a view, logs the message and returns its default button, so that a server never waits for a user who isn't
// there.
MessageBoxButton showMessageBox(Window* owner, TextView text, TextView caption, DWORD style);
// Sets the hook and returns the previous one. None restores the default.
MessageBoxHook setMessageBoxHook(MessageBoxHook hook);
MessageBoxButton defaultButton(DWORD style) noexcept;

}  // namespace varnock
