// The style of a run of characters.
#pragma once

#include "foundation/drawing/logical_font.h"
#include "model/text/paragraph_elements.h"

namespace varnock {

struct TextStyle {
    LogicalFontPtr font;
    COLORREF colour = 0;
    // The width that each character gets, in twips; 0 for the widths of the font.
    LONG characterSpacing = 0;

    static TextStyle of(const RDParagraphElement& element) {
        return {element.font(), element.colour(), element.characterSpacing};
    }
    friend bool operator==(const TextStyle&, const TextStyle&) = default;
};

}  // namespace varnock
