// Dialogs of the resource module.
#pragma once

#include <optional>

#include "platform/modules/resources.h"

namespace varnock {

const DialogTemplate* loadDialogTemplate(DWORD id);
// Returns the template with the system's dialog font, if its own font can't show double-byte text. None if it
// can be used unchanged.
std::optional<DialogTemplate> adjustDialogTemplateFont(const DialogTemplate& dialog);

}  // namespace varnock
