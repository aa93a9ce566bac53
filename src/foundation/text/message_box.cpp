/*
 * Shows message boxes, the two lower functions building their texts from the message table before
 * they call `messageBox`. `messageBoxFromIds` gives up if a text fails, while `showErrorMessage`
 * always finds something to show.
 */
#include "foundation/text/message_box.h"

namespace varnock {

MessageBoxButton messageBox(Window* owner, TextView text, TextView caption, DWORD style) {
    return showMessageBox(owner, text, caption, owner ? style : style | messageBoxStyle::taskModal);
}

MessageBoxButton messageBoxFromIds(LONG caption, LONG text, DWORD style, MessageArguments arguments) {
    CString captionText, format, message;
    if (!loadMessageText(caption, captionText) || !loadMessageText(text, format) ||
        !formatMessageArgs(message, format, arguments)) {
        return MessageBoxButton::none;
    }
    return messageBox(nullptr, message, captionText, style);
}

MessageBoxButton showErrorMessage(ErrorNumber error, MessageArguments arguments) {
    // A group of errors has 64 numbers, and the first one's text is its caption.
    constexpr LONG groupMask = 0xFFC0;
    CString caption, format, message;
    // Clearing the low six bits gives the group's first number: 130 becomes 128.
    if (!loadMessageText(error.value() & groupMask, caption)) caption = u"Error";
    if (!loadMessageText(error.value(), format) || !formatMessageArgs(message, format, arguments)) {
        // Uses "l" because "d" would take the number as signed 16 bits and turn 65535 into -1.
        formatMessageArgs(message, u"Error code %1l", {error.value() & 0xFFFF});
    }
    return messageBox(nullptr, message, caption, messageBoxStyle::exclamation);
}

}  // namespace varnock
