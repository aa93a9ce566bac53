#include "ui/framework/template_dialog.h"

#include <algorithm>
#include <span>

#include "foundation/modules/dialog_templates.h"
#include "foundation/text/message_box.h"

namespace varnock {

const DialogTemplate& localTemplate(const DialogTemplate& builtIn) {
    const DialogTemplate* local = loadDialogTemplate(builtIn.id);
    if (!local) return builtIn;
    const std::span items(local->items, local->itemCount);
    const auto isThere = [&](const DialogItem& needed) {
        const auto found = std::ranges::find(items, needed.id, &DialogItem::id);
        return needed.id == dialogId::none || (found != items.end() && found->kind == needed.kind);
    };
    return std::ranges::all_of(std::span(builtIn.items, builtIn.itemCount), isThere) ? *local : builtIn;
}

void CZDialog::complain(TextView text, TextView caption) {
    messageBox(this, text, caption, messageBoxStyle::exclamation);
}

}  // namespace varnock
