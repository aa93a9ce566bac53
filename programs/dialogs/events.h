// Events for the library, and the conversion of its texts for Qt.
#pragma once

#include <QString>

#include "platform/ui/wire.h"

namespace varnock::dialogs {

// Sends the event to the library. Ends the program if the library has ended.
void sendEvent(wire::Event event);

inline QString toQt(const wire::Text& text) {
    return QString::fromStdU16String(text);
}

}  // namespace varnock::dialogs
