// Dialogs of the resource module.
#pragma once

#include <optional>

#include "platform/modules/resources.h"

namespace varnock {

const DialogTemplate* loadDialogTemplate(DWORD id);
// If the dialog's font can't show the text of a double-byte code page, returns the template with a font that
// can. None if the template can be used unchanged.
std::optional<DialogTemplate> adjustDialogTemplateFont(const DialogTemplate& dialog);

}  // namespace varnock
