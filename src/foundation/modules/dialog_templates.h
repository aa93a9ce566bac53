// Dialogs of the resource module.
#pragma once

#include <optional>

#include "platform/modules/resources.h"

namespace varnock {

const DialogTemplate* loadDialogTemplate(DWORD id);
// The template with the system's dialog font where its own can't show double-byte text; none when it can be
// used unchanged.
std::optional<DialogTemplate> adjustDialogTemplateFont(const DialogTemplate& dialog);

}  // namespace varnock
