// The looks that HTML elements and attributes give a text.
#pragma once

#include <optional>

#include "fields/formats/format_types.h"
#include "foundation/drawing/font_description.h"
#include "foundation/errors/error_number.h"
#include "model/text/text_height.h"

namespace varnock {

struct HtmlNode;

struct HtmlStyle {
    QVAlignment alignment;
    bool rightToLeft;
    COLORREF colour;
    FontDescription font;
    TextHeight height = TextHeight::line;
};

// What the element itself says, then its attributes in their order. The base size is that of the text around
// everything, in twips.
void applyHtmlElement(HtmlStyle& style, const HtmlNode& element, LONG baseSize);
// By name, without regard to case; none for others.
std::optional<COLORREF> findHtmlColour(TextView name);

// Case makes no difference for the letters A to Z alone.
bool isSameHtmlWord(TextView a, TextView b) noexcept;

}  // namespace varnock
