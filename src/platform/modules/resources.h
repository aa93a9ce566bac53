// The numbered texts and dialog templates of a resource module.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// A text of a resource module, such as a message.
struct ResourceText {
    DWORD id;
    const char16_t* text;
};

// A control in a dialog template. `kind` is a `ControlKind`, and `style` consists of bits of namespace
// `style`, both in platform/ui/wire.h.
struct DialogItem {
    DWORD kind;
    DWORD id;
    const char16_t* text;
    RECT place;
    DWORD style;
};

// A dialog and its controls, whose places are in dialog units. `fontFace` is null and `fontSize` is 0 if the
// template has no font.
struct DialogTemplate {
    DWORD id;
    const char16_t* caption;
    const char16_t* fontFace;
    DWORD fontSize;
    RECT place;
    DWORD itemCount;
    const DialogItem* items;
};

// The tables of a resource module, each sorted by id. The module exports them under the name
// "VarnockResources".
struct ResourceTable {
    DWORD textCount;
    const ResourceText* texts;
    DWORD dialogCount;
    const DialogTemplate* dialogs;

    // None if the id is unknown.
    const char16_t* findText(DWORD id) const noexcept;
    const DialogTemplate* findDialog(DWORD id) const noexcept;
};

// The table of the current language, or none. It must stay valid while it is set.
const ResourceTable* currentResources() noexcept;
void setCurrentResources(const ResourceTable* table) noexcept;

}  // namespace varnock
