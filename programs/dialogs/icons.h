// The pictures that items and controls have.
#pragma once

#include <QIcon>

#include "platform/ui/wire.h"

namespace varnock::dialogs {

// An empty one for none, and for those of message boxes, which have their own.
QIcon iconOf(wire::Icon icon);

}  // namespace varnock::dialogs
