// Events for the library, and the conversion of its texts for Qt.
#pragma once

#include <QString>

#include "platform/ui/wire.h"

namespace varnock::dialogs {

// Ends the program when the library is gone.
void sendEvent(wire::Event event);

inline QString toQt(const wire::Text& text) {
    return QString::fromStdU16String(text);
}

}  // namespace varnock::dialogs
