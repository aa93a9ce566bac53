// The texts and dialog templates that a resource module holds, by number.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Resource modules are made of these plain tables. Each table is in the order of its ids.
struct ResourceText {
    DWORD id;
    const char16_t* text;
};

// Kind and style are a `ControlKind` and the bits of `style` in platform/ui/wire.h.
struct DialogItem {
    DWORD kind;
    DWORD id;
    const char16_t* text;
    RECT place;
    DWORD style;
};

// Places are in dialog units. A template without a font has no face and size 0.
struct DialogTemplate {
    DWORD id;
    const char16_t* caption;
    const char16_t* fontFace;
    DWORD fontSize;
    RECT place;
    DWORD itemCount;
    const DialogItem* items;
};

// A module exports one under the name "VarnockResources".
struct ResourceTable {
    DWORD textCount;
    const ResourceText* texts;
    DWORD dialogCount;
    const DialogTemplate* dialogs;

    // None for an unknown id.
    const char16_t* findText(DWORD id) const noexcept;
    const DialogTemplate* findDialog(DWORD id) const noexcept;
};

// The table of the language in use, or none. It must outlive its use.
const ResourceTable* currentResources() noexcept;
void setCurrentResources(const ResourceTable* table) noexcept;

}  // namespace varnock
