// The icons of list items and controls.
#pragma once

#include <QIcon>

#include "platform/ui/wire.h"

namespace varnock::dialogs {

// Returns an empty icon for `none` and for the icons of message boxes, which Qt provides.
QIcon iconOf(wire::Icon icon);

}  // namespace varnock::dialogs
