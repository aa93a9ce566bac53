// Message boxes with texts from the message table.
#pragma once

#include "foundation/text/message_texts.h"
#include "platform/ui/message_box.h"

namespace varnock {

MessageBoxButton messageBox(Window* owner, TextView text, TextView caption, DWORD style);
// Shows no box and returns `none` if a text is missing or malformed.
MessageBoxButton messageBoxFromIds(LONG caption, LONG text, DWORD style, MessageArguments arguments = {});
// Shows the error's message under the caption of its group.
MessageBoxButton showErrorMessage(ErrorNumber error, MessageArguments arguments = {});

}  // namespace varnock
