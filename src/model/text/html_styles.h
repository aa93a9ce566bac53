// The formatting that HTML elements and attributes give to a text.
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

// Applies the effect of the element's name, and then that of its attributes in their order. `baseSize` is the
// font size of the text around the HTML, in twips.
void applyHtmlElement(HtmlStyle& style, const HtmlNode& element, LONG baseSize);
// Finds a colour by its HTML name, ignoring case. Returns none for an unknown name.
std::optional<COLORREF> findHtmlColour(TextView name);

// Compares two words, ignoring the case of the letters A to Z only.
bool isSameHtmlWord(TextView a, TextView b) noexcept;

}  // namespace varnock
