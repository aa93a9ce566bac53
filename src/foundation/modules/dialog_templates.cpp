#include "foundation/modules/dialog_templates.h"

#include "platform/text/code_page.h"

namespace varnock {

namespace {

// The font that every desktop has, for dialogs whose own font lacks East Asian characters.
constexpr const char16_t* systemFace = u"Sans";
constexpr DWORD systemSize = 9;

bool isDoubleByte(CodePage codePage) {
    return codePage == 932 || codePage == 936 || codePage == 949 || codePage == 950;
}

}  // namespace

const DialogTemplate* loadDialogTemplate(DWORD id) {
    const ResourceTable* resources = currentResources();
    return resources ? resources->findDialog(id) : nullptr;
}

std::optional<DialogTemplate> adjustDialogTemplateFont(const DialogTemplate& dialog) {
    if (!isDoubleByte(ansiCodePage())) return {};
    const TextView face = dialog.fontFace ? dialog.fontFace : u"";
    if (!face.empty() && face != u"MS Shell Dlg" && face != u"MS Sans Serif" && face != u"Helv") return {};
    DialogTemplate adjusted = dialog;
    adjusted.fontFace = systemFace;
    constexpr DWORD defaultSize = 8;
    if (face.empty() || dialog.fontSize == defaultSize) adjusted.fontSize = systemSize;
    return adjusted;
}

}  // namespace varnock
